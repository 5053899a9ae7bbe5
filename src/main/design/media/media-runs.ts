import { createHash } from 'node:crypto';
import { isRecord } from '../../../lib/validation.ts';
import { Logger } from '../../base/logger.ts';
import { INSTANCE_OWNER_ID } from '../../base/process-ownership.ts';
import { isInstanceAlive } from '../../base/temporary-paths.ts';
import { JsonStore, type JsonStoreStorage } from '../../storage/json-store.ts';

/** No provider keeps a file for longer that nobody has fetched. */
const KEPT_MS = 24 * 60 * 60_000;

/** Where a provider tells of a run. */
export interface MediaRun {
  id: string | null;
  statusUrl: string | null;
}

interface Noted extends MediaRun {
  /** Of what was asked for, so that no words of a conversation are kept here. */
  order: string;
  owner: string;
  at: number;
}

/** Runs whose file nobody has yet. They go on, and are paid for, when the app ends. */
export class MediaRuns {
  readonly #store: JsonStore<Noted[]>;

  constructor(storage: JsonStoreStorage) {
    this.#store = new JsonStore(storage, {
      path: 'design/media-runs.json',
      parse: (value) => (Array.isArray(value) ? value.filter(isNoted) : []),
      empty: () => [],
      damaged: 'aside',
    });
  }

  /** Never rejects: without its note a run is only lost with the app. */
  async note(request: unknown, { id, statusUrl }: MediaRun): Promise<void> {
    const at = Date.now();
    const run = { id, statusUrl, order: orderOf(request), owner: INSTANCE_OWNER_ID, at };
    await this.#change((runs) => [...runs.filter((each) => each.at > at - KEPT_MS), run]);
  }

  /** One for the same request that an instance had begun which is gone. It is this instance's from now on. Never rejects. */
  async takeOver(request: unknown): Promise<MediaRun | undefined> {
    const order = orderOf(request);
    let taken: Noted | undefined;
    await this.#change((runs) => {
      taken = runs.find((run) => run.order === order && !isInstanceAlive(run.owner));
      return taken && runs.map((run) => (run === taken ? { ...run, owner: INSTANCE_OWNER_ID } : run));
    });
    return taken;
  }

  /** Never rejects. */
  async forget({ id, statusUrl }: MediaRun): Promise<void> {
    await this.#change((runs) => runs.filter((run) => run.id !== id || run.statusUrl !== statusUrl));
  }

  async #change(change: (runs: Noted[]) => Noted[] | undefined): Promise<void> {
    await this.#store.update(change).catch((error: unknown) => Logger.error('Media runs could not be noted:', error));
  }
}

const orderOf = (request: unknown): string => createHash('sha256').update(JSON.stringify(request)).digest('hex');

function isNoted(value: unknown): value is Noted {
  if (!isRecord(value)) return false;
  const { id, statusUrl, order, owner, at } = value;
  return (
    [id, statusUrl].every((text) => text === null || typeof text === 'string') &&
    [order, owner].every((text) => typeof text === 'string') &&
    typeof at === 'number'
  );
}
