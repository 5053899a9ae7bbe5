import type { PageApi } from '../../lib/ipc/page-api.ts';
import { LISTED_TURNS, type TurnCheckpointSummary } from '../../lib/types/checkpoint.ts';
import type { Thread } from '../../lib/types/thread.ts';
import type { LeftFile, UndoPlan, UndoRequest } from '../../lib/types/turn-undo.ts';
import { isRemoteVantleId } from '../../lib/vantles/vantle.ts';
import { isEngineEvent } from '../state/cards.ts';
import { nameOf } from '../files/path-names.ts';
import { sentenceOf, type Notices } from '../state/notices.ts';
import { readRunningTurn } from './running-changes.ts';
import { Store } from '../state/store.ts';
import { isAtWork } from '../state/threads.ts';
import { count } from '../ui/count.ts';
import { partsOf, type TurnFileDiff, wholeDiff, wholeTurns } from './turn-parts.ts';

export interface ChosenChange {
  /** The newest turn while nothing else is chosen. */
  turnId: string | null;
  path: string | null;
}

/** A turn that somebody is about to undo, or to do again. */
export interface UndoQuestion extends UndoPlan {
  turn: TurnCheckpointSummary;
  /** `before` for an undo. */
  side: 'before' | 'after';
  /** Only this one of the turn. */
  file?: string | undefined;
}

/** Tools finish in quick succession; the running turn is looked at once for all of them. */
const RUNNING_MS = 600;
/** The notice of an undo or a redo that failed. */
const FAILED = 'changes-failed';

/** What the turns of one thread changed in its files. */
export class Changes {
  /** Newest first, as far back as somebody looked, without those that changed nothing; null while nobody knows. */
  readonly turns = new Store<readonly TurnCheckpointSummary[] | null>(null);
  /** Why nobody knows them. */
  readonly failure = new Store<string | null>(null);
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
  /** Whether there are turns before these; unknown until the first read. */
  #hasOlder: boolean | undefined;
  /** As far back as somebody looks. */
  #wantedFrom = Infinity;
  #readingBack: Promise<void> | undefined;
  /** Each time that the agent was at work, newest first. */
  #known: readonly TurnCheckpointSummary[] = [];
  /** Reads overtake each other: the running turn takes longest, and may be over when it is known. */
  #reads = 0;
  #shown = 0;
  #isMoving = false;

  constructor(api: PageApi, notices: Notices, thread: () => Thread | undefined) {
    this.#api = api;
    this.#notices = notices;
    this.#thread = thread;
  }

