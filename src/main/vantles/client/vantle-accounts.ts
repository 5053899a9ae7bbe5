import { createHash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { lstat, readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join, posix } from 'node:path';
import { SingleFlight } from '../../../lib/async/single-flight.ts';
import { whenMissing } from '../../../lib/error-code.ts';
import { parseJson } from '../../../lib/formats/parse-json.ts';
import type { HarnessAccount } from '../../../lib/types/harness.ts';
import { isRecord } from '../../../lib/validation.ts';
import { vantleDataRoot } from '../../../lib/vantles/layout.ts';
import { ANTIGRAVITY_TOKEN_FILES, readAntigravityKeychainToken } from '../../drivers/antigravity/antigravity-token.ts';
import type { VantleService } from './vantle-service.ts';

const FINGERPRINTS = 'source-fingerprints.json';
const MAX_FILE_BYTES = 1_048_576;

type Variables = Record<string, string>;
type Account = Pick<HarnessAccount, 'id' | 'harnessId' | 'containerKind'>;

interface AccountFile {
  /** Under which its digest is kept. */
  name: string;
  /** On this computer. */
  source: string;
  /** Below the account's folder on the Vantle. */
  target: string;
  isCredential: boolean;
  /** What counts while the source is missing. */
  substitute?: () => Promise<string | undefined>;
}

interface AccountFiles {
  files: AccountFile[];
  /** What points the harness at the folder. */
  environment: Variables;
}

/** Gives the harnesses of Vantles the user's accounts: credentials and settings, never conversations or caches. */
export class VantleAccounts {
  readonly #service: Pick<VantleService, 'probe' | 'workspace' | 'putFile'>;
  readonly #accounts: { environment(account: Account): Variables };
  readonly #copies = new SingleFlight<Variables>();

  constructor(
    service: Pick<VantleService, 'probe' | 'workspace' | 'putFile'>,
    accounts: { environment(account: Account): Variables },
  ) {
    this.#service = service;
    this.#accounts = accounts;
  }

  /** Answers the variables for runs of the account there. */
  sync(vantleId: string, account: Account, { withSettings = true } = {}): Promise<Variables> {
    const key = [vantleId, account.id, withSettings ? 'config' : 'account'].join(':');
    return this.#copies.run(key, () => this.#copy(vantleId, account, withSettings));
  }

  async #copy(vantleId: string, account: Account, withSettings: boolean): Promise<Variables> {
    const { home } = await this.#service.probe(vantleId);
    const root = `${vantleDataRoot(home)}/accounts/${account.id}`;
    const known = accountFiles(account.harnessId, this.#accounts.environment(account), root);
    if (!known) return {};
    await this.#service.workspace(vantleId, { operation: 'ensure', root });
    const fingerprints = await this.#readFingerprints(vantleId, root);
    for (const { name, source, target, isCredential, substitute } of known.files) {
      if (!withSettings && !isCredential) continue;
      const data = (await readAccountFile(source)) ?? (await substitute?.());
      if (data === undefined) continue;
      const digest = createHash('sha256').update(data).digest('hex');
      if (fingerprints[name] === digest) continue;
      const folder = posix.dirname(target);
      if (folder !== '.') await this.#service.workspace(vantleId, { operation: 'mkdir', root, path: folder });
      await this.#service.putFile(vantleId, root, target, Buffer.from(data));
      fingerprints[name] = digest;
    }
    // Without credentials from here, the harness there may have some of its own in its usual home.
    const isSignedIn = Object.keys(fingerprints).some((name) => /auth|credentials|providers/.test(name));
    if (account.containerKind === 'legacy-default' && !isSignedIn) return {};
    await this.#service.putFile(vantleId, root, FINGERPRINTS, Buffer.from(JSON.stringify(fingerprints)));
    return known.environment;
  }

  /** Unreadable ones only cost another copy. */
  async #readFingerprints(vantleId: string, root: string): Promise<Variables> {
    try {
      const { data } = await this.#service.workspace(vantleId, {
        operation: 'read',
        root,
        path: FINGERPRINTS,
        offset: 0,
      });
      const stored = parseJson(Buffer.from(data, 'base64').toString('utf8'));
      const entries = isRecord(stored) ? Object.entries(stored) : [];
      return Object.fromEntries(entries.flatMap(([name, value]) => (typeof value === 'string' ? [[name, value]] : [])));
    } catch (error) {
      if (error instanceof Error && error.message.includes('ENOENT')) return {};
      throw error;
    }
  }
}

