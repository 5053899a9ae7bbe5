/*
 * Gives pages the list of turns with their changes, the diffs, and ways to undo and redo. Each
 * channel first checks the unchecked values a page sends, through `threadIds`, `checkpointIds` and
 * `undoRequest`, and only then calls the history. All four channels that change files end in
 * `move`, which undoes or redoes the turn, announces it and answers with a freshly read list. Side
 * `before` means undo and side `after` means redo throughout.
 */
import type { CheckpointFileDiff, ListedTurns, TurnCheckpointSummary } from '../../lib/types/checkpoint.ts';
import type { UndoOutcome, UndoPlan, UndoRequest } from '../../lib/types/turn-undo.ts';
import {
  assertEnum,
  assertRecord,
  given,
  requireString,
  requireTimestamp,
  validateBoolean,
  validateEntityId,
  validateStringList,
} from '../../lib/validation.ts';
import type { Log } from '../base/logger.ts';
import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';
import { threadIds } from '../ipc/validation/fields.ts';

/** What pages see and undo of the changes of turns. */
interface CheckpointHistory {
  settleOrphanedThreadCheckpoints(projectId: string, threadId: string): Promise<unknown>;
  finishRestores(): Promise<void>;
  listSummaries(
    projectId: string,
    threadId: string,
    limit?: number,
    which?: ListedTurns,
  ): Promise<TurnCheckpointSummary[]>;
  latestSummary(projectId: string, threadId: string): Promise<TurnCheckpointSummary | null>;
  getFileDiff(projectId: string, threadId: string, checkpointId: string, path: string): Promise<CheckpointFileDiff>;
  getLiveFileDiff(projectId: string, threadId: string, checkpointId: string, path: string): Promise<CheckpointFileDiff>;
  planUndo(...turn: TurnToMove): Promise<UndoPlan>;
  undoTurn(...turn: TurnToMove): Promise<UndoOutcome>;
}

/**
 * A tuple, so that the checked IDs can be spread into `planUndo` and `undoTurn` with the side and
 * the request behind them.
 */
type TurnToMove = [
  projectId: string,
  threadId: string,
  checkpointId: string,
  side: 'before' | 'after',
  request?: UndoRequest,
];

export interface CheckpointHandlerContext {
  ipc: Pick<TrustedIpcMain, 'handle'>;
  log: Log;
  checkpointManager: CheckpointHistory;
  /** Knows what the running turn has changed so far. */
  activeTurns: {
    activeTurnChangeSummary(projectId: string, threadId: string): Promise<TurnCheckpointSummary | null | undefined>;
  };
  /** Every window shows what was undone, whoever did it. */
  announceCheckpoint(projectId: string, threadId: string, checkpointId: string): void;
}

