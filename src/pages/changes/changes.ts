import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { CheckpointFileDiff, TurnCheckpointSummary } from '../../lib/types/checkpoint.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { isEngineEvent } from '../state/cards.ts';
import { keptInWords } from './change-names.ts';
import { changedSince } from './changed-since.ts';
import { placeOfThread } from '../state/file-place.ts';
import { sentenceOf, type Notices } from '../state/notices.ts';
import { readRunningTurn } from './running-changes.ts';
import { Store } from '../state/store.ts';
import { isAtWork } from '../state/threads.ts';
import { isUndone, partsOf, wholeDiff, wholeTurns } from './turn-parts.ts';

export interface ChosenChange {
  /** The newest turn while nothing else is chosen. */
  turnId: string | null;
  path: string | null;
}

/** A turn that somebody is about to undo. */
export interface UndoQuestion {
  turn: TurnCheckpointSummary;
  /** Only this one of the turn. */
  file?: string | undefined;
  paths: readonly string[];
  /** These changed after the turn and stay as they are. */
  kept: readonly string[];
  /** Of `paths`, those in which other threads were at work, too. */
  shared: readonly string[];
}

/** Tools finish in quick succession; the running turn is looked at once for all of them. */
const RUNNING_MS = 600;
/** The notice of an undo or a redo that failed. */
const FAILED = 'changes-failed';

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
  /** Each time that the agent was at work, newest first. */
  #known: readonly TurnCheckpointSummary[] = [];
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

  /** Whoever chooses the newest turn, but no file of it, sees the next one when that comes. */
  choose(turnId: string | null, path: string | null = null): void {
    this.chosen.set({ turnId: path === null && turnId === this.turns.get()?.[0]?.id ? null : turnId, path });
    this.whole.set(false);
    this.undoing.set(null);
  }

  async diff(turn: TurnCheckpointSummary, path: string): Promise<CheckpointFileDiff> {
    const parts = this.#partsOf(turn).filter(({ changes }) => changes.some((change) => change.path === path));
    const [last = turn, first = last] = [parts[0], parts.at(-1)];
    const diffs = [first, ...(first === last ? [] : [last])].map(({ id, projectId, threadId, status }) =>
      this.#api.invoke(status === 'active' ? 'checkpoint:liveDiff' : 'checkpoint:diff', projectId, threadId, id, path),
    );
    return (await Promise.all(diffs)).reduce(wholeDiff);
  }

  /** Asks first where the work of other threads would go with it. */
  undoFile(turn: TurnCheckpointSummary, path: string): Promise<void> {
    return turn.sharedPaths?.includes(path) ? this.askUndo(turn, path) : this.undo(turn, [path]);
  }

  /** Looks which files are still as the turn left them, and asks. */
  async askUndo(turn: TurnCheckpointSummary, file?: string): Promise<void> {
    const latest = new Map(
      this.#partsOf(turn)
        .toReversed()
        .flatMap((part) => part.changes.filter(({ path }) => !isUndone(part, path)))
        .map((change) => [change.path, change]),
    );
    const there = turn.changes
      .filter(({ path }) => file === undefined || path === file)
      .flatMap(({ path }) => latest.get(path) ?? []);
    const kept = await this.#touched(there);
    if (!kept) return;
    const paths = there.map(({ path }) => path).filter((path) => !kept.includes(path));
    const shared = paths.filter((path) => turn.sharedPaths?.includes(path));
    this.undoing.set({ turn, file, paths, kept, shared });
  }

  /** What failed may be asked again, for the files may have changed since the question. */
  async undo(turn: TurnCheckpointSummary, paths: readonly string[]): Promise<void> {
    const asked = this.undoing.get();
    this.undoing.set(null);
    const done = await this.#change(
      'checkpoint:rollbackPaths',
      this.#partsOf(turn),
      (part, path) => paths.includes(path) && !isUndone(part, path),
    );
    const again = this.turns.get()?.find(({ id }) => id === turn.id);
    if (!done && asked && again) await this.askUndo(again, asked.file);
  }

  /** What somebody changed since the undo stays, and the rest comes back. */
  async redo(turn: TurnCheckpointSummary, paths: readonly string[]): Promise<void> {
    const parts = this.#partsOf(turn);
    const isWanted = (part: TurnCheckpointSummary, path: string) => paths.includes(path) && isUndone(part, path);
    const earliest = new Map(
      parts.flatMap((part) => part.changes.filter(({ path }) => isWanted(part, path))).map((each) => [each.path, each]),
    );
    const kept = await this.#touched([...earliest.values()]);
    if (!kept) return;
    const isDone = await this.#change(
      'checkpoint:redoPaths',
      parts.toReversed(),
      (part, path) => isWanted(part, path) && !kept.includes(path),
    );
    if (isDone && kept.length > 0)
      this.#notices.add({ id: FAILED, kind: 'error', message: keptInWords(kept, 'this turn') });
  }

  /** Those that are as neither side of the turn left them; nothing when that cannot be told. */
  async #touched(changes: TurnCheckpointSummary['changes']): Promise<string[] | undefined> {
    const thread = this.#thread();
    if (!thread) return undefined;
    this.busy.set(true);
    return this.#notices
      .attempt(() => changedSince(this.#api, placeOfThread(thread), changes))
      .finally(() => this.busy.set(false));
  }

  /** Answers whether all of it was done. */
  async #change(
    channel: 'checkpoint:rollbackPaths' | 'checkpoint:redoPaths',
    parts: readonly TurnCheckpointSummary[],
    isWanted: (part: TurnCheckpointSummary, path: string) => boolean,
  ): Promise<boolean> {
    this.busy.set(true);
    try {
      for (const part of parts) {
        const paths = part.changes.map(({ path }) => path).filter((path) => isWanted(part, path));
        if (paths.length > 0)
          this.#show(await this.#api.invoke(channel, part.projectId, part.threadId, part.id, paths), undefined);
      }
      this.#notices.dismiss(FAILED);
      return true;
    } catch (error) {
      this.#notices.add({ id: FAILED, kind: 'error', message: refusalOf(error) });
      await this.read();
      return false;
    } finally {
      this.busy.set(false);
    }
  }

  #partsOf(turn: TurnCheckpointSummary): TurnCheckpointSummary[] {
    return partsOf(turn, this.#known);
  }

  #show(turns: readonly TurnCheckpointSummary[], running: TurnCheckpointSummary | undefined): void {
    this.#ended = turns;
    this.hasUnattributed.set(turns.some((turn) => turn.unattributedChanges));
    this.prompts.set(new Set(turns.flatMap(({ sourceMessageId }) => sourceMessageId ?? [])));
    this.#known = [...(running ? [running] : []), ...turns.filter(({ status }) => status !== 'active')];
    this.turns.set(wholeTurns(this.#known));
  }
}

/** A file that is as neither side of the turn left it is told as where an undo asks first. */
function refusalOf(error: unknown): string {
  const text = sentenceOf(error);
  const [, path] = /^Refusing to \w+ (.+): it changed after /.exec(text) ?? [];
  return path ? keptInWords([path], 'this turn') : text;
}

export function totalOf(changes: TurnCheckpointSummary['changes']): { added: number; removed: number } {
  return {
    added: changes.reduce((sum, each) => sum + (each.additions ?? 0), 0),
    removed: changes.reduce((sum, each) => sum + (each.deletions ?? 0), 0),
  };
}
