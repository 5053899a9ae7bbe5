/*
 * Builds one table of abilities per harness id from two sources, the catalog and what was
 * observed. Observations come in through confirm, live in one JSON document and win over the
 * catalog each time view runs. Whatever is read from disk goes through parseManifest, which
 * rejects a wrong outline but merely drops single entries it cannot use.
 */
import type { AcpAgent, HarnessBehavior, HarnessBehaviors } from '../../lib/types/harness.ts';
import { isRecord } from '../../lib/validation.ts';
import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';
import { JsonStore } from '../storage/json-store.ts';
import type { JsonStoreStorage } from '../storage/json-store.ts';
import { HARNESS_BEHAVIORS, harnessDeclares, listHarnesses } from './harness-catalog.ts';

/**
 * A missing behavior means it was not observed yet, which is different from an observed false.
 */
type Confirmations = Record<string, Partial<HarnessBehaviors>>;

interface ManifestDocument {
  schemaVersion: 1;
  /** What harnesses were seen to do, by harness id. */
  confirmed: Confirmations;
  /** When each was last seen doing something new. */
  inUse: Record<string, number>;
}

/** What each harness can do: as it was seen at work, else as the catalog declares it. */
export class HarnessManifestService {
  readonly #store: JsonStore<ManifestDocument>;
  readonly #currentAcpAgents: () => readonly AcpAgent[];

  constructor(storage: JsonStoreStorage, currentAcpAgents: () => readonly AcpAgent[] = () => []) {
    this.#store = new JsonStore(storage, {
      path: 'harness-manifest.json',
      parse: parseManifest,
      empty: () => ({ schemaVersion: 1, confirmed: {}, inUse: {} }),
      damaged: 'aside',
    });
    this.#currentAcpAgents = currentAcpAgents;
  }

  register(ipc: Pick<TrustedIpcMain, 'handle'>): void {
    ipc.handle('providers:getManifest', () => this.view());
  }

  /** Records what a harness did; a value already known is not written again. */
  async confirm(harnessId: string, behavior: HarnessBehavior, value: boolean): Promise<void> {
    await this.#store.update(({ schemaVersion, confirmed, inUse }) => {
      // A first observation of false is still stored, since undefined is not false. Returning
      // undefined also leaves the inUse time alone, so that time marks news and not mere use.
      if (confirmed[harnessId]?.[behavior] === value) return undefined;
      return {
        schemaVersion,
        confirmed: { ...confirmed, [harnessId]: { ...confirmed[harnessId], [behavior]: value } },
        inUse: { ...inUse, [harnessId]: Date.now() },
      };
    });
  }

  async view(): Promise<Record<string, HarnessBehaviors>> {
    const { confirmed } = await this.#store.read();
    const ids = [...listHarnesses(), ...this.#currentAcpAgents()].map(({ id }) => id);
    // The ?? lets an observed false override a declared true; with || the catalog would win there.
    const seen = (id: string, behavior: HarnessBehavior) => confirmed[id]?.[behavior] ?? harnessDeclares(id, behavior);
    return Object.fromEntries(
      ids.map((id) => [
        id,
        {
          loadsAgentsMd: seen(id, 'loadsAgentsMd'),
          manualCompaction: seen(id, 'manualCompaction'),
          multipleAccounts: seen(id, 'multipleAccounts'),
        },
      ]),
    );
  }
}

function parseManifest(value: unknown): ManifestDocument {
  // Throwing is what tells the store that the file is damaged. A missing inUse is tolerated and
  // becomes an empty record.
  if (!isRecord(value) || !isRecord(value.confirmed)) throw new Error('The harness manifest is not one');
  return {
    schemaVersion: 1,
    confirmed: Object.fromEntries(Object.entries(value.confirmed).map(([id, seen]) => [id, knownBehaviors(seen)])),
    inUse: numbers(value.inUse),
  };
}

function knownBehaviors(value: unknown): Partial<HarnessBehaviors> {
  if (!isRecord(value)) return {};
  // With { loadsAgentsMd: 'yes', manualCompaction: false } only manualCompaction survives, and the
  // catalog answers for the other.
  return Object.fromEntries(
    HARNESS_BEHAVIORS.filter((name) => typeof value[name] === 'boolean').map((name) => [name, value[name] === true]),
  );
}

function numbers(value: unknown): Record<string, number> {
  return isRecord(value)
    ? Object.fromEntries(
        Object.entries(value).filter((entry): entry is [string, number] => typeof entry[1] === 'number'),
      )
    : {};
}