export function registerCheckpointHandlers({
  ipc,
  log,
  checkpointManager,
  activeTurns,
  announceCheckpoint,
}: CheckpointHandlerContext): void {
  ipc.handle('checkpoint:list', async (_event, project, thread, limit, before) => {
    // Bad IDs reject here, before anything is settled or restored on their behalf.
    const ids = threadIds(project, thread);
    // A turn that nothing can end any more would stay hidden.
    await checkpointManager
      .settleOrphanedThreadCheckpoints(...ids)
      .catch((error: unknown) => log.error('Orphaned checkpoint settlement failed (non-fatal):', error));
    // Both repairs run before the list is read, so it shows their result. A failure of either is
    // only logged, and the page still gets its turns.
    await checkpointManager
      .finishRestores()
      .catch((error: unknown) => log.error('An undo that was cut short could not be finished:', error));
    // A limit that is not a number is ignored rather than refused, whereas a bad `before` goes
    // through `requireTimestamp`.
    return checkpointManager.listSummaries(...ids, typeof limit === 'number' ? limit : undefined, {
      before: given(before, (time) => requireTimestamp(time, 'Time')),
    });
  });
  // Pages get undefined for no turn, whether the source says null or undefined.
  ipc.handle(
    'checkpoint:activeSummary',
    async (_event, project, thread) =>
      (await activeTurns.activeTurnChangeSummary(...threadIds(project, thread))) ?? undefined,
  );
  ipc.handle(
    'checkpoint:latestSummary',
    async (_event, project, thread) =>
      (await checkpointManager.latestSummary(...threadIds(project, thread))) ?? undefined,
  );

  ipc.handle('checkpoint:liveDiff', (_event, project, thread, checkpoint, path) =>
    checkpointManager.getLiveFileDiff(
      ...checkpointIds(project, thread, checkpoint),
      requireString(path, 'Checkpoint path'),
    ),
  );
  ipc.handle('checkpoint:diff', (_event, project, thread, checkpoint, path) =>
    checkpointManager.getFileDiff(
      ...checkpointIds(project, thread, checkpoint),
      requireString(path, 'Checkpoint path'),
    ),
  );

  ipc.handle('checkpoint:planUndo', (_event, project, thread, checkpoint, side, request) =>
    checkpointManager.planUndo(
      ...checkpointIds(project, thread, checkpoint),
      assertEnum(side, ['before', 'after'], 'Side'),
      undoRequest(request),
    ),
  );
  // Passes the turn as `also`, because the callers below look for it in the list by its ID.
  const turnsWith = (projectId: string, threadId: string, checkpointId: string) =>
    checkpointManager.listSummaries(projectId, threadId, undefined, { also: checkpointId });
  // Returns the thread's turns as they stand after the move, not just the one that moved.
  const move = async (ids: ReturnType<typeof checkpointIds>, side: 'before' | 'after', request: UndoRequest) => {
    const { left } = await checkpointManager.undoTurn(...ids, side, request);
    // Comes after the undo has succeeded; if `undoTurn` throws, no window is told of a change. It
    // also goes out before the list is read, so a failing read can't hold it back.
    announceCheckpoint(...ids);
    const turns = await turnsWith(...ids);
    // What could not be moved is known only from this undo, so it is added to that one turn's
    // summary. With nothing left over, the list goes out as it was read.
    return turns.map((turn) => (turn.id === ids[2] && left.length > 0 ? { ...turn, left } : turn));
  };
  for (const [channel, side] of [
    ['checkpoint:rollback', 'before'],
    ['checkpoint:redo', 'after'],
  ] as const)
    ipc.handle(channel, (_event, project, thread, checkpoint, request) =>
      move(checkpointIds(project, thread, checkpoint), side, undoRequest(request)),
    );
  // The verb serves only the message for an empty selection.
  for (const [channel, side, verb] of [
    ['checkpoint:rollbackPaths', 'before', 'restore'],
    ['checkpoint:redoPaths', 'after', 'redo'],
  ] as const)
    ipc.handle(channel, async (_event, project, thread, checkpoint, list) => {
      const ids = checkpointIds(project, thread, checkpoint);
      const paths = validateStringList(list, 'Checkpoint paths', MAX_PATHS);
      if (paths.length === 0) throw new Error(`Select at least one checkpoint path to ${verb}`);
      // The paths are compared with the turn's own changes before anything moves, so one foreign
      // path refuses the whole request: with `a.txt` changed, asking for `a.txt` and `b.txt` fails
      // on `b.txt`.
      const turn = (await turnsWith(...ids)).find(({ id }) => id === ids[2]);
      // Without a turn this is an empty set, and `other` stays undefined. The request then goes on
      // to `undoTurn`, which has to deal with the unknown ID.
      const changed = new Set(turn?.changes.map(({ path }) => path));
      const other = turn && paths.find((path) => !changed.has(path));
      if (other !== undefined) throw new Error(`Path is not part of this checkpoint: ${other}`);
      return move(ids, side, { paths });
    });
}

/** As many files as a turn may change. */
const MAX_PATHS = 1_000_000;

/**
 * Shared by the plan, the undo and the redo of whole turns. The fallback to an empty record lets a
 * page leave the request out altogether.
 */
function undoRequest(value: unknown): UndoRequest {
  const { paths, anyway } = given(value, (request) => assertRecord(request, 'Undo request')) ?? {};
  return {
    paths: given(paths, (list) => validateStringList(list, 'Checkpoint paths', MAX_PATHS)),
    anyway: given(anyway, (flag) => validateBoolean(flag, 'Anyway')),
  };
}

/**
 * Returns the IDs in the order every history method takes them; `move` and the path channels rely
 * on the checkpoint ID being the third.
 */
function checkpointIds(
  project: unknown,
  thread: unknown,
  checkpoint: unknown,
): [projectId: string, threadId: string, checkpointId: string] {
  return [...threadIds(project, thread), validateEntityId(checkpoint, 'Checkpoint ID')];
}