  /** Whether the thread has moved on to another machine, whose files no undo reaches. */
  get hasMoved(): boolean {
    return isRemoteVantleId(this.#thread()?.settings?.vantleId);
  }

  /** Follows the thread until the returned function is called. */
  open(): () => void {
    const stop = this.#api.on('agent:event', (event) => {
      const thread = this.#thread();
      if (!isEngineEvent(event) || !thread) return;
      // An undo of this window answers with the turns as they are then.
      if (event.type === 'checkpoint.updated' && event.threadId === thread.id && !this.#isMoving) {
        // Any of them may be another now, not only the newest.
        if (event.checkpointId === '') [this.#ended, this.#hasOlder] = [[], undefined];
        void this.read();
      }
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
    let failure: string | null = null;
    const turns = await this.#api
      .invoke('checkpoint:list', thread.projectId, thread.id)
      .catch((error: unknown) => void (failure = sentenceOf(error)));
    const running = isAtWork(thread) ? await readRunningTurn(this.#api, thread).catch(() => undefined) : undefined;
    if (read < this.#shown) return;
    this.#shown = read;
    // What is known stands until the next reading.
    this.failure.set(this.turns.get() ? null : failure);
    if (this.failure.get() !== null) return;
    if (turns) this.#hasOlder ??= turns.length >= LISTED_TURNS;
    this.#show(turns ? this.#withOlder(turns) : this.#ended, running);
    await this.readBackTo(this.#wantedFrom);
  }

  /** Reads on until the turns since that time are known, 0 for all of them. */
  readBackTo(time: number): Promise<void> {
    this.#wantedFrom = Math.min(this.#wantedFrom, time);
    return (this.#readingBack ??= this.#readBack().finally(() => (this.#readingBack = undefined)));
  }

  async #readBack(): Promise<void> {
    for (;;) {
      const [thread, oldest] = [this.#thread(), this.#ended.at(-1)?.createdAt];
      if (!thread || !this.#hasOlder || oldest === undefined || oldest < this.#wantedFrom) return;
      const turns = await this.#api
        .invoke('checkpoint:list', thread.projectId, thread.id, LISTED_TURNS, oldest)
        .catch(() => undefined);
      if (!turns) return;
      const known = new Set(this.#ended.map(({ id }) => id));
      const older = turns.filter(({ id }) => !known.has(id));
      this.#hasOlder = turns.length >= LISTED_TURNS && older.length > 0;
      this.#show(
        [...this.#ended, ...older],
        this.#known.find(({ status }) => status === 'active'),
      );
    }
  }

  /** Whoever chooses the newest turn, but no file of it, sees the next one when that comes. */
  choose(turnId: string | null, path: string | null = null): void {
    this.chosen.set({ turnId: path === null && turnId === this.turns.get()?.[0]?.id ? null : turnId, path });
    this.whole.set(false);
    this.undoing.set(null);
  }

  async diff(turn: TurnCheckpointSummary, path: string): Promise<TurnFileDiff> {
    const parts = this.#partsOf(turn).filter(({ changes }) => changes.some((change) => change.path === path));
    const [last = turn, first = last] = [parts[0], parts.at(-1)];
    // Only the answer knows whether a turn that ran a moment ago still runs.
    const diffs = [first, ...(first === last ? [] : [last])].map(({ id, projectId, threadId }) =>
      this.#api.invoke('checkpoint:diff', projectId, threadId, id, path),
    );
    return (await Promise.all(diffs)).reduce(wholeDiff);
  }

  /** Asks first where it would take more with it, or can't be done. */
  async undoFile(turn: TurnCheckpointSummary, path: string): Promise<void> {
    const question = await this.#questionOn(turn, 'before', path);
    if (!question) return;
    const { paths, left, shared, unnamed, committedTo, movedSubmodules } = question;
    const isElsewhere = committedTo.length > 1 || this.hasMoved;
    if (isElsewhere || [left, shared, unnamed, movedSubmodules, alongWith(question)].some(({ length }) => length > 0))
      this.undoing.set(question);
    else await this.undo(turn, paths);
  }

  /** The same for one that was undone. What has to stay is asked about once the rest is there. */
  async redoFile(turn: TurnCheckpointSummary, path: string): Promise<void> {
    const question = await this.#questionOn(turn, 'after', path);
    if (question && alongWith(question).length > 0) this.undoing.set(question);
    else if (question) await this.redo(turn, [path]);
  }

  /** Looks what can go back, and asks. */
  async askUndo(turn: TurnCheckpointSummary, file?: string, refused?: readonly LeftFile[]): Promise<void> {
    const question = await this.#questionOn(turn, 'before', file, refused);
    if (question) this.undoing.set(question);
  }

  /** What failed may be asked again, for the files may have changed since the question. */
  async undo(turn: TurnCheckpointSummary, paths: readonly string[], anyway = false): Promise<void> {
    const asked = this.undoing.get();
    const left = await this.#move('checkpoint:rollback', turn, { paths, anyway });
    // Only what had changed since has gone back yet.
    const isMore = anyway && asked?.turn.id === turn.id && asked.paths.length + asked.left.length > paths.length;
    const again = this.turns.get()?.find(({ id }) => id === turn.id);
    if (again && (left?.length || (asked && (!left || isMore))))
      await this.askUndo(again, asked ? asked.file : paths[0], left);
  }

  /** What somebody changed since the undo stays, unless they agree; the rest comes back. */
  async redo(turn: TurnCheckpointSummary, paths: readonly string[], anyway = false): Promise<void> {
    const left = await this.#move('checkpoint:redo', turn, { paths, anyway });
    if (left?.length === 0) return;
    const question = await this.#questionOn(turn, 'after', paths.length === 1 ? paths[0] : undefined, left);
    if (question) this.undoing.set(question);
  }

  /** What the last attempt refused is not offered again: only the attempt itself sees that the disk is full. */
  async #questionOn(
    turn: TurnCheckpointSummary,
    side: UndoQuestion['side'],
    file?: string,
    refused: readonly LeftFile[] = [],
  ): Promise<UndoQuestion | undefined> {
    const { projectId, threadId, id } = turn;
    const request = file === undefined ? undefined : { paths: [file] };
    this.busy.set(true);
    const plan = await this.#notices
      .attempt(() => this.#api.invoke('checkpoint:planUndo', projectId, threadId, id, side, request))
      .finally(() => this.busy.set(false));
    if (!plan) return undefined;
    const ready = new Set(plan.paths);
    const stuck = refused.filter(({ path }) => ready.delete(path));
    const isReady = (path: string) => ready.has(path);
    return {
      ...plan,
      paths: [...ready],
      sure: plan.sure.filter(isReady),
      left: [...plan.left, ...stuck],
      shared: plan.shared.filter(isReady),
      unnamed: plan.unnamed.filter(isReady),
      turn,
      side,
      file,
    };
  }

  /** Answers what it left as it was, or nothing if it failed. */
  async #move(
    channel: 'checkpoint:rollback' | 'checkpoint:redo',
    { projectId, threadId, id }: TurnCheckpointSummary,
    request: UndoRequest,
  ): Promise<LeftFile[] | undefined> {
    const missing = new Set(this.undoing.get()?.missing);
    this.undoing.set(null);
    this.busy.set(true);
    this.#isMoving = true;
    try {
      const turns = await this.#api.invoke(channel, projectId, threadId, id, request);
      this.#show(this.#withOlder(turns), undefined);
      this.#notices.dismiss(FAILED);
      const left = turns.flatMap((turn) => turn.left ?? []);
      // Others that belong to them may have stayed, too.
      const stayed = new Set([...missing, ...left.map(({ path }) => path)]);
      const [moved, ...others] = (request.paths ?? []).filter((path) => !stayed.has(path));
      const what = others.length ? count(others.length + 1, 'file') : moved && nameOf(moved);
      if (what) this.#notices.say(`${what} ${channel === 'checkpoint:redo' ? 'redone' : 'undone'}.`);
      return left;
    } catch (error) {
      this.#notices.add({ id: FAILED, kind: 'error', message: sentenceOf(error) });
      await this.read();
      return undefined;
    } finally {
      this.#isMoving = false;
      this.busy.set(false);
    }
  }

  #partsOf(turn: TurnCheckpointSummary): TurnCheckpointSummary[] {
    return partsOf(turn, this.#known);
  }

  /** The list of the newest turns says nothing of those before them. */
  #withOlder(listed: readonly TurnCheckpointSummary[]): readonly TurnCheckpointSummary[] {
    const last = listed[LISTED_TURNS - 1];
    if (!last) return listed;
    const ids = new Set(listed.map(({ id }) => id));
    const older = this.#ended.filter(({ id, createdAt }) => createdAt <= last.createdAt && !ids.has(id));
    return [...listed, ...older].toSorted((a, b) => b.createdAt - a.createdAt);
  }

  #show(turns: readonly TurnCheckpointSummary[], running: TurnCheckpointSummary | undefined): void {
    this.#ended = turns;
    this.hasUnattributed.set(turns.some((turn) => turn.unattributedChanges));
    this.prompts.set(new Set(turns.flatMap(({ sourceMessageId }) => sourceMessageId ?? [])));
    // An attempt that goes on with a stopped one has the changes of that before it makes its own.
    this.#known = running ? [running, ...turns.filter(({ status }) => status !== 'active')] : turns;
    this.turns.set(wholeTurns(this.#known));
  }
}

/**
 * Other files whose text goes back, or comes again, together with that of the one that was named. The places of a file that was
 * renamed, and a database and its journal, are one to people.
 */
export const alongWith = ({ turn, file, paths }: UndoQuestion): string[] =>
  turn.changes.flatMap(({ path, kind, binary }) =>
    file && path !== file && kind === 'modified' && !binary && paths.includes(path) ? path : [],
  );

export function totalOf(changes: TurnCheckpointSummary['changes']): { added: number; removed: number } {
  return {
    added: changes.reduce((sum, each) => sum + (each.additions ?? 0), 0),
    removed: changes.reduce((sum, each) => sum + (each.deletions ?? 0), 0),
  };
}
