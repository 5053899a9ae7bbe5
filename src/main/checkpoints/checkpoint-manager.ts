import { SingleFlight } from '../../lib/async/single-flight.ts';
import { generateId } from '../../lib/ids.ts';
import type {
  CheckpointFileDiff,
  CheckpointGitState,
  CheckpointSnapshot,
  ListedTurns,
  ToolSource,
  TurnCheckpoint,
  TurnCheckpointSummary,
} from '../../lib/types/checkpoint.ts';
import type { StatementExecutor } from '../../lib/types/database.ts';
import type { ProjectFingerprint } from '../../lib/types/session.ts';
import type { UndoOutcome, UndoPlan, UndoRequest } from '../../lib/types/turn-undo.ts';
import type {
  CompleteTurnOptions,
  LiveForeignClaims,
  TurnCheckpoints,
  TurnEnd,
  TurnPlace,
  TurnStart,
  ThreadCopy,
  UndoNews,
} from './turn-checkpoints.ts';
import type { ProjectStock } from '../git/change-tracking-service.ts';
import { canonicalPath } from '../base/contained-path.ts';
import { Logger } from '../base/logger.ts';
import type { Log } from '../base/logger.ts';
import { CheckpointConnection } from './checkpoint-connection.ts';
import { performOperation } from './checkpoint-operations.ts';
import type { AnswerOf, ArgumentsOf, CheckpointOperation } from './checkpoint-operations.ts';
import { CheckpointStore } from './checkpoint-store.ts';
import type { CheckpointDatabase } from './checkpoint-store.ts';
import { CheckpointThread } from './checkpoint-thread.ts';
import { ScanHistory } from './scan-history.ts';
import { latestSummary, listSummaries } from './summary-reads.ts';
import { foreignClaimedPathsForLive } from './turn-completion.ts';
import type { ForeignClaims } from './turn-completion.ts';
import { readMoves } from './undo-news.ts';
import { settleAbandonedActiveCheckpoints } from './turn-lifecycle.ts';
import type { SettleOptions } from './turn-lifecycle.ts';

const BLOB_PRUNE_COALESCE_MS = 60_000;

/**
 * The file state around every turn of every project. What grows with a project happens on a thread of its own; only with a
 * database in memory, which has no other connection, everything happens here.
 */
export class CheckpointManager implements TurnCheckpoints {
  readonly #store: CheckpointStore;
  readonly #thread: CheckpointThread | undefined;
  readonly #prunes = new SingleFlight<number>();
  readonly #prunedAt = new Map<string, number>();
  readonly #scans = new ScanHistory();

  constructor(
    database: CheckpointDatabase & StatementExecutor & { filePath(): string | undefined },
    log: Log = Logger,
  ) {
    const path = database.filePath();
    this.#store = new CheckpointStore(path === undefined ? new CheckpointConnection(database) : database, log);
    this.#thread = path === undefined ? undefined : new CheckpointThread(path, log);
  }

  /** Once no turn begins any more. */
  async dispose(): Promise<void> {
    await this.#thread?.dispose();
  }