async function readAccountFile(path: string): Promise<Buffer | undefined> {
  const entry = await lstat(path).catch(whenMissing(undefined));
  if (!entry) return undefined;
  if (!entry.isFile() || entry.size > MAX_FILE_BYTES)
    throw new Error('An account configuration file is not portable or exceeds 1 MiB.');
  return readFile(path);
}

/** `local` is the account's environment on this computer. Undefined for harnesses that take nothing along. */
function accountFiles(harnessId: string, local: Variables, root: string): AccountFiles | undefined {
  const home = homedir();
  const below = (folder: string, credentials: readonly string[], settings: readonly string[] = []): AccountFile[] => [
    ...credentials.map((name) => ({ name, source: join(folder, name), target: name, isCredential: true })),
    ...settings.map((name) => ({ name, source: join(folder, name), target: name, isCredential: false })),
  ];
  switch (harnessId) {
    case 'codex':
      return {
        files: below(local['CODEX_HOME'] ?? join(home, '.codex'), ['auth.json'], ['config.toml']),
        environment: { CODEX_HOME: root },
      };
    case 'claude-code':
      return {
        files: below(local['CLAUDE_CONFIG_DIR'] ?? join(home, '.claude'), ['.credentials.json'], ['settings.json']),
        environment: { CLAUDE_CONFIG_DIR: root },
      };
    case 'pi':
      return {
        files: below(
          local['PI_CODING_AGENT_DIR'] ?? join(home, '.pi/agent'),
          ['auth.json'],
          ['models.json', 'settings.json'],
        ),
        environment: { PI_CODING_AGENT_DIR: root },
      };
    case 'opencode': {
      const data = local['XDG_DATA_HOME'] ?? join(home, '.local/share');
      const config = local['XDG_CONFIG_HOME'] ?? join(home, '.config');
      const credentials = below(data, ['opencode/auth.json']).map((file) => ({ ...file, target: `data/${file.name}` }));
      const settings = ['opencode.json', 'opencode.jsonc'].map((name) => ({
        name: `config/${name}`,
        source: join(config, 'opencode', name),
        target: `config/opencode/${name}`,
        isCredential: false,
      }));
      return {
        files: [...credentials, ...settings],
        environment: {
          XDG_DATA_HOME: `${root}/data`,
          XDG_CONFIG_HOME: `${root}/config`,
          XDG_STATE_HOME: `${root}/state`,
          XDG_CACHE_HOME: `${root}/cache`,
          OPENCODE_CONFIG_DIR: `${root}/config/opencode`,
        },
      };
    }
    case 'muse':
      return {
        files: below(local['XDG_CONFIG_HOME'] ?? join(home, '.config'), ['muse/auth.json']),
        environment: { XDG_CONFIG_HOME: root, XDG_DATA_HOME: `${root}/data` },
      };
    case 'cline':
      return {
        files: below(join(home, '.cline/data'), ['settings/providers.json']),
        environment: { CLINE_DATA_DIR: root },
      };
    case 'antigravity':
      return {
        files: [antigravityToken(local['HOME'] ?? local['USERPROFILE'] ?? home)],
        environment: { HOME: root, USERPROFILE: root },
      };
    default:
      return undefined;
  }
}

function antigravityToken(home: string): AccountFile {
  const [usual = '', ...others] = ANTIGRAVITY_TOKEN_FILES;
  const name = others.find((each) => !existsSync(join(home, usual)) && existsSync(join(home, each))) ?? usual;
  const substitute = (): Promise<string | undefined> => readAntigravityKeychainToken(home);
  return { name, source: join(home, name), target: name, isCredential: true, substitute };
}
