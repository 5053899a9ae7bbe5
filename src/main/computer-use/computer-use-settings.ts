import { isRecord } from '../../lib/validation.ts';
import { JsonStore, type JsonStoreStorage } from '../storage/json-store.ts';

interface CuaBridgeConfig {
  enabled: boolean;
  /** What the driver said last about its macOS permissions. */
  permission?: 'granted' | 'missing';
  permissionCheckedAt?: number;
}

/** Read anew each time: what the user switches off in one instance is off in all of them. */
export class ComputerUseSettings {
  readonly #store: JsonStore<CuaBridgeConfig>;

  constructor(storage: JsonStoreStorage) {
    this.#store = new JsonStore(storage, {
      path: 'utilities/computer-use.json',
      parse: readConfig,
      empty: () => ({ enabled: false }),
      damaged: 'aside',
    });
  }

  loadConfig(): Promise<CuaBridgeConfig> {
    return this.#store.read();
  }

  async change(patch: Partial<CuaBridgeConfig>): Promise<void> {
    await this.#store.update((config) => ({ ...config, ...patch }));
  }
}

function readConfig(stored: unknown): CuaBridgeConfig {
  const { enabled, permission, permissionCheckedAt } = isRecord(stored) ? stored : {};
  return {
    enabled: enabled === true,
    ...((permission === 'granted' || permission === 'missing') && { permission }),
    ...(typeof permissionCheckedAt === 'number' && { permissionCheckedAt }),
  };
}
