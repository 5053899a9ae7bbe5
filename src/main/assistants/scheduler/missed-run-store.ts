/*
 * Records schedule slots that did not run on time and tracks whether they are pending, dismissed
 * or run. record, dismiss, markRun and remove give #change a function from the old list to the new
 * one, and it passes a document to the JSON store only when something differs. listAll and
 * listPending answer at once from the store's current document, so await load first when fresh
 * data matters.
 */
import { missedRunId } from '../../../lib/assistants/schedule.ts';
import type { MissedRun } from '../../../lib/types/assistant.ts';
import { isRecord } from '../../../lib/validation.ts';
import { JsonStore, type JsonStoreStorage } from '../../storage/json-store.ts';

type MissedRunInput = Pick<MissedRun, 'threadId' | 'assistantId' | 'dueAt' | 'title' | 'reason'>;

interface MissedRunDocument {
  version: 1;
  runs: MissedRun[];
}

/** Of the slots that one long run passes over, or that can't begin for one cause, the latest stands for all. */
const LATEST_COUNTS: readonly MissedRun['reason'][] = ['at-work', 'not-started'];

/** The slots that the app did not run on time, and what became of each. */
export class MissedRunStore {
  readonly #store: JsonStore<MissedRunDocument>;
  readonly #now: () => number;

  constructor(storage: JsonStoreStorage, now: () => number = Date.now) {
    this.#now = now;
    this.#store = new JsonStore(storage, {
      path: 'scheduler/missed-runs.json',
      empty: () => ({ version: 1, runs: [] }),
      parse: (value) => ({ version: 1, runs: runsIn(value).filter(isMissedRun) }),
      damaged: 'aside',
    });
  }

  /** Also what other instances have changed since. */
  async load(): Promise<void> {
    await this.#store.read();
  }

  /** What still waits for the user, the earliest slot first. */
  listPending(): MissedRun[] {
    return this.listAll().filter(({ status }) => status === 'pending');
  }

  listAll(): MissedRun[] {
    return this.#store.current.runs.toSorted((a, b) => a.dueAt - b.dueAt);
  }

  /** A slot that was run or dismissed does not come back. */
  async record(missed: readonly MissedRunInput[]): Promise<void> {
    await this.#change((runs) => {
      const known = new Map(runs.map((run) => [run.id, run]));
      for (const slot of missed) {
        // The id comes from thread and due time, so the same slot met again finds its earlier
        // entry.
        const id = missedRunId(slot.threadId, slot.dueAt);
        // A pending 'at-work' slot of 9:00 makes way when one of 10:00 is recorded for the same
        // thread; an 'app-closed' slot stays beside it, as do entries already run or dismissed.
        if (LATEST_COUNTS.includes(slot.reason))
          for (const { id: earlier, threadId, reason, status } of runs)
            if (threadId === slot.threadId && reason === slot.reason && status === 'pending') known.delete(earlier);
        // An unknown id counts as pending and is added, a pending one is replaced with a new
        // detectedAt, and a dismissed or run one is left alone.
        if ((known.get(id)?.status ?? 'pending') === 'pending')
          known.set(id, { ...slot, id, detectedAt: this.#now(), status: 'pending' });
      }
      return [...known.values()];
    });
  }

  async dismiss(ids: readonly string[]): Promise<void> {
    // A slot already run keeps that status; markRun, in contrast, also overrides a dismissal.
    await this.#change((runs) =>
      runs.map((run) => (ids.includes(run.id) && run.status === 'pending' ? { ...run, status: 'dismissed' } : run)),
    );
  }

  async markRun(id: string): Promise<void> {
    await this.#change((runs) => runs.map((run) => (run.id === id ? { ...run, status: 'run' } : run)));
  }

  /** Answers whether there was any. */
  remove(isGone: (run: MissedRun) => boolean): Promise<boolean> {
    return this.#change((runs) => runs.filter((run) => !isGone(run)));
  }

  flush(): Promise<void> {
    return this.#store.flush();
  }

  async #change(edit: (runs: MissedRun[]) => MissedRun[]): Promise<boolean> {
    let changed = false;
    await this.#store.update(({ runs }) => {
      const edited = edit(runs);
      // Compares by identity, so an edit must return the same object for a run it leaves alone and
      // a new one for a run it changes; altering a run in place would go unnoticed.
      changed = edited.length !== runs.length || edited.some((run, at) => run !== runs[at]);
      return changed ? { version: 1, runs: edited } : undefined;
    });
    return changed;
  }
}

/**
 * A missing or non-array runs gives an empty list, while a value that is no object throws.
 */
export function runsIn(value: unknown): unknown[] {
  if (!isRecord(value)) throw new TypeError('This is no list of runs');
  return Array.isArray(value['runs']) ? value['runs'] : [];
}

function isMissedRun(value: unknown): value is MissedRun {
  if (!isRecord(value)) return false;
  const { id, threadId, title, dueAt, detectedAt, reason, status } = value;
  return (
    [id, threadId, title].every((text) => typeof text === 'string') &&
    [dueAt, detectedAt].every((time) => typeof time === 'number') &&
    [undefined, 'app-closed', 'delayed', 'at-work', 'not-started'].some((known) => known === reason) &&
    ['pending', 'dismissed', 'run'].some((known) => known === status)
  );
}
