import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { CheckpointFileDiff, TurnCheckpointSummary } from '../../lib/types/checkpoint.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { isEngineEvent } from '../state/cards.ts';
import { changedSince } from './changed-since.ts';
import { placeOfThread } from '../state/file-place.ts';
import type { Notices } from '../state/notices.ts';
import { readRunningTurn } from './running-changes.ts';
import { Store } from '../state/store.ts';
import { isAtWork } from '../state/threads.ts';

export interface ChosenChange {
  /** The newest turn while nothing else is chosen. */
  turnId: string | null;
  path: string | null;
}

/** A turn that somebody is about to undo. */
export interface UndoQuestion {
  turn: TurnCheckpointSummary;
  paths: readonly string[];
  /** These changed after the turn and stay as they are. */
  kept: readonly string[];
}

/** Tools finish in quick succession; the running turn is looked at once for all of them. */
const RUNNING_MS = 600;

/** What the turns of one thread changed in its files. */
export class Changes {
  /** Newest first, without those that changed nothing; null while nobody knows. */
  readonly turns = new Store<readonly TurnCheckpointSummary[] | null>(null);
  /** The messages that began a turn, whether it changed anything or not. */
  readonly prompts = new Store<ReadonlySet<string>>(new Set());
  /** Files changed during a turn that it is not credited with. */
  readonly hasUnattributed = new Store(false);
  readonly chosen = new Store<ChosenChange>({ turnId: null, path: null });
  /** All that the thread has done stands in the place of one turn. */
  readonly whole = new Store(false);
  readonly undoing = new Store<UndoQuestion | null>(null);
  readonly busy = new Store(false);
  readonly #api: PageApi;
  readonly #notices: Notices;
  readonly #thread: () => Thread | undefined;
  #timer: ReturnType<typeof setTimeout> | undefined;
  #ended: readonly TurnCheckpointSummary[] = [];
  /** Reads overtake each other: the running turn takes longest, and may be over when it is known. */
  #reads = 0;
  #shown = 0;

  constructor(api: PageApi, notices: Notices, thread: () => Thread | undefined) {
    this.#api = api;
    this.#notices = notices;
    this.#thread = thread;
  }

  /** Follows the thread until the returned function is called. */
  open(): () => void {
    const stop = this.#api.on('agent:event', (event) => {
      const thread = this.#thread();
      if (!isEngineEvent(event) || !thread) return;
      if (event.type === 'checkpoint.updated' && event.threadId === thread.id) void this.read();
      const isDone =
        event.type === 'message.part.updated' &&
        event.sessionId === thread.sessionId &&
        event.part.type === 'tool' &&
        event.part.state.status !== 'running';
      if (isDone || (event.type === 'checkpoint.liveUpdated' && event.threadId === thread.id))
        this.#timer ??= setTimeout(() => void this.read(), RUNNING_MS);
    });
    void this.read();
    return () => {
      stop();
      clearTimeout(this.#timer);
    };
  }

  async read(): Promise<void> {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    const thread = this.#thread();
    if (!thread) return;
    const read = (this.#reads += 1);
    const turns = await this.#api.invoke('checkpoint:list', thread.projectId, thread.id).catch(() => this.#ended);
    const running = isAtWork(thread) ? await readRunningTurn(this.#api, thread).catch(() => undefined) : undefined;
    if (read < this.#shown) return;
    this.#shown = read;
    this.#show(turns, running);
  }

  choose(turnId: string | null, path: string | null = null): void {
    this.chosen.set({ turnId, path });
    this.whole.set(false);
    this.undoing.set(null);
  }

  diff(turn: TurnCheckpointSummary, path: string): Promise<CheckpointFileDiff> {
    return this.#api.invoke(
      turn.status === 'active' ? 'checkpoint:liveDiff' : 'checkpoint:diff',
      turn.projectId,
      turn.threadId,
      turn.id,
      path,
    );
  }

  /** Looks which files are still as the turn left them, and asks. */
  async askUndo(turn: TurnCheckpointSummary): Promise<void> {
    const thread = this.#thread();
    if (!thread) return;
    const there = turn.changes.filter(({ path }) => !isUndone(turn, path));
    const kept = await this.#work(() => changedSince(this.#api, placeOfThread(thread), there));
    if (kept)
      this.undoing.set({ turn, paths: there.map(({ path }) => path).filter((path) => !kept.includes(path)), kept });
  }

  async undo(turn: TurnCheckpointSummary, paths: readonly string[]): Promise<void> {
    this.undoing.set(null);
    await this.#change(() =>
      this.#api.invoke('checkpoint:rollbackPaths', turn.projectId, turn.threadId, turn.id, [...paths]),
    );
  }

  async redo(turn: TurnCheckpointSummary, paths: readonly string[]): Promise<void> {
    await this.#change(() =>
      this.#api.invoke('checkpoint:redoPaths', turn.projectId, turn.threadId, turn.id, [...paths]),
    );
  }

  async #change(work: () => Promise<TurnCheckpointSummary[]>): Promise<void> {
    const turns = await this.#work(work);
    if (turns) this.#show(turns, undefined);
    else await this.read();
  }

  async #work<T>(work: () => Promise<T>): Promise<T | undefined> {
    this.busy.set(true);
    return this.#notices.attempt(work).finally(() => this.busy.set(false));
  }

  #show(turns: readonly TurnCheckpointSummary[], running: TurnCheckpointSummary | undefined): void {
    this.#ended = turns;
    this.hasUnattributed.set(turns.some((turn) => turn.unattributedChanges));
    this.prompts.set(new Set(turns.flatMap(({ sourceMessageId }) => sourceMessageId ?? [])));
    this.turns.set([
      ...(running?.changes.length ? [running] : []),
      ...turns.filter((turn) => turn.status !== 'active' && turn.changes.length),
    ]);
  }
}

export function isUndone(turn: TurnCheckpointSummary, path: string): boolean {
  return turn.rolledBackPaths?.includes(path) ?? false;
}

export function totalOf(changes: TurnCheckpointSummary['changes']): { added: number; removed: number } {
  return {
    added: changes.reduce((sum, each) => sum + (each.additions ?? 0), 0),
    removed: changes.reduce((sum, each) => sum + (each.deletions ?? 0), 0),
  };
}
