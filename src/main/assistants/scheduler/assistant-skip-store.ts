/*
 * Keeps scheduled slots, each a task with a due time, in one JSON document and answers which times
 * are out for a given task. Reads use the store's current document, while additions and removals
 * build a new one inside the store's update instead of changing the old in place. The lookup by
 * task relies on this, as it is rebuilt only when the current document is a different object.
 */
import { skippedAssistantRunId } from '../../../lib/assistants/schedule.ts';
import type { SkippedAssistantRun } from '../../../lib/types/assistant.ts';
import { isRecord } from '../../../lib/validation.ts';
import { JsonStore, type JsonStoreStorage } from '../../storage/json-store.ts';
import { runsIn } from './missed-run-store.ts';

interface SkipDocument {
  version: 1;
  runs: SkippedAssistantRun[];
}

const NONE: ReadonlySet<number> = new Set();

/** The slots that the user chose to skip: they are neither run nor missed. */
export class AssistantSkipStore {
  readonly #store: JsonStore<SkipDocument>;
  #indexed: SkipDocument | undefined;
  #times = new Map<string, Set<number>>();

  constructor(storage: JsonStoreStorage) {
    this.#store = new JsonStore(storage, {
      path: 'scheduler/skipped-runs.json',
      empty: () => ({ version: 1, runs: [] }),
      // An entry that fails the check is dropped by itself; the valid ones beside it stay.
      parse: (value) => ({ version: 1, runs: runsIn(value).filter(isSkippedRun) }),
      damaged: 'aside',
    });
  }

  /** Also what other instances have changed since. */
  async load(): Promise<void> {
    await this.#store.read();
  }

  /** The earliest first. */
  list(): SkippedAssistantRun[] {
    return this.#store.current.runs;
  }

  timesForTask(taskId: string): ReadonlySet<number> {
    const { current } = this.#store;
    // Compared by identity, so editing `runs` in place would leave stale times here.
    if (this.#indexed !== current) {
      this.#indexed = current;
      this.#times = new Map();
      for (const run of current.runs)
        this.#times.set(run.taskId, (this.#times.get(run.taskId) ?? new Set()).add(run.dueAt));
    }
    return this.#times.get(taskId) ?? NONE;
  }

  /** Answers those that were not skipped yet, once they are stored. */
  async record(slots: readonly Omit<SkippedAssistantRun, 'id'>[]): Promise<SkippedAssistantRun[]> {
    // Keyed by id, so a slot passed twice in one call is added once.
    const added = new Map<string, SkippedAssistantRun>();
    await this.#store.update(({ runs }) => {
      const known = new Set(runs.map(({ id }) => id));
      for (const slot of slots) {
        const id = skippedAssistantRunId(slot.taskId, slot.dueAt);
        if (!known.has(id)) added.set(id, { id, ...slot });
      }
      if (added.size === 0) return undefined;
      // `list` doesn't sort, so the order is made here: 200 added to 100 and 300 gives 100, 200,
      // 300.
      return { version: 1, runs: [...runs, ...added.values()].toSorted((a, b) => a.dueAt - b.dueAt) };
    });
    return [...added.values()];
  }

  /** Answers whether there was any. */
  async remove(isGone: (run: SkippedAssistantRun) => boolean): Promise<boolean> {
    let removed = false;
    await this.#store.update(({ runs }) => {
      // Filtering keeps the order by due time.
      const kept = runs.filter((run) => !isGone(run));
      removed = kept.length < runs.length;
      return removed ? { version: 1, runs: kept } : undefined;
    });
    return removed;
  }

  flush(): Promise<void> {
    return this.#store.flush();
  }
}

function isSkippedRun(value: unknown): value is SkippedAssistantRun {
  if (!isRecord(value)) return false;
  const { id, taskId, assistantId, dueAt } = value;
  // The id must match its task and time, because `record` finds duplicates by id alone.
  return (
    typeof taskId === 'string' &&
    typeof assistantId === 'string' &&
    typeof dueAt === 'number' &&
    id === skippedAssistantRunId(taskId, dueAt)
  );
}
