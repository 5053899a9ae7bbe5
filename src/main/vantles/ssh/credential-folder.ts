import { randomUUID } from 'node:crypto';
import { mkdir, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { onErrorCode } from '../../../lib/error-code.ts';
import { processExists } from '../../base/process-exists.ts';

const PREFIX = 'connection-';
const MAX_EXAMINED = 100;
/** A folder without an owner may be in the making. */
const ORPHAN_AGE_MS = 3_600_000;

/** The name under which the client's questions are answered. */
export const ANSWER_VARIABLE = 'TDL_VANTLE_KEY_PASSPHRASE';

/** Private files that one launch of the client needs on disk. */
export class CredentialFolder {
  readonly #path: string;

  private constructor(path: string) {
    this.#path = path;
  }

  static async make(parent: string): Promise<CredentialFolder> {
    const path = join(parent, PREFIX + randomUUID());
    await mkdir(path, { recursive: true, mode: 0o700 });
    const folder = new CredentialFolder(path);
    await folder.#write('owner', String(process.pid));
    return folder;
  }

  /** Answers the key's file. */
  addKey(key: string): Promise<string> {
    return this.#write('identity', keyFileText(key));
  }

  /** Answers the variables with which the client gets the answer to its question, be it a passphrase or a password. */
  async addAnswer(answer: string): Promise<Record<string, string>> {
    const program =
      process.platform === 'win32'
        ? await this.#write(
            'askpass.cmd',
            `@powershell -NoProfile -NonInteractive -Command "[Console]::Out.WriteLine($env:${ANSWER_VARIABLE})"\r\n`,
          )
        : await this.#write('askpass', `#!/bin/sh\nprintf '%s\\n' "$${ANSWER_VARIABLE}"\n`, 0o700);
    return { SSH_ASKPASS: program, SSH_ASKPASS_REQUIRE: 'force', [ANSWER_VARIABLE]: answer };
  }

  remove(): Promise<void> {
    return rm(this.#path, { recursive: true, force: true });
  }

  async #write(name: string, text: string, mode = 0o600): Promise<string> {
    const path = join(this.#path, name);
    await writeFile(path, text, { mode, flag: 'wx' });
    return path;
  }
}

/** The client refuses a key with other line ends, or without the last one. */
export function keyFileText(key: string): string {
  return `${key.replace(/\r\n?/g, '\n').trimEnd()}\n`;
}

/** Removes what an app that ended without a word left behind. */
export async function cleanStaleCredentials(parent: string): Promise<void> {
  const entries = await readdir(parent, { withFileTypes: true }).catch(onErrorCode('ENOENT', []));
  for (const entry of entries.slice(0, MAX_EXAMINED)) {
    const path = join(parent, entry.name);
    if (entry.isDirectory() && entry.name.startsWith(PREFIX) && (await isStale(path)))
      await rm(path, { recursive: true, force: true });
  }
}

async function isStale(path: string): Promise<boolean> {
  const owner = Number(await readFile(join(path, 'owner'), 'utf8').catch(() => '0'));
  if (Number.isSafeInteger(owner) && owner > 0) return !processExists(owner);
  const age = await stat(path).then(
    ({ mtimeMs }) => Date.now() - mtimeMs,
    () => 0,
  );
  return age >= ORPHAN_AGE_MS;
}
