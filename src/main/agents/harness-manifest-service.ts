import type { AcpAgent, HarnessBehavior } from '../../lib/types/harness.ts';
import { isRecord } from '../../lib/validation.ts';
import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';
import { JsonStore } from '../storage/json-store.ts';
import type { JsonStoreStorage } from '../storage/json-store.ts';
import { HARNESS_BEHAVIORS, harnessDeclares, listHarnesses } from './harness-catalog.ts';

export type HarnessBehaviors = Record<HarnessBehavior, boolean>;
type Confirmations = Record<string, Partial<HarnessBehaviors>>;

interface ManifestDocument {
  schemaVersion: 1;
  /** What harnesses were seen to do, by harness id. */
  confirmed: Confirmations;
  /** The version that each confirmation was made with. */
  inUse: Record<string, string>;
}

export interface HarnessManifestOptions {
  currentAcpAgents?: () => readonly AcpAgent[];
}

/** What each harness can do: as it was seen at work, else as the catalog declares it. */
export class HarnessManifestService {
  readonly #store: JsonStore<ManifestDocument>;
  readonly #options: HarnessManifestOptions;
  #confirmed: Confirmations = {};

  constructor(storage: JsonStoreStorage, options: HarnessManifestOptions = {}) {
    this.#store = new JsonStore(storage, {
      path: 'harness-manifest.json', parse: parseManifest, empty: () => ({ schemaVersion: 1, confirmed: {}, inUse: {} }), damaged: 'aside',
    });
    this.#options = options;
  }

  async load(): Promise<void> {
    this.#confirmed = (await this.#store.read()).confirmed;
  }

  register(ipc: Pick<TrustedIpcMain, 'handle'>): void {
    ipc.handle('providers:getManifest', () => this.view());
  }

  supports(harnessId: string, behavior: HarnessBehavior): boolean {
    return this.#confirmed[harnessId]?.[behavior] ?? harnessDeclares(harnessId, behavior);
  }

  /** Records what a harness of the given version did; a value already known is not written again. */
  async confirm(harnessId: string, behavior: HarnessBehavior, value: boolean, version = ''): Promise<void> {
    const document = await this.#store.update(current => {
      if (current.confirmed[harnessId]?.[behavior] === value) return undefined;
      return {
        ...current,
        confirmed: { ...current.confirmed, [harnessId]: { ...current.confirmed[harnessId], [behavior]: value } },
        inUse: { ...current.inUse, [harnessId]: version },
      };
    });
    this.#confirmed = document.confirmed;
  }

  view(): Record<string, HarnessBehaviors> {
    const ids = [...listHarnesses(), ...this.#options.currentAcpAgents?.() ?? []].map(({ id }) => id);
    return Object.fromEntries(ids.map(id => [id, {
      loadsAgentsMd: this.supports(id, 'loadsAgentsMd'),
      manualCompaction: this.supports(id, 'manualCompaction'),
      multipleAccounts: this.supports(id, 'multipleAccounts'),
    }]));
  }
}

function parseManifest(value: unknown): ManifestDocument {
  if (!isRecord(value) || !isRecord(value.confirmed)) throw new Error('The harness manifest is not one');
  return { schemaVersion: 1, confirmed: Object.fromEntries(Object.entries(value.confirmed).map(([id, seen]) => [id, knownBehaviors(seen)])), inUse: texts(value.inUse) };
}

function knownBehaviors(value: unknown): Partial<HarnessBehaviors> {
  if (!isRecord(value)) return {};
  return Object.fromEntries(HARNESS_BEHAVIORS.filter(name => typeof value[name] === 'boolean').map(name => [name, value[name] === true]));
}

function texts(value: unknown): Record<string, string> {
  return isRecord(value) ? Object.fromEntries(Object.entries(value).filter((entry): entry is [string, string] => typeof entry[1] === 'string')) : {};
}
