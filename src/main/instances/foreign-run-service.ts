import type { Thread } from '../../lib/types/thread.ts';
import type { ForeignRun } from '../../lib/types/thread-transfer.ts';
import type { Database } from '../database/database.ts';
import { type EventTarget, sendToRenderer } from '../ipc/renderer-delivery.ts';
import { type Log, Logger } from '../base/logger.ts';
import type { ThreadBroadcast } from '../system/thread-broadcast.ts';

/** The start or the end of one turn makes its instance write several times. */
const REFRESH_DEBOUNCE_MS = 200;
const MAX_ACTIVE_TURN_ROWS = 10_000;

const RUNS_ELSEWHERE = `SELECT active_turns.project_id AS projectId, active_turns.thread_id AS threadId, active_turns.owner_pid AS ownerPid,
    (coalesce(threads.assignment_role, '') = 'coordinator' OR coalesce(threads.achievement_role, '') = 'coordinator'
      OR threads.coordinator_thread_id IS NOT NULL) AS workflow
  FROM active_turns JOIN threads ON threads.id = active_turns.thread_id AND threads.project_id = active_turns.project_id
  WHERE active_turns.owner_pid <> ? ORDER BY active_turns.project_id, active_turns.thread_id`;

interface ForeignRunOptions {
  database: Pick<Database, 'queryViaWorker'>;
  instances: {
    isRunOwnerAlive(pid: number): boolean;
    onLiveInstanceActivity(listener: () => void): () => void;
    onLiveInstanceSetChanged(listener: () => void): () => void;
  };
  windows: { all(): readonly { contents: EventTarget }[] };
  readThreads(ids: readonly string[]): Promise<Thread[]>;
  broadcast: Pick<ThreadBroadcast, 'broadcastCrossInstanceThreadUpdate'>;
  log?: Log;
}

/** Which threads another live instance runs right now, as the shared ledger of running turns has it. */
export class ForeignRunService {
  readonly #with: ForeignRunOptions;
  #runs: ForeignRun[] = [];
  #timer: ReturnType<typeof setTimeout> | undefined;
  #refreshing: Promise<void> | undefined;
  #stops: (() => void)[] = [];

  constructor(options: ForeignRunOptions) {
    this.#with = options;
  }

  start(): void {
    const { instances } = this.#with;
    if (this.#stops.length > 0) return;
    const refreshSoon = (): void => {
      this.#timer ??= setTimeout(() => {
        this.#timer = undefined;
        void this.refresh();
      }, REFRESH_DEBOUNCE_MS).unref();
    };
    this.#stops = [instances.onLiveInstanceActivity(refreshSoon), instances.onLiveInstanceSetChanged(refreshSoon)];
    refreshSoon();
  }

  dispose(): void {
    clearTimeout(this.#timer);
    for (const stop of this.#stops.splice(0)) stop();
  }

  /** For a window that has just opened. */
  async list(): Promise<ForeignRun[]> {
    await this.refresh();
    return this.#runs;
  }

  /** Never rejects. One after the other, so that an older reading never takes the place of a newer one. */
  refresh(): Promise<void> {
    const { log = Logger } = this.#with;
    const next = (this.#refreshing ?? Promise.resolve())
      .then(() => this.#refresh())
      .catch((error: unknown) => log.error('Threads of other instances could not be read:', error));
    this.#refreshing = next;
    return next;
  }

  async #refresh(): Promise<void> {
    const { database, instances, windows, readThreads, broadcast } = this.#with;
    const { ok, rows } = await database.queryViaWorker<{
      projectId: string;
      threadId: string;
      ownerPid: number;
      workflow: number;
    }>(RUNS_ELSEWHERE, [process.pid], MAX_ACTIVE_TURN_ROWS);
    if (!ok) return;
    const runs = rows
      .filter(({ ownerPid }) => instances.isRunOwnerAlive(ownerPid))
      .map((row) => ({ ...row, workflow: row.workflow === 1 }));
    const earlier = this.#runs;
    if (JSON.stringify(runs) === JSON.stringify(earlier)) return;
    this.#runs = runs;
    for (const { contents } of windows.all()) sendToRenderer(contents, 'thread:foreignRunsChanged', runs);
    const ended = earlier.filter(({ threadId }) => !runs.some((run) => run.threadId === threadId));
    // The windows still hold the row of a thread at work, and nobody else tells them how it ended.
    for (const thread of await readThreads(ended.map(({ threadId }) => threadId)))
      broadcast.broadcastCrossInstanceThreadUpdate(thread);
  }
}