  async #run<K extends CheckpointOperation>(operation: K, ...args: ArgumentsOf<K>): Promise<AnswerOf<K>> {
    // The other end answers what the operation does.
    return (await (this.#thread?.run({ operation, args }) ??
      performOperation(this.#store, { operation, args }))) as AnswerOf<K>;
  }

  // The life of a turn. The records hold the files of their changes, not of the whole project.

  prepareTurn(place: TurnPlace): Promise<void> {
    return this.#run('prepareTurn', place);
  }

  repositoryState(projectId: string, projectPath: string): Promise<CheckpointGitState | undefined> {
    return this.#run('repositoryState', projectId, projectPath);
  }

  takingStock(projectId: string): Promise<ProjectStock> {
    return this.#run('takingStock', projectId);
  }

  stopBeginning(threadId: string): Promise<void> {
    return this.#run('stopBeginning', threadId);
  }

  beginTurn(turn: TurnStart): Promise<TurnCheckpoint> {
    return this.#run('beginTurn', turn);
  }

  async holdTurn(projectId: string, threadId: string): Promise<string> {
    const id = generateId();
    await this.#store.holdTurn({ projectId, threadId, id });
    return id;
  }

  async claimTurn(projectId: string, threadId: string): Promise<string | undefined> {
    const id = generateId();
    return (await this.#store.claimTurn({ projectId, threadId, id })) ? id : undefined;
  }

  releaseTurn(projectId: string, threadId: string, turnId: string): Promise<void> {
    return this.#store.releaseTurn({ projectId, threadId, id: turnId });
  }

  completeTurn(turn: TurnEnd): Promise<TurnCheckpoint> {
    return this.#run('completeTurn', turn);
  }

  markFailed(projectId: string, threadId: string, turnId: string, failure: string): Promise<TurnCheckpoint> {
    return this.#run('markFailed', projectId, threadId, turnId, failure);
  }

  markActiveInterrupted(projectId: string, threadId: string): Promise<TurnCheckpoint | null> {
    return this.#run('markActive', projectId, threadId, 'crash');
  }

  /** With what tells the turn's changes from others, when the caller knows it. */
  markActiveUserStopped(
    projectId: string,
    threadId: string,
    options?: CompleteTurnOptions,
  ): Promise<TurnCheckpoint | null> {
    return this.#run('markActive', projectId, threadId, 'user-stop', options);
  }

  markActiveStopped(projectId: string, threadId: string): Promise<TurnCheckpoint | null> {
    return this.#run('markActive', projectId, threadId, 'app-closed');
  }

  markActiveCompleted(projectId: string, threadId: string): Promise<TurnCheckpoint | null> {
    return this.#run('markActive', projectId, threadId, 'completed');
  }

  reopenTurn(
    projectId: string,
    threadId: string,
    maxAgeMs: number,
    told?: readonly string[],
    followedTurnId?: string,
  ): Promise<TurnCheckpoint | null> {
    return this.#run('reopenTurn', projectId, threadId, maxAgeMs, told, followedTurnId);
  }

  rebindActiveSource(projectId: string, threadId: string, sourceMessageId: string): Promise<void> {
    return this.#run('rebindActiveSource', projectId, threadId, sourceMessageId);
  }

  /** Closes old turns whose process is gone; every other process counts as gone unless it is named alive. */
  settleAbandonedActiveCheckpoints(options?: SettleOptions): Promise<number> {
    return settleAbandonedActiveCheckpoints(this.#store, options);
  }

  settleOrphanedThreadCheckpoints(projectId: string, threadId: string): Promise<number> {
    return this.#run('settleOrphanedThreadCheckpoints', projectId, threadId);
  }

  // Undo, redo and what pages show

  /** What an undo (`before`) or a redo (`after`) of all that a message led to would do now. */
  planUndo(
    projectId: string,
    threadId: string,
    turnId: string,
    side: 'before' | 'after',
    request?: UndoRequest,
  ): Promise<UndoPlan> {
    return this.#run('planUndo', projectId, threadId, turnId, side, request);
  }

  /** Leaves alone what can't go back or come again, and answers what that is. */
  undoTurn(
    projectId: string,
    threadId: string,
    turnId: string,
    side: 'before' | 'after',
    request?: UndoRequest,
  ): Promise<UndoOutcome> {
    return this.#run('undoTurn', projectId, threadId, turnId, side, request);
  }

  /** What the end of an app, or a full disk, cut short. */
  finishRestores(): Promise<void> {
    return this.#run('finishRestores');
  }

  getFileDiff(projectId: string, threadId: string, turnId: string, path: string): Promise<CheckpointFileDiff> {
    return this.#run('getFileDiff', projectId, threadId, turnId, path);
  }

  getLiveFileDiff(projectId: string, threadId: string, turnId: string, path: string): Promise<CheckpointFileDiff> {
    return this.#run('getLiveFileDiff', projectId, threadId, turnId, path);
  }

  contentAt(projectId: string, root: string, path: string, time: number): Promise<Uint8Array | undefined> {
    return this.#run('contentAt', projectId, root, path, time);
  }

  async listSummaries(
    projectId: string,
    threadId: string,
    limit?: number,
    which?: ListedTurns,
  ): Promise<TurnCheckpointSummary[]> {
    const read = () => listSummaries(this.#store, projectId, threadId, limit, which);
    const turns = await read();
    const unseen = turns.filter(({ notKept }) => notKept?.some(({ reason }) => reason === 'gone')).map(({ id }) => id);
    return unseen.length > 0 && (await this.#run('findUnseen', projectId, unseen)) ? read() : turns;
  }

  latestSummary(projectId: string, threadId: string): Promise<TurnCheckpointSummary | null> {
    return latestSummary(this.#store, projectId, threadId);
  }

  async undoNews(threadId: string): Promise<UndoNews | undefined> {
    const stored = await this.#store.undoneFiles(threadId);
    return stored ? { ...readMoves(stored), heard: () => this.#store.forgetUndoneFiles(threadId, stored) } : undefined;
  }

  async tellUndoneAgain(projectId: string, threadId: string, copy?: ThreadCopy): Promise<void> {
    const turns = await this.list(projectId, threadId);
    const messages = copy?.messages ?? (await this.#store.messagesOf(threadId));
    const isKnown = ({ sourceMessageId }: TurnCheckpoint) =>
      sourceMessageId === undefined ? !copy : messages.has(sourceMessageId);
    await this.#store.noteUndoneFiles(
      copy?.threadId ?? threadId,
      turns.flatMap((turn) => {
        const { id, createdAt, changes, rolledBackPaths = [], rolledBackAt } = turn;
        const changed = changes.map(({ path }) => path);
        const writtenSince = (time: number, by: readonly TurnCheckpoint[]) => {
          const later = by.filter((each) => each !== turn && each.createdAt >= time);
          return (path: string) =>
            later.some(
              (each) => !each.rolledBackPaths?.includes(path) && each.changes.some((one) => one.path === path),
            );
        };
        if (!isKnown(turn)) {
          const isKnownAnew = writtenSince(createdAt, turns.filter(isKnown));
          const kept = changed.filter((path) => !rolledBackPaths.includes(path) && !isKnownAnew(path));
          return { id, paths: kept, where: 'kept' as const };
        }
        if (rolledBackAt === undefined) return [];
        const isRedone = rolledBackPaths.length === 0;
        const isWrittenAgain = writtenSince(rolledBackAt, turns);
        const paths = (isRedone ? changed : rolledBackPaths).filter((path) => !isWrittenAgain(path));
        return { id, paths, where: isRedone ? ('after' as const) : ('before' as const) };
      }),
    );
  }

  forgetNames(threadId: string, names: readonly string[]): Promise<void> {
    return this.#store.writeRow(
      `UPDATE turn_checkpoints SET data = json_set(data, '$.label', '')
       WHERE thread_id = ? AND data ->> 'label' IN (SELECT value FROM json_each(?))`,
      [threadId, JSON.stringify(names)],
    );
  }

  passChanges(threadId: string, messageId: string, gone: readonly string[], since: number): Promise<void> {
    return this.#store.writeRow(
      `UPDATE turn_checkpoints SET data = json_set(data, '$.sourceMessageId', ?)
       WHERE thread_id = ? AND data ->> 'sourceMessageId' IN (
         SELECT data ->> 'sourceMessageId' FROM turn_checkpoints
         WHERE thread_id = ? AND created_at < ? AND data ->> 'sourceMessageId' IN (SELECT value FROM json_each(?)))`,
      [messageId, threadId, threadId, since, JSON.stringify(gone)],
    );
  }

  // Reads of the chat engine

  /** With the files of the given paths as the turn found them, or with every file of the project. */
  getActive(projectId: string, threadId: string, paths?: readonly string[]): Promise<TurnCheckpoint | null> {
    return this.#run('getActive', projectId, threadId, paths);
  }

  getLatestCompleted(projectId: string, threadId: string): Promise<TurnCheckpoint | null> {
    return this.#run('getLatestCompleted', projectId, threadId);
  }

  list(projectId: string, threadId: string): Promise<TurnCheckpoint[]> {
    return this.#run('list', projectId, threadId);
  }

  activeTurnOwnerPid(projectId: string, threadId: string): Promise<number | null> {
    return this.#store.activeTurnOwnerPid(projectId, threadId);
  }

  activeTurnThreadIds(projectId: string, folder?: string): Promise<ReadonlySet<string>> {
    return this.#store.activeTurnThreadIds(projectId, folder);
  }

  /** Whether a turn runs that follows files of the folder, be it there, in a part of it or around it. */
  async isWorkedIn(folder: string): Promise<boolean> {
    return (await this.#store.turnsAround(await canonicalPath(folder))).length > 0;
  }

  /** Which paths others hold while a turn runs. */
  foreignClaimedPathsForLive(
    record: TurnCheckpoint,
    live: LiveForeignClaims,
    ownThreadIds?: ReadonlySet<string>,
  ): Promise<ForeignClaims> {
    return foreignClaimedPathsForLive(this.#store, record, live, ownThreadIds);
  }

  keepForeignClaims(turnId: string, claimed: ReadonlyMap<string, number>): Promise<void> {
    return this.#store.keepForeignClaims(turnId, claimed);
  }

  transcriptWriteEvidence(
    projectId: string,
    threadId: string,
    projectPath: string,
  ): Promise<ReadonlyMap<string, readonly ToolSource[]>> {
    return this.#run('runningTurnEvidence', projectId, threadId, projectPath);
  }

  changedPathsSince(projectId: string, projectPath: string, before: CheckpointSnapshot): Promise<string[]> {
    return this.#run('changedPathsSince', projectId, projectPath, before);
  }

  /** Files that the user changed in a folder where turns run, so that no turn is credited with them. */
  noteUserChanges(projectId: string, projectPath: string, paths: readonly string[]): Promise<void> {
    return this.#run('noteUserChanges', projectId, projectPath, paths);
  }

  /** The same of a file or folder that the user moved within the folder. */
  noteUserMove(projectId: string, projectPath: string, from: string, to: string): Promise<void> {
    return this.#run('noteUserMove', projectId, projectPath, from, to);
  }

  /** What others moved beside a running turn, by the new places: what it then changes there goes back to what was moved. */
  noteMoves(
    projectId: string,
    projectPath: string,
    threadId: string,
    moves: ReadonlyMap<string, string>,
    since: number,
  ): Promise<string[]> {
    return this.#run('noteMoves', projectId, projectPath, threadId, moves, since);
  }

  async fingerprint(
    projectId: string,
    projectPath: string,
    options?: { reuseRecent?: boolean },
  ): Promise<ProjectFingerprint> {
    return this.#scans.add(await this.#run('scanProject', projectId, projectPath, options));
  }

  diffFingerprints(_projectId: string, before: ProjectFingerprint, after: ProjectFingerprint): string[] {
    return this.#scans.diff(before, after);
  }

  movesBetween(before: ProjectFingerprint, after: ProjectFingerprint): Map<string, string> {
    return this.#scans.moves(before, after);
  }

  // Upkeep

  /** Settles when nothing more is written into the folder of a deleted project. */
  forgetProject(projectId: string): Promise<void> {
    return this.#run('forgetProject', projectId);
  }

  /** Asked for whenever checkpoints go; a project is looked through once a minute at most. */
  pruneUnusedBlobs(projectId: string): Promise<number> {
    if (Date.now() - (this.#prunedAt.get(projectId) ?? -Infinity) < BLOB_PRUNE_COALESCE_MS) return Promise.resolve(0);
    return this.#prunes.run(projectId, async () => {
      const deleted = await this.#run('pruneUnusedBlobs', projectId);
      this.#prunedAt.set(projectId, Date.now());
      return deleted;
    });
  }

  /** Once per start, behind the first window. Answers how many records shrank, which leaves free pages in the database. */
  maintainOnLaunch(): Promise<number> {
    return this.#run('maintainOnLaunch');
  }
}
