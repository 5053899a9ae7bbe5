import { mkdir, readFile, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { toNewCookie, type Cookie } from '../../../lib/browser/cookies.ts';
import { isMissing } from '../../../lib/error-code.ts';
import { parseJson } from '../../../lib/formats/parse-json.ts';
import { isRecord } from '../../../lib/validation.ts';
import type { WebSession } from '../../../shell/index.ts';
import { Logger } from '../../base/logger.ts';
import { replaceFile } from '../../base/replace-file.ts';

export const SNAPSHOT_FILE = 'reroruv-session-cookies.encrypted';
const MAX_SNAPSHOT_BYTES = 1024 * 1024;
/** Leaves room for what the encryption adds. */
const MAX_TEXT_BYTES = MAX_SNAPSHOT_BYTES - 64;
const TOO_LARGE = 'Cookie snapshot exceeds size limit';
const QUIET_MS = 1_000;
const BATCH = 16;
const SAME_SITE: readonly unknown[] = ['unspecified', 'no_restriction', 'lax', 'strict'];

export interface CookieEncryption {
  isAvailable(): Promise<boolean>;
  encrypt(text: string): Promise<Uint8Array>;
  decrypt(bytes: Uint8Array): Promise<{ text: string }>;
}

/** Carries a jar's session cookies over a restart, encrypted. Without a keyring nothing is kept. */
export class SessionCookies {
  readonly #session: WebSession;
  readonly #encryption: CookieEncryption;
  /** The restore, then each write behind it. */
  #tail: Promise<void>;
  /** Set while snapshots are kept. */
  #folder: string | undefined;
  #timer: NodeJS.Timeout | undefined;
  #stopListening: (() => void) | undefined;

  /** Begins the restore. */
  constructor(session: WebSession, encryption: CookieEncryption) {
    this.#session = session;
    this.#encryption = encryption;
    this.#tail = this.#begin();
  }

  /** Never rejects. No page's first request and no clearing may come before it. */
  settled(): Promise<void> {
    return this.#tail;
  }

  /** After a clearing. The file goes also where no new one can be written, as while the keyring is locked. */
  async discard(): Promise<void> {
    const folder = this.#session.storagePath;
    await this.#tail;
    if (folder !== undefined) await rm(join(folder, SNAPSHOT_FILE), { force: true });
    await this.#flush();
  }

  #flush(): Promise<void> {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    return (this.#tail = this.#tail.then(() =>
      this.#write().catch((error: unknown) => Logger.error('Browser session cookies could not be saved:', error)),
    ));
  }

  /** Writes what has changed, and nothing afterwards. */
  async close(): Promise<void> {
    await (this.#timer ? this.#flush() : this.#tail);
    this.#stopListening?.();
    clearTimeout(this.#timer);
    this.#folder = undefined;
  }

  async #begin(): Promise<void> {
    const folder = this.#session.storagePath;
    if (folder === undefined || !(await this.#encryption.isAvailable().catch(() => false))) return;
    await this.#restore(join(folder, SNAPSHOT_FILE)).catch((error: unknown) => {
      if (!isMissing(error)) reportRestoreFailure(error);
    });
    this.#folder = folder;
    this.#stopListening = this.#session.cookies.onChanged(() => {
      clearTimeout(this.#timer);
      this.#timer = setTimeout(() => void this.#flush(), QUIET_MS).unref();
    });
  }

  async #restore(path: string): Promise<void> {
    if ((await stat(path)).size > MAX_SNAPSHOT_BYTES) throw new Error(TOO_LARGE);
    const stored = parseSnapshot((await this.#encryption.decrypt(await readFile(path))).text);
    if (stored.length === 0) return;
    const { cookies } = this.#session;
    const live = new Set((await cookies.get()).map(keyOf));
    const missing = stored.filter((cookie) => !live.has(keyOf(cookie)));
    for (let at = 0; at < missing.length; at += BATCH) {
      // One that the engine refuses must not cost the other sign-ins.
      await Promise.all(
        missing.slice(at, at + BATCH).map((each) => cookies.set(toNewCookie(each)).catch(reportRestoreFailure)),
      );
    }
  }

  async #write(): Promise<void> {
    const folder = this.#folder;
    if (folder === undefined) return;
    const text = JSON.stringify(await this.#session.cookies.get({ session: true }));
    if (Buffer.byteLength(text) > MAX_TEXT_BYTES) throw new Error(TOO_LARGE);
    await mkdir(folder, { recursive: true });
    await replaceFile(join(folder, SNAPSHOT_FILE), await this.#encryption.encrypt(text), { mode: 0o600 });
  }
}

const reportRestoreFailure = (error: unknown): void =>
  Logger.error('Browser session cookies could not be restored:', error);
const keyOf = ({ name, domain, path }: Cookie): string => JSON.stringify([name, domain, path]);

function parseSnapshot(text: string): Cookie[] {
  // The parser's own message would quote the cookies.
  const stored = parseJson(text);
  if (Array.isArray(stored) && stored.every(isSessionCookie)) return stored;
  throw new Error('Invalid cookie snapshot');
}

function isSessionCookie(value: unknown): value is Cookie {
  return (
    isRecord(value) &&
    ['name', 'value', 'domain', 'path'].every((name) => typeof value[name] === 'string') &&
    ['secure', 'httpOnly'].every((name) => typeof value[name] === 'boolean') &&
    value['session'] === true &&
    SAME_SITE.includes(value['sameSite'])
  );
}
