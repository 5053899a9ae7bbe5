import { mkdir, realpath, rmdir, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { KeyedQueue } from '../../../../lib/async/keyed-queue.ts';
import { succeeds } from '../../../../lib/async/succeeds.ts';
import { errorCode } from '../../../../lib/error-code.ts';
import { parseJson } from '../../../../lib/formats/parse-json.ts';
import { isRecord, type UnknownRecord, validateEntityId } from '../../../../lib/validation.ts';
import { replaceFile } from '../../../base/replace-file.ts';
import { readTextFile } from '../../../base/stored-files.ts';
import { readHarnessHomeFile, writeHarnessHomeFile } from '../../harness-runtime.ts';
import { AGENT_DIR_VARIABLE, keyForPiFile, piAgentDirectory } from '../pi-agent-files.ts';
import type { AccountEnvironment } from '../../sign-in.ts';

const HOME_FILE = '.pi/agent/auth.json';
const CHANGES = new KeyedQueue();
/** Whoever holds Pi's lock touches it more often. */
const LOCK_LIFETIME_MS = 30_000;
const LOCK_POLL_MS = 50;

/** Edits the credentials of one of Pi's accounts, in the file that Pi's own sign-in writes. */
export class PiAuthConfigService {
  readonly #path: string;
  readonly #isOwnHome: boolean;

  constructor(environment: AccountEnvironment) {
    this.#path = join(piAgentDirectory(environment), 'auth.json');
    this.#isOwnHome = !environment[AGENT_DIR_VARIABLE];
  }

  /** `env` holds what a provider needs beside the key, such as the id of an account. */
  setApiKey(providerId: string, key: string, env: UnknownRecord = {}): Promise<void> {
    return this.#set(providerId, {
      type: 'api_key',
      key: keyForPiFile(key),
      ...(Object.keys(env).length > 0 && { env }),
    });
  }

  setOAuthCredential(providerId: string, credential: UnknownRecord): Promise<void> {
    return this.#set(providerId, { ...credential, type: 'oauth' });
  }

  removeCredential(providerId: string): Promise<void> {
    return this.#set(providerId, undefined);
  }

  async #set(providerId: string, credential: UnknownRecord | undefined): Promise<void> {
    validateEntityId(providerId, 'Provider ID');
    await CHANGES.run(this.#path, async () => {
      const inLinux = this.#isOwnHome ? await readHarnessHomeFile('pi', HOME_FILE) : undefined;
      // From outside, a file that is missing there looks like one that could not be read.
      if (inLinux === null) throw new Error("Pi's credentials in WSL could not be read. Sign in once in a terminal.");
      if (inLinux !== undefined) {
        const text = this.#changed(inLinux, providerId, credential);
        if (text === undefined || (await writeHarnessHomeFile('pi', HOME_FILE, text))) return;
      }
      await mkdir(dirname(this.#path), { recursive: true, mode: 0o700 });
      await whileLocked(this.#path, async () => {
        const text = this.#changed(await readTextFile(this.#path), providerId, credential);
        if (text !== undefined) await replaceFile(this.#path, text, { mode: 0o600 });
      });
    });
  }

  /** Undefined when there is nothing to change. */
  #changed(text: string | null, providerId: string, credential: UnknownRecord | undefined): string | undefined {
    const parsed = parseJson(text?.trim() || '{}');
    if (parsed === undefined) throw new Error(`The file "${this.#path}" is no valid JSON. Correct it and try again.`);
    const all = isRecord(parsed) ? parsed : {};
    if (!credential && !Object.hasOwn(all, providerId)) return undefined;
    return `${JSON.stringify({ ...all, [providerId]: credential }, null, 2)}\n`;
  }
}

/** Pi locks the file while it renews a sign-in, which takes a while, and then writes all of it as it was before. */
async function whileLocked(path: string, change: () => Promise<void>): Promise<void> {
  const lock = `${await realpath(path).catch(() => path)}.lock`;
  const deadline = Date.now() + LOCK_LIFETIME_MS;
  while (!(await isMade(lock))) {
    const touchedAt = (await stat(lock).catch(() => undefined))?.mtimeMs ?? Infinity;
    if (Date.now() - touchedAt > LOCK_LIFETIME_MS && (await succeeds(rmdir(lock)))) continue;
    if (Date.now() > deadline) throw new Error('Pi is renewing a sign-in. Try again in a moment.');
    await sleep(LOCK_POLL_MS);
  }
  await change().finally(() => rmdir(lock).catch(() => undefined));
}

function isMade(folder: string): Promise<boolean> {
  return mkdir(folder).then(
    () => true,
    (error: unknown) => {
      if (errorCode(error) !== 'EEXIST') throw error;
      return false;
    },
  );
}
