/*
 * Encrypts each value with AES-256-GCM into a file of its own, under one random key that the login
 * keychain holds. The first write creates that key through the `security` program; later reads and
 * writes fetch it again each time. A file holds the IV, then the tag, then the encrypted text, and
 * `read` cuts it at the same offsets that `write` used. Removing a value deletes its file and
 * leaves the key in place.
 */
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import type { ProbeResult, RunSecretCommand, SecretBackend, SecretFiles } from './secret-backend.ts';
import { VANTLE_UTILITY_SECRET_SERVICE } from './secret-names.ts';

const SECURITY = '/usr/bin/security';
const KEYCHAIN_KEY_ACCOUNT = 'file-key';
const KEYCHAIN_ITEM_NOT_FOUND = 44;
const FILE_CIPHER = 'aes-256-gcm';
const FILE_IV_BYTES = 12;
const FILE_TAG_BYTES = 16;

/** One random key in the login keychain, and a file encrypted with it for each value. */
export class MacosKeychainSecretBackend implements SecretBackend {
  readonly id = 'macos-keychain';
  readonly #run: RunSecretCommand;
  readonly #files: SecretFiles;

  constructor(run: RunSecretCommand, files: SecretFiles) {
    this.#run = run;
    this.#files = files;
  }

  /** Over SSH the keychain can be listed while it is locked, so that would prove nothing. */
  async probe(): Promise<ProbeResult> {
    const { code } = await this.#run([SECURITY, 'show-keychain-info']);
    if (code === 0) return { available: true };
    const reason =
      'The macOS login keychain is locked or not reachable for this account, so no credential can be kept at rest.';
    return { available: false, reason };
  }

  async read(key: string): Promise<string | undefined> {
    const content = await this.#files.read(key);
    // Without a file the keychain is not asked at all. A file whose key is gone from the keychain
    // counts as nothing kept.
    const fileKey = content && (await this.#fileKey());
    if (!content || !fileKey) return undefined;
    const decipher = createDecipheriv(FILE_CIPHER, fileKey, content.subarray(0, FILE_IV_BYTES), {
      authTagLength: FILE_TAG_BYTES,
    });
    decipher.setAuthTag(content.subarray(FILE_IV_BYTES, FILE_IV_BYTES + FILE_TAG_BYTES));
    const text = decipher.update(content.subarray(FILE_IV_BYTES + FILE_TAG_BYTES));
    // `final()` throws when the tag does not match, so changed content or another key makes the
    // read fail rather than return wrong text.
    return Buffer.concat([text, decipher.final()]).toString('utf8');
  }

  async write(key: string, value: string): Promise<void> {
    const fileKey = (await this.#fileKey()) ?? (await this.#createFileKey());
    // GCM loses its protection if an IV repeats under one key, so each write draws a new one.
    const iv = randomBytes(FILE_IV_BYTES);
    const cipher = createCipheriv(FILE_CIPHER, fileKey, iv, { authTagLength: FILE_TAG_BYTES });
    const text = Buffer.concat([cipher.update(value, 'utf8'), cipher.final()]);
    // A value of 5 ASCII bytes becomes a file of 12 + 16 + 5 = 33 bytes.
    await this.#files.write(key, Buffer.concat([iv, cipher.getAuthTag(), text]));
  }

  remove(key: string): Promise<void> {
    return this.#files.remove(key);
  }

  async #fileKey(): Promise<Buffer | undefined> {
    const item = ['-s', VANTLE_UTILITY_SECRET_SERVICE, '-a', KEYCHAIN_KEY_ACCOUNT];
    const { code, stdout, stderr } = await this.#run([SECURITY, 'find-generic-password', ...item, '-w']);
    // Only this exit means that there is no key. Others must throw, because `write` answers
    // undefined with a new key, and files under the old one could then no longer be read.
    if (code === KEYCHAIN_ITEM_NOT_FOUND) return undefined;
    if (code === 0) return Buffer.from(stdout, 'hex');
    throw new Error(`The macOS keychain could not be read (security exit ${code}${stderr && `: ${stderr}`}).`);
  }

  /** The command that carries the key is read from the input. */
  async #createFileKey(): Promise<Buffer> {
    const key = randomBytes(32);
    const item = `-s ${VANTLE_UTILITY_SECRET_SERVICE} -a ${KEYCHAIN_KEY_ACCOUNT}`;
    const { code } = await this.#run([SECURITY, '-i'], `add-generic-password ${item} -w ${key.toString('hex')}\n`);
    // The key is read back and compared before use: a value encrypted with a key that was not
    // saved would be lost.
    const kept = code === 0 ? await this.#fileKey() : undefined;
    if (!kept?.equals(key))
      throw new Error(`The macOS keychain could not save its encryption key (security exit ${code}).`);
    return key;
  }
}
