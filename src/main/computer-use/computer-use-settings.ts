import { KeyedQueue } from '../../lib/async/keyed-queue.ts';
import { isRecord } from '../../lib/validation.ts';
import type { StorageEngine } from '../storage/storage-engine.ts';

const CONFIG_PATH = 'utilities/computer-use.json';

interface CuaBridgeConfig {
  enabled: boolean;
  /** What the driver said last about its macOS permissions. */
  permission?: 'granted' | 'missing';
  permissionCheckedAt?: number;
}

/** Read once; afterwards what is in memory counts. */
export class ComputerUseSettings {
  readonly #storage: Pick<StorageEngine, 'read' | 'write'>;
  readonly #writes = new KeyedQueue();
  #config: Promise<CuaBridgeConfig> | undefined;

  constructor(storage: Pick<StorageEngine, 'read' | 'write'>) {
    this.#storage = storage;
  }

  loadConfig(): Promise<CuaBridgeConfig> {
    return (this.#config ??= this.#read().catch((error: unknown) => {
      this.#config = undefined;
      throw error;
    }));
  }

  /** A write that waits takes all changes made meanwhile along. */
  async change(patch: Partial<CuaBridgeConfig>): Promise<void> {
    const config = await this.loadConfig();
    const before = { ...config };
    Object.assign(config, patch);
    try {
      await this.#writes.run(CONFIG_PATH, () => this.#storage.write(CONFIG_PATH, { ...config }));
    } catch (error) {
      if ('enabled' in patch) config.enabled = before.enabled;
      throw error;
    }
  }

  async #read(): Promise<CuaBridgeConfig> {
    const stored = await this.#storage.read(CONFIG_PATH);
    const { enabled, permission, permissionCheckedAt } = isRecord(stored) ? stored : {};
    return {
      enabled: enabled === true,
      ...((permission === 'granted' || permission === 'missing') && { permission }),
      ...(typeof permissionCheckedAt === 'number' && { permissionCheckedAt }),
    };
  }
}
