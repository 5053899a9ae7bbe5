import { PARTITION_PATTERN } from '../../../lib/browser/partitions.ts';
import type { SitePermissionState } from '../../../lib/types/browser/browser.ts';
import { isRecord } from '../../../lib/validation.ts';
import { JsonStore, type JsonStoreStorage } from '../../storage/json-store.ts';

export const PERMISSION_MEMORY_PATH = 'browser/permissions.json';
const MAX_KEYS = 400;
const MAX_KEY_LENGTH = 1_024;

interface JarMemory {
  readonly grants: readonly string[];
  readonly denies: readonly string[];
}

interface Memory {
  readonly partitions: Readonly<Record<string, JarMemory>>;
}

type Change = (memory: Memory) => Memory;

/**
 * What the user decided for each site in each jar. Every instance changes the one file, so a decision is written as a
 * change to what stands there; one that could not be written holds for this run, and is tried again with the next.
 */
export class BrowserPermissionMemory {
  readonly #store: JsonStore<Memory>;
  #stored: Memory = { partitions: {} };
  #unsaved: readonly Change[] = [];

  constructor(storage: JsonStoreStorage) {
    this.#store = new JsonStore(storage, {
      path: PERMISSION_MEMORY_PATH,
      parse: readMemory,
      empty: () => ({ partitions: {} }),
      damaged: 'aside',
    });
  }

  /** One refusal refuses all keys; without any key nothing is allowed. */
  stateOf(partition: string, keys: readonly string[]): SitePermissionState {
    const { grants = [], denies = [] } = applied(this.#unsaved, this.#stored).partitions[partition] ?? {};
    if (keys.some((key) => denies.includes(key))) return 'block';
    return keys.length > 0 && keys.every((key) => grants.includes(key)) ? 'allow' : 'ask';
  }

  /** Learns what other instances and earlier runs decided. */
  async refresh(): Promise<void> {
    await this.#store.flush();
    const before = this.#stored;
    const read = await this.#store.read();
    if (this.#stored === before) this.#stored = read;
  }

  /** Holds at once; the answer tells whether it was written. */
  decide(partition: string, keys: readonly string[], state: SitePermissionState): Promise<void> {
    return this.#change(({ partitions }) => {
      const side = (name: keyof JarMemory, gains: boolean): string[] => [
        ...(partitions[partition]?.[name] ?? []).filter((key) => !keys.includes(key)),
        ...(gains ? keys : []),
      ];
      const jar = { grants: side('grants', state === 'allow'), denies: side('denies', state === 'block') };
      return readMemory({ partitions: { ...partitions, [partition]: jar } });
    });
  }

  forget(partition: string): Promise<void> {
    return this.#change(({ partitions: { [partition]: _forgotten, ...others } }) => ({ partitions: others }));
  }

  flush(): Promise<void> {
    return this.#store.flush();
  }

  async #change(change: Change): Promise<void> {
    this.#unsaved = [...this.#unsaved, change];
    const written = this.#unsaved;
    this.#stored = await this.#store.update((memory) => applied(written, memory));
    this.#unsaved = this.#unsaved.filter((each) => !written.includes(each));
  }
}

const applied = (changes: readonly Change[], memory: Memory): Memory =>
  changes.reduce((now, change) => change(now), memory);

/** A key on both sides reads as refused. */
function readMemory(value: unknown): Memory {
  const stored = isRecord(value) && isRecord(value['partitions']) ? value['partitions'] : {};
  const partitions: Record<string, JarMemory> = {};
  for (const [partition, jar] of Object.entries(stored)) {
    if (!PARTITION_PATTERN.test(partition) || !isRecord(jar)) continue;
    const denies = readKeys(jar['denies']);
    const grants = readKeys(jar['grants']).filter((key) => !denies.includes(key));
    if (grants.length + denies.length > 0) partitions[partition] = { grants, denies };
  }
  return { partitions };
}

function readKeys(value: unknown): string[] {
  const keys = (Array.isArray(value) ? value : []).filter(
    (key): key is string =>
      typeof key === 'string' && key !== '' && key.length <= MAX_KEY_LENGTH && !key.includes('\0'),
  );
  return [...new Set(keys)].slice(-MAX_KEYS);
}
