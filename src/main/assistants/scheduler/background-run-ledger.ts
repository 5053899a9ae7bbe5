/*
 * Keeps a capped list of scheduled and caught-up runs in a JSON store. recordStart appends an
 * entry, and settle, reopen, countAutoAnswer and acknowledge later rewrite entries found by
 * runThreadId. These changes pass through #change, which trims the list, hands it to the store and
 * calls onChange once the update is through. An edit that matches no entry makes no such call.
 */
import type { BackgroundRun } from '../../../lib/types/assistant.ts';
import { isRecord } from '../../../lib/validation.ts';
import { JsonStore, type JsonStoreStorage } from '../../storage/json-store.ts';
import { runsIn } from './missed-run-store.ts';

const MAX_ENTRIES = 200;

interface LedgerDocument {
  version: 1;
  runs: BackgroundRun[];
}

interface LedgerOptions {
  storage: JsonStoreStorage;
  /** After each change of this process. */
  onChange: () => void;
  now?: () => number;
}

/** The runs that nobody watched. What happened stays here, even when the run's thread is deleted. */
export class BackgroundRunLedger {
  readonly #store: JsonStore<LedgerDocument>;
  readonly #options: LedgerOptions;

  constructor(options: LedgerOptions) {
    this.#options = options;
    this.#store = new JsonStore(options.storage, {
      path: 'scheduler/background-runs.json',
      empty: () => ({ version: 1, runs: [] }),
      // Entries are checked one by one, so a malformed one is dropped without its neighbours; a
      // value that is no object makes runsIn throw instead.
      parse: (value) => ({ version: 1, runs: runsIn(value).filter(isBackgroundRun) }),
      damaged: 'aside',
    });
  }

  /** The latest first. */
  async list(): Promise<BackgroundRun[]> {
    return (await this.#store.read()).runs.toSorted((a, b) => b.startedAt - a.startedAt);
  }

  async recordStart(run: Pick<BackgroundRun, 'taskId' | 'assistantId' | 'runThreadId' | 'reason'>): Promise<void> {
    await this.#change((runs) => [...runs, { ...run, startedAt: this.#now(), autoAnswered: 0 }]);
  }

  /** Runs that the ledger does not hold were started by hand. */
  async settle(runThreadId: string, outcome: BackgroundRun['outcome'], errorSummary?: string): Promise<void> {
    // Absent arguments add no key, so an outcome or error text from an earlier settle stays. An
    // empty errorSummary is stored, as only undefined is left out.
    await this.#edit([runThreadId], (run) => ({
      ...run,
      settledAt: this.#now(),
      ...(outcome && { outcome }),
      ...(errorSummary !== undefined && { errorSummary }),
    }));
  }

  /** A run that had broken off goes on: its end is news again. */
  async reopen(runThreadId: string): Promise<void> {
    // The keys are present with undefined so that the spread overwrites the old values. Were
    // acknowledgedAt kept, acknowledge would hold on to the earlier time.
    const open = { settledAt: undefined, outcome: undefined, errorSummary: undefined, acknowledgedAt: undefined };
    await this.#edit([runThreadId], (run) => ({ ...run, ...open }));
  }

  /** The app answered a card of the run in the user's place. */
  async countAutoAnswer(runThreadId: string): Promise<void> {
    await this.#edit([runThreadId], (run) => ({ ...run, autoAnswered: run.autoAnswered + 1 }));
  }

  async acknowledge(runThreadIds: readonly string[]): Promise<void> {
    await this.#edit(runThreadIds, (run) => ({ ...run, acknowledgedAt: run.acknowledgedAt ?? this.#now() }));
  }

  flush(): Promise<void> {
    return this.#store.flush();
  }

  #now(): number {
    return (this.#options.now ?? Date.now)();
  }

  #edit(runThreadIds: readonly string[], edit: (run: BackgroundRun) => BackgroundRun): Promise<void> {
    // Without a match the answer is undefined and not an equal copy, which is how #change knows
    // that nothing happened.
    return this.#change((runs) =>
      runs.some((run) => runThreadIds.includes(run.runThreadId))
        ? runs.map((run) => (runThreadIds.includes(run.runThreadId) ? edit(run) : run))
        : undefined,
    );
  }

  async #change(edit: (runs: BackgroundRun[]) => BackgroundRun[] | undefined): Promise<void> {
    let changed = false;
    await this.#store.update(({ runs }) => {
      const edited = edit(runs);
      changed = edited !== undefined;
      return edited && { version: 1, runs: newest(edited) };
    });
    // Comes after the awaited update, so a failed update rejects without telling anybody.
    if (changed) this.#options.onChange();
  }
}

/** Runs that are over make room before runs that go on, and old ones before new ones. */
function newest(runs: BackgroundRun[]): BackgroundRun[] {
  // Number turns open runs into 1, so settled ones sort to the front, each group by startedAt.
  // With 202 runs of which one is settled, slice(0, 2) takes that one, however new, and then the
  // oldest open run.
  const evicted = runs
    .toSorted(
      (a, b) => Number(a.settledAt === undefined) - Number(b.settledAt === undefined) || a.startedAt - b.startedAt,
    )
    .slice(0, Math.max(0, runs.length - MAX_ENTRIES));
  // Compared by identity, as toSorted copies only references; the kept runs stay in stored order.
  return evicted.length === 0 ? runs : runs.filter((run) => !evicted.includes(run));
}

function isBackgroundRun(value: unknown): value is BackgroundRun {
  if (!isRecord(value)) return false;
  const { taskId, assistantId, runThreadId, reason, startedAt, settledAt, outcome, errorSummary } = value;
  const { acknowledgedAt, autoAnswered } = value;
  return (
    [taskId, runThreadId].every((text) => typeof text === 'string') &&
    [assistantId, errorSummary].every((text) => text === undefined || typeof text === 'string') &&
    [startedAt, autoAnswered].every((number) => typeof number === 'number') &&
    [settledAt, acknowledgedAt].every((time) => time === undefined || typeof time === 'number') &&
    ['scheduled', 'caught-up'].some((known) => known === reason) &&
    [undefined, 'completed', 'failed', 'parked'].some((known) => known === outcome)
  );
}
