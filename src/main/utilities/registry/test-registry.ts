import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { SecretsService } from '../../secrets/secrets-service.ts';
import { TestSafeStorage } from '../../secrets/test-safe-storage.ts';
import { StorageEngine } from '../../storage/storage-engine.ts';
import { UtilityRegistryService } from './utility-registry-service.ts';

/** A real registry and vault in a configuration root of their own. */
export class TestRegistry {
  readonly root = mkdtempSync(join(tmpdir(), 'utilities-'));
  readonly storage = new StorageEngine({ root: this.root });
  readonly keychain = new TestSafeStorage();
  readonly vault = new SecretsService(this.storage, { safeStorage: this.keychain });
  readonly registry = new UtilityRegistryService(this.storage);
  /** For a gateway whose servers ask for no sign-in. */
  readonly services = {
    storage: this.storage,
    registry: this.registry,
    vault: this.vault,
    oauth: { accessToken: async () => null, noteChallenge: () => undefined },
    afterInstall: async () => undefined,
  };

  /** The references of all secrets in the vault. */
  async secretRefs(): Promise<string[]> {
    return Object.keys((await this.storage.read('secrets/vault.json')) ?? {});
  }

  fileText(relativePath: string): string {
    return readFileSync(join(this.root, relativePath), 'utf8');
  }

  [Symbol.dispose](): void {
    rmSync(this.root, { recursive: true, force: true });
  }
}
