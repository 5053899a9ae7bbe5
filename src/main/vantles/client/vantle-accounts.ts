import { createHash } from 'node:crypto';
import { lstat, readFile } from 'node:fs/promises';
import { posix } from 'node:path';
import { SingleFlight } from '../../../lib/async/single-flight.ts';
import { whenMissing } from '../../../lib/error-code.ts';
import { parseJson } from '../../../lib/formats/parse-json.ts';
import type { HarnessAccount } from '../../../lib/types/harness.ts';
import { isRecord } from '../../../lib/validation.ts';
import {
  VANTLE_ACCOUNTS_FOLDER,
  VANTLE_GIT_IDENTITY,
  VANTLE_MIRRORED_GIT_IDENTITY,
  VANTLE_MIRRORED_KNOWN_HOSTS,
  vantleDataRoot,
} from '../../../lib/vantles/layout.ts';
import { elsewhereOf } from '../../drivers/elsewhere-records.ts';
import { isMissingThere, readFileThere } from './files-there.ts';
import type { VantleService } from './vantle-service.ts';

const FINGERPRINTS = 'source-fingerprints.json';
/** Stands among them for the installation of the app that the folder belongs to. */
const OWNER = 'client';
const MAX_FILE_BYTES = 1_048_576;

/** All that was copied there to sign in with, below the home folder. */
const COPIES = [
  VANTLE_ACCOUNTS_FOLDER,
  VANTLE_GIT_IDENTITY,
  VANTLE_MIRRORED_GIT_IDENTITY,
  `${VANTLE_MIRRORED_GIT_IDENTITY}.pub`,
  VANTLE_MIRRORED_KNOWN_HOSTS,
];

type Variables = Record<string, string>;
type Account = Pick<HarnessAccount, 'id' | 'harnessId' | 'containerKind'>;

/** Gives the harnesses of Vantles the user's accounts: credentials and settings, never conversations or caches. */
export class VantleAccounts {
  readonly #service: Pick<VantleService, 'probe' | 'clientId' | 'isAtWork' | 'workspace' | 'putFile'>;
  readonly #accounts: { environment(account: Account): Variables };
  readonly #copies = new SingleFlight<Variables>();

  constructor(
    service: Pick<VantleService, 'probe' | 'clientId' | 'isAtWork' | 'workspace' | 'putFile'>,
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
    const { root, fingerprints } = await this.#ownFolder(vantleId, `${vantleDataRoot(home)}/accounts/${account.id}`);
    const known = elsewhereOf(account.harnessId)?.account(
      { ...usersVariables(), ...this.#accounts.environment(account) },
      root,
    );
    if (!known) return {};
    await this.#service.workspace(vantleId, { operation: 'ensure', root });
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

  /** Another computer of the user's may be signed in as somebody else there, with agents at work. */
  async #ownFolder(vantleId: string, shared: string): Promise<{ root: string; fingerprints: Variables }> {
    const client = await this.#service.clientId();
    const found = await this.#readFingerprints(vantleId, shared);
    const isForeign = found[OWNER] !== undefined && found[OWNER] !== client;
    const root = isForeign ? `${shared}@${client.replace('/', '-')}` : shared;
    const fingerprints = isForeign ? await this.#readFingerprints(vantleId, root) : found;
    return { root, fingerprints: { ...fingerprints, [OWNER]: client } };
  }

  /** The ids of the accounts that were copied there, and whether a key for GitHub was. */
  async copied(vantleId: string): Promise<{ accounts: string[]; hasGitKey: boolean }> {
    const { home } = await this.#service.probe(vantleId);
    const namesIn = async (root: string): Promise<string[]> => {
      try {
        const { files } = await this.#service.workspace(vantleId, { operation: 'list', root, path: '' });
        return files.map(({ path }) => path);
      } catch (error) {
        if (isMissingThere(error)) return [];
        throw error;
      }
    };
    const root = `${vantleDataRoot(home)}/accounts`;
    // An agent that is signed in there by itself has an empty folder.
    const accounts = await Promise.all(
      (await namesIn(root)).map(async (id) =>
        (await namesIn(`${root}/${id}`)).length > 0 ? [id.replace(/@.*/, '')] : [],
      ),
    );
    const keys = new Set([VANTLE_GIT_IDENTITY, VANTLE_MIRRORED_GIT_IDENTITY].map((path) => posix.basename(path)));
    return {
      accounts: [...new Set(accounts.flat())],
      hasGitKey: (await namesIn(`${home}/.ssh`)).some((name) => keys.has(name)),
    };
  }

  /** Deletes the copies there, which no agent may be using. */
  async forget(vantleId: string): Promise<void> {
    if (await this.#service.isAtWork(vantleId))
      throw new Error('Agents are at work there, and need their sign-ins until they are done.');
    const { home: root } = await this.#service.probe(vantleId);
    for (const path of COPIES)
      try {
        await this.#service.workspace(vantleId, { operation: 'remove', root, path });
      } catch (error) {
        if (!isMissingThere(error)) throw error;
      }
  }

  /** Unreadable ones only cost another copy. */
  async #readFingerprints(vantleId: string, root: string): Promise<Variables> {
    try {
      const stored = parseJson(String(await readFileThere(this.#service, vantleId, root, FINGERPRINTS)));
      const entries = isRecord(stored) ? Object.entries(stored) : [];
      return Object.fromEntries(entries.flatMap(([name, value]) => (typeof value === 'string' ? [[name, value]] : [])));
    } catch (error) {
      if (isMissingThere(error)) return {};
      throw error;
    }
  }
}

/** One that is empty counts for no harness. */
function usersVariables(): Variables {
  return Object.fromEntries(Object.entries(process.env).flatMap(([name, value]) => (value ? [[name, value]] : [])));
}

async function readAccountFile(path: string): Promise<Buffer | undefined> {
  const entry = await lstat(path).catch(whenMissing(undefined));
  if (!entry) return undefined;
  if (!entry.isFile() || entry.size > MAX_FILE_BYTES)
    throw new Error('An account configuration file is not portable or exceeds 1 MiB.');
  return readFile(path);
}
