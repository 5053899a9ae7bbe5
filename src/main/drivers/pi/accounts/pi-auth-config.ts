import { mkdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { KeyedQueue } from '../../../../lib/async/keyed-queue.ts';
import { parseJson } from '../../../../lib/formats/parse-json.ts';
import { isRecord, type UnknownRecord, validateEntityId } from '../../../../lib/validation.ts';
import { replaceFile } from '../../../base/replace-file.ts';
import { readTextFile } from '../../../base/stored-files.ts';
import { readHarnessHomeFile, writeHarnessHomeFile } from '../../harness-runtime.ts';
import { AGENT_DIR_VARIABLE, piAgentDirectory } from '../pi-agent-files.ts';
import type { AccountEnvironment } from '../../sign-in.ts';

const HOME_FILE = '.pi/agent/auth.json';
const CHANGES = new KeyedQueue();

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
    return this.#set(providerId, { type: 'api_key', key, ...(Object.keys(env).length > 0 && { env }) });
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
      const parsed = parseJson((inLinux ?? (await readTextFile(this.#path)))?.trim() || '{}');
      if (parsed === undefined) throw new Error(`The file "${this.#path}" is no valid JSON. Correct it and try again.`);
      const all = isRecord(parsed) ? parsed : {};
      if (!credential && !Object.hasOwn(all, providerId)) return;
      const text = `${JSON.stringify({ ...all, [providerId]: credential }, null, 2)}\n`;
      if (inLinux !== undefined && (await writeHarnessHomeFile('pi', HOME_FILE, text))) return;
      await mkdir(dirname(this.#path), { recursive: true, mode: 0o700 });
      await replaceFile(this.#path, text, { mode: 0o600 });
    });
  }
}
