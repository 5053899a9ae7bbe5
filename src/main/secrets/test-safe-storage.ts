import { KeychainClosedError } from '../../lib/keychain-closed-error.ts';
import type { SafeStorage } from './secrets-service.ts';

/** A keychain in memory, whose key can be replaced. */
export class TestSafeStorage implements SafeStorage {
  available = true;
  /** There is a keychain, and the person does not open it. */
  locked = false;
  key = 1;
  /** Older keys that still open what they closed. */
  readonly oldKeys = new Set<number>();

  async isAvailable(): Promise<boolean> {
    return this.available;
  }

  async encrypt(text: string): Promise<Uint8Array> {
    if (this.locked) throw new KeychainClosedError('It stays locked.');
    return Buffer.from(`${this.key}:${Buffer.from(text).toString('hex')}`);
  }

  async decrypt(bytes: Uint8Array): Promise<{ text: string; reencrypt: boolean }> {
    if (this.locked) throw new KeychainClosedError('It stays locked.');
    const [key, text = ''] = Buffer.from(bytes).toString().split(':');
    const reencrypt = Number(key) !== this.key;
    if (reencrypt && !this.oldKeys.has(Number(key))) throw new Error('Wrong key');
    return { text: Buffer.from(text, 'hex').toString(), reencrypt };
  }
}
