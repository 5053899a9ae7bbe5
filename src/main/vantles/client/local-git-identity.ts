import { createHash } from 'node:crypto';
import { isAbsolute } from 'node:path';
import { VANTLE_MIRRORED_GIT_IDENTITY, VANTLE_MIRRORED_KNOWN_HOSTS } from '../../../lib/vantles/layout.ts';
import { resolveExecutablePathAsync } from '../../base/executable-path.ts';
import { Logger } from '../../base/logger.ts';
import { buildProcessEnvironmentAsync } from '../../base/process-environment.ts';
import { readPlainFile } from '../../base/read-plain-file.ts';
import { runProgram } from '../../base/run-program.ts';
import { keyFileText } from '../ssh/credential-folder.ts';
import type { VantleSsh } from '../ssh/vantle-ssh.ts';
import { githubOrigin } from './github-origin.ts';

const GITHUB_HOST = 'github.com';
const KEY_TYPE = '(?:ssh-ed25519|ssh-rsa|ecdsa-sha2-nistp256)';
const KNOWN_HOST = new RegExp(String.raw`^[^#\s]\S* ${KEY_TYPE} [A-Za-z0-9+/]+=*(?: .*)?$`);
const PUBLIC_KEY = new RegExp(String.raw`^${KEY_TYPE} ([A-Za-z0-9+/]+=*)`);
/** The key's file, or its comment when an agent holds it. */
const ACCEPTED = /Server accepts key: (.+) \S+ (SHA256:[A-Za-z0-9+/]+)/;
const MAX_KEY_BYTES = 32_768;

interface Identity {
  fingerprint: string;
  publicKey: string;
  /** Absent when an agent holds it, or a passphrase keeps it. */
  privateKey?: string;
}

/** Lets Vantles reach GitHub as the user does from this computer. */
export class LocalGitIdentity {
  readonly #ssh: Pick<VantleSsh, 'putHomeSecretFile'>;
  /** What the files of each Vantle hold. */
  readonly #written = new Map<string, Map<string, string>>();

  constructor(ssh: Pick<VantleSsh, 'putHomeSecretFile'>) {
    this.#ssh = ssh;
  }

  /** Answers the identity's file on the Vantle; undefined when GitHub accepts none from here. */
  async lend(vantleId: string, repository: string | undefined): Promise<string | undefined> {
    await this.#shareHostKeys(vantleId);
    if (repository === undefined || (await githubOrigin(repository)) === undefined) return undefined;
    const identity = await acceptedLocalIdentity();
    if (!identity) return undefined;
    const { fingerprint, publicKey, privateKey } = identity;
    const file = privateKey === undefined ? `${VANTLE_MIRRORED_GIT_IDENTITY}.pub` : VANTLE_MIRRORED_GIT_IDENTITY;
    if (await this.#put(vantleId, file, keyFileText(privateKey ?? publicKey), fingerprint))
      Logger.info('Mirrored the local GitHub identity to a Vantle', {
        vantleId,
        fingerprint,
        fileBacked: privateKey !== undefined,
      });
    return file;
  }

  /** The Vantle may be another machine by now. */
  forget(vantleId: string): void {
    this.#written.delete(vantleId);
  }

  /** Only keys that the user trusts already; none is fetched. */
  async #shareHostKeys(vantleId: string): Promise<void> {
    const known = await run('ssh-keygen', ['-F', GITHUB_HOST], 5_000, 32_768);
    const lines = known.stdout.split(/\r?\n/).filter((line) => KNOWN_HOST.test(line));
    if (lines.length === 0) return;
    const text = `${lines.join('\n')}\n`;
    await this.#put(vantleId, VANTLE_MIRRORED_KNOWN_HOSTS, text, createHash('sha256').update(text).digest('hex'));
  }

  /** Whether the Vantle had something else. */
  async #put(vantleId: string, file: string, text: string, mark: string): Promise<boolean> {
    const written = this.#written.get(vantleId) ?? new Map<string, string>();
    this.#written.set(vantleId, written);
    if (written.get(file) === mark) return false;
    await this.#ssh.putHomeSecretFile(vantleId, file, text);
    written.set(file, mark);
    return true;
  }
}

/** The client itself is asked, so that the user's configuration, keys and agent all count. */
export async function acceptedLocalIdentity(): Promise<Identity | undefined> {
  const options = ['BatchMode=yes', 'StrictHostKeyChecking=yes', 'ConnectTimeout=8'].flatMap((each) => ['-o', each]);
  // GitHub gives no shell, so the client fails in any case.
  const { stderr } = await run('ssh', ['-v', '-T', ...options, `git@${GITHUB_HOST}`], 20_000, 262_144);
  const [, source = '', fingerprint] = ACCEPTED.exec(stderr) ?? [];
  if (fingerprint === undefined) return undefined;
  if (isAbsolute(source)) {
    // An empty passphrase: nobody is asked, and a key that needs one is of no use on a Vantle.
    const derived = await run('ssh-keygen', ['-y', '-P', '', '-f', source], 5_000, MAX_KEY_BYTES);
    const publicKey = derived.stdout.trim();
    // An agent may call its key by a file that holds another one by now.
    if (fingerprintOf(publicKey) === fingerprint)
      return { fingerprint, publicKey, privateKey: (await readPlainFile(source)).toString('utf8') };
  }
  const held = await run('ssh-add', ['-L'], 5_000, 131_072);
  const publicKey = held.stdout.split(/\r?\n/).find((line) => fingerprintOf(line) === fingerprint);
  return publicKey === undefined ? undefined : { fingerprint, publicKey };
}

function fingerprintOf(publicKey: string): string | undefined {
  const data = PUBLIC_KEY.exec(publicKey)?.[1];
  if (data === undefined) return undefined;
  const digest = createHash('sha256').update(Buffer.from(data, 'base64')).digest('base64');
  return `SHA256:${digest.replace(/=+$/, '')}`;
}

async function run(
  program: string,
  args: readonly string[],
  timeoutMs: number,
  maxBytes: number,
): Promise<{ stdout: string; stderr: string }> {
  const env = await buildProcessEnvironmentAsync({ markOwned: false });
  const executable = await resolveExecutablePathAsync(program, env);
  if (executable === undefined) return { stdout: '', stderr: '' };
  const { stdout, stderr } = await runProgram(executable, args, { env, timeoutMs, maxBytes });
  return { stdout: stdout.toString('utf8'), stderr: stderr.toString('utf8') };
}
