import { existsSync } from 'node:fs';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { untilAborted } from '../../lib/async/timing.ts';
import { errorText } from '../../lib/error-text.ts';
import { generateId } from '../../lib/ids.ts';
import {
  APP_CLOSED_TURN_MESSAGE,
  type CheckpointChange,
  type CheckpointSnapshot,
  type CheckpointStatus,
  type CheckpointStopReason,
  CRASHED_TURN_MESSAGE,
  type TurnCheckpoint,
} from '../../lib/types/checkpoint.ts';
import type { Row } from '../../lib/types/database.ts';
import { mayPass } from '../database/sqlite-errors.ts';
import type { CheckpointStore } from './checkpoint-store.ts';
import type { CompleteTurnOptions, TurnPlace, TurnStart } from './turn-checkpoints.ts';
import { ABANDONED_CHECKPOINT_SCAN_LIMIT, usablePid } from './checkpoint-store.ts';
import { baselineOf, cutToChanges } from './checkpoint-record.ts';
import {
  assertId,
  boundCheckpointFailure,
  diffCheckpointFiles,
  fileAt,
  parseCheckpoint,
} from '../database/checkpoint-summary.ts';
import { isWorkTree } from './checkpoint-rollback.ts';
import { followClock, measureClock } from './disk-clock.ts';
import { holdLargeFiles } from './held-files.ts';
import { completeTurn, FAMILY, finish, LONGEST_TURN_MS, SINCE_IN_FOLDER } from './turn-completion.ts';

/** How long a stopped attempt can still be continued by sending its prompt again. */
export const RETRY_CONTINUATION_WINDOW_MS = 86_400_000;
/** One that began earlier would not be found by those that work beside it until its end. */
const OLDEST_CONTINUED_MS = LONGEST_TURN_MS - 86_400_000;
/** Longer than a turn takes to start. */
const ABANDONED_CHECKPOINT_MIN_AGE_MS = 3_600_000;
const ABANDONED_CHECKPOINT_SETTLE_LIMIT = 200;
const ORPHANED_CHECKPOINT_MIN_AGE_MS = 600_000;
const ORPHANED_CHECKPOINT_SETTLE_LIMIT = 50;

const USER_STOPPED_TURN_MESSAGE = 'You stopped this turn.';
const ABANDONED_CHECKPOINT_MESSAGE = 'This turn never finished, because the Reroruv that ran it is gone.';
const ORPHANED_CHECKPOINT_MESSAGE = 'Reroruv stopped following this turn before it finished.';

export function prepareTurn(
  store: CheckpointStore,
  { projectId, projectPath, includeGitMetadata }: TurnPlace,
): Promise<void> {
  assertId(projectId);
  return store.withBlobLock(projectId, async () => {
    const files = await store.tracker(projectId).prepare(projectPath, { includeGitMetadata });
    if (files) store.openings.prepare(projectId, files);
  });
}

/** A prompt that is sent again goes on with the record of its stopped attempt. */
export async function beginTurn(store: CheckpointStore, request: TurnStart): Promise<TurnCheckpoint> {
  const { projectId, threadId, projectPath, label, includeGitMetadata, sourceMessageId } = request;
  assertId(projectId);
  assertId(threadId);
  const beginning = new AbortController();
  const { signal } = beginning;
  store.beginnings.set(threadId, beginning);
  const free = Promise.withResolvers<void>();
  const begun = store.withBlobLock(projectId, async () => {
    signal.throwIfAborted();
    free.resolve();
    await finishUnseen(store, projectId);
    const stopped =
      sourceMessageId === undefined ? null : await resumableTurn(store, projectId, threadId, sourceMessageId);
    const record = await store.saveCaptured(
      projectId,
      async () => {
        const clockAhead = await measureClock(projectPath);
        const found = await store.tracker(projectId).snapshot(projectPath, { includeGitMetadata, signal });
        const before = clockAhead === undefined ? found : { ...found, clockAhead };
        followClock(before);
        if (stopped && stopped.before.projectRoot === before.projectRoot)
          return continueAttempt(stopped, before, label);
        return {
          id: generateId(),
          projectId,
          threadId,
          ...(sourceMessageId !== undefined && { sourceMessageId }),
          label,
          status: 'active',
          before,
          changes: [],
          createdAt: store.timeIn(threadId),
        };
      },
      (captured) => store.saveRunning(captured),
    );
    // To the turns that run, a file that gains a name now would seem to be somebody else's work. This one has yet to look.
    const isAlone = (await store.activeTurnThreadIds(projectId)).size <= 1;
    if (isAlone && holdLargeFiles(store.blobs(projectId), record.before))
      store.tracker(projectId).forgetScan(projectPath);
    return record;
  });
  try {
    // Another turn's files may be read for minutes.
    await Promise.race([untilAborted(free.promise, signal), begun]);
    return await begun;
  } finally {
    if (store.beginnings.get(threadId) === beginning) store.beginnings.delete(threadId);
  }
}

async function resumableTurn(
  store: CheckpointStore,
  projectId: string,
  threadId: string,
  sourceMessageId: string,
): Promise<TurnCheckpoint | null> {
  const [row] = await store.queryRows<{ data: string }>(
    `SELECT data FROM turn_checkpoints WHERE project_id = ? AND thread_id = ? AND json_extract(data, '$.sourceMessageId') = ?
     ORDER BY created_at DESC`,
    [projectId, threadId, sourceMessageId],
    1,
  );
  try {
    const record = row ? parseCheckpoint(row.data) : null;
    if (record?.status !== 'failed' && record?.status !== 'interrupted') return null;
    const { createdAt, completedAt = 0 } = record;
    const now = Date.now();
    const isRecent = completedAt >= now - RETRY_CONTINUATION_WINDOW_MS && createdAt >= now - OLDEST_CONTINUED_MS;
    return isRecent ? record : null;
  } catch {
    return null;
  }
}

/** All that is known of what the attempt did stays, in case that the next one never begins. */
function continueAttempt(stopped: TurnCheckpoint, now: CheckpointSnapshot, label: string): TurnCheckpoint {
  const { completedAt: _, stopReason: __, failure: ___, ...rest } = stopped;
  return { ...rest, ...unnamedSince(stopped, now), label, status: 'active', before: baselineOf(stopped, now) };
}

/** With what somebody worked on after the agent, unless the agent has told of it: an undo would take that along. */
function unnamedSince(
  { changes, rolledBackPaths, unnamedPaths = [] }: TurnCheckpoint,
  now: CheckpointSnapshot,
  told: readonly string[] = [],
): Pick<TurnCheckpoint, 'unnamedPaths'> {
  const changed = changes.flatMap(({ path, after }) => {
    const file = rolledBackPaths?.includes(path) || told.includes(path) ? undefined : fileAt(now, path);
    return file && file.hash !== after?.hash ? [path] : [];
  });
  const unnamed = [...new Set([...unnamedPaths, ...changed])];
  return unnamed.length > 0 ? { unnamedPaths: unnamed } : {};
}

/** A steered turn's card belongs to the message that last extended it, with every part of the turn. */
export async function rebindActiveSource(
  store: CheckpointStore,
  projectId: string,
  threadId: string,
  sourceMessageId: string,
): Promise<void> {
  assertId(sourceMessageId);
  // A turn that is just ending is stored with the message that it had before.
  await store.withBlobLock(projectId, async () => {
    const record = await store.getActive(projectId, threadId);
    if (!record) return;
    await store.writeRow(
      `UPDATE turn_checkpoints SET data = json_set(data, '$.sourceMessageId', ?)
       WHERE project_id = ? AND thread_id = ? AND (turn_id = ? OR json_extract(data, '$.sourceMessageId') = ?)`,
      [sourceMessageId, projectId, threadId, record.id, record.sourceMessageId ?? null],
    );
  });
}

/**
 * Opens a settled turn again for what an agent reports late, with the paths that it tells of. Of a turn that was followed since it
 * ended nothing is in doubt.
 */
export function reopenTurn(
  store: CheckpointStore,
  projectId: string,
  threadId: string,
  maxAgeMs: number,
  told?: readonly string[],
  followedTurnId?: string,
): Promise<TurnCheckpoint | null> {
  assertId(projectId);
  assertId(threadId);
  return store.withBlobLock(projectId, async () => {
    const [row] = await store.queryRows<{ data: string }>(
      `SELECT data FROM turn_checkpoints WHERE project_id = ? AND thread_id = ? AND json_extract(data, '$.completedAt') >= ?
       ORDER BY json_extract(data, '$.completedAt') DESC`,
      [projectId, threadId, Date.now() - maxAgeMs],
      1,
    );
    const settled = row && parseCheckpoint(row.data);
    // Of an earlier turn, the work of the last one would seem to be its own.
    if (settled?.status !== 'completed' && settled?.status !== 'failed') return null;
    if (followedTurnId !== undefined && settled.id !== followedTurnId) return null;
    return store.saveCaptured(
      projectId,
      () => reopened(store, settled, told, followedTurnId !== undefined),
      (record) => store.saveRunning(record),
    );
  });
}

async function reopened(
  store: CheckpointStore,
  settled: TurnCheckpoint,
  told: readonly string[] | undefined,
  isFollowed: boolean,
): Promise<TurnCheckpoint> {
  const { completedAt: _, ...rest } = settled;
  const { projectRoot, git } = settled.before;
  const kept = store.settled.of(settled.threadId, settled.id);
  const now = await store
    .tracker(settled.projectId)
    .snapshot(projectRoot, { includeGitMetadata: git !== undefined, ...(kept && { since: kept.after }) });
  const record = { ...rest, ...unnamedSince(settled, now, told), status: 'active' as const };
  if (!kept) {
    const changes = [...(await foundByHelpers(store, settled, told)), ...settled.changes];
    return { ...record, before: baselineOf({ ...settled, changes }, now) };
  }
  // What changed since the turn was settled may be its late work or somebody else's, and what its end left to others is no less
  // theirs now, whoever still tells of it: only proof decides.
  const doubtful = isFollowed ? [] : diffCheckpointFiles(kept.before, now);
  store.settled.reopen(settled.threadId, new Set(doubtful.map(({ path }) => path)));
  return { ...record, before: kept.before };
}

/**
 * After a restart, or hours later, only the turns of those who work for the thread still know what was in the place of the files that
 * they have written since. The first of them comes last.
 */
async function foundByHelpers(
  store: CheckpointStore,
  { threadId, before: { projectRoot }, completedAt = 0 }: TurnCheckpoint,
  told: readonly string[] = [],
): Promise<CheckpointChange[]> {
  if (told.length === 0) return [];
  const rows = await store.queryRows<{ turn_id: string; project_id: string; thread_id: string }>(
    `SELECT turn_id, project_id, thread_id FROM turn_checkpoints r
     WHERE thread_id <> ? AND thread_id IN (${FAMILY}) AND ${SINCE_IN_FOLDER}
       AND coalesce(json_extract(data, '$.completedAt'), ?) >= ? ORDER BY created_at DESC`,
    [threadId, threadId, completedAt, projectRoot, completedAt, completedAt],
    0,
  );
  const turns = await Promise.all(rows.map((row) => store.require(row.project_id, row.thread_id, row.turn_id)));
  return turns.flatMap(({ status, before, changes }) =>
    status === 'active'
      ? told.map((path) => ({ path, kind: 'modified' as const, before: fileAt(before, path) }))
      : changes.filter(({ path }) => told.includes(path)),
  );
}

type Mark = 'crash' | 'user-stop' | 'app-closed' | 'completed';

const MARKS: Record<
  Mark,
  { status: 'interrupted' | 'completed'; failure?: string; stopReason?: CheckpointStopReason; fallback: string }
> = {
  crash: {
    status: 'interrupted',
    failure: CRASHED_TURN_MESSAGE,
    stopReason: 'crash',
    fallback: `${CRASHED_TURN_MESSAGE} Change capture failed:`,
  },
  'user-stop': {
    status: 'interrupted',
    failure: USER_STOPPED_TURN_MESSAGE,
    stopReason: 'user-stop',
    fallback: `${USER_STOPPED_TURN_MESSAGE} Change capture failed:`,
  },
  'app-closed': {
    status: 'interrupted',
    failure: APP_CLOSED_TURN_MESSAGE,
    stopReason: 'app-closed',
    fallback: `${APP_CLOSED_TURN_MESSAGE} Change capture failed:`,
  },
  completed: { status: 'completed', fallback: 'Change capture failed while finalizing a completed turn:' },
};

/** Ends the turn a thread runs, for whoever knows that its harness never will. */
export async function markActive(
  store: CheckpointStore,
  projectId: string,
  threadId: string,
  mark: Mark,
  options?: CompleteTurnOptions,
): Promise<TurnCheckpoint | null> {
  assertId(projectId);
  assertId(threadId);
  const turnId = store.ledgerRow(projectId, threadId)?.turn_id;
  if (!turnId) return null;
  const record = await store.get(projectId, threadId, turnId);
  if (!record) {
    await store.releaseTurn({ projectId, threadId, id: turnId });
    return null;
  }
  if (record.status !== 'active') {
    // Nobody else would clear the row, and the thread would seem to work for good.
    if (mark === 'user-stop') await store.releaseTurn(record);
    return record;
  }
  const { status, failure, stopReason, fallback } = MARKS[mark];
  try {
    return await completeTurn(store, {
      projectId,
      threadId,
      turnId: record.id,
      projectPath: record.before.projectRoot,
      status,
      failure,
      options,
      stopReason,
    });
  } catch (error) {
    // Once there is room, they can be kept.
    if (mayPass(error)) throw error;
    const text = `${fallback} ${errorText(error)}`;
    return endUncaptured(store, record, { status, failure: text, ...(stopReason && { stopReason }) });
  }
}

export function markFailed(
  store: CheckpointStore,
  projectId: string,
  threadId: string,
  turnId: string,
  failure: string,
): Promise<TurnCheckpoint> {
  assertId(projectId);
  assertId(threadId);
  return endUncaptured(store, { projectId, threadId, id: turnId }, { status: 'failed', failure });
}

/** Without looking at the files. */
function endUncaptured(
  store: CheckpointStore,
  { projectId, threadId, id }: Pick<TurnCheckpoint, 'projectId' | 'threadId' | 'id'>,
  { failure, ...end }: Pick<TurnCheckpoint, 'status' | 'stopReason'> & { failure: string },
): Promise<TurnCheckpoint> {
  return store.withBlobLock(projectId, async () => {
    const record = await store.require(projectId, threadId, id);
    const ended: TurnCheckpoint = {
      ...record,
      ...end,
      failure: boundCheckpointFailure(failure),
      completedAt: record.completedAt ?? Date.now(),
    };
    const { projectRoot } = record.before;
    const mayComeBack = !existsSync(projectRoot) && !isWorkTree(projectId, projectRoot);
    if (record.status === 'active' && mayComeBack) await store.saveUnseen(ended);
    else await store.saveEnded(record.status === 'active' ? cutToChanges(ended) : ended);
    return ended;
  });
}

/** Finds what turns have changed whose folder was gone when they ended, and lies somewhere again. Answers whether any is told otherwise now. */
export function findUnseen(store: CheckpointStore, projectId: string, turnIds: readonly string[]): Promise<boolean> {
  assertId(projectId);
  return store.withBlobLock(projectId, () => finishUnseen(store, projectId, turnIds));
}

/** Before the next turn begins, whose changes would seem to be theirs. Never rejects. */
async function finishUnseen(store: CheckpointStore, projectId: string, turnIds?: readonly string[]): Promise<boolean> {
  let isAnyNew = false;
  try {
    for (const turn of await store.unseenTurns(projectId, turnIds)) {
      const { id: turnId, threadId, status, stopReason } = turn;
      const { filesKeptApart: _, ...before } = turn.before;
      const { projectRoot: projectPath } = before;
      const files = store.openings.read(projectId, turnId);
      if (files && !existsSync(projectPath)) continue;
      isAnyNew = true;
      if (!files) {
        // It was kept no longer, and nobody should wait for it.
        await store.writeCheckpoint({ ...turn, before });
        continue;
      }
      const { failure } = MARKS[stopReason ?? 'completed'];
      const end = { projectId, threadId, turnId, projectPath, status: 'completed', stopReason, failure } as const;
      await store.saveCaptured(
        projectId,
        async () => ({ ...(await finish(store, { ...turn, before: { ...before, files } }, end)), status }),
        (record) => store.saveEnded(record),
      );
    }
  } catch (error) {
    store.log.error('The changes of a turn whose folder was gone could not be found:', error);
  }
  return isAnyNew;
}

export interface SettleOptions {
  minAgeMs?: number;
  maxRows?: number;
  /** Whether the instance with this process id is alive. */
  isOwnerAlive?: (pid: number) => boolean;
}

/** Closes records whose process is gone. Nothing is captured: the folder has moved on since. */
export async function settleAbandonedActiveCheckpoints(
  store: CheckpointStore,
  {
    minAgeMs = ABANDONED_CHECKPOINT_MIN_AGE_MS,
    maxRows = ABANDONED_CHECKPOINT_SETTLE_LIMIT,
    isOwnerAlive,
  }: SettleOptions = {},
): Promise<number> {
  const rows = await store.queryRows(
    `SELECT turn_id, (SELECT owner_pid FROM active_turns WHERE active_turns.turn_id = turn_checkpoints.turn_id) AS owner_pid
     FROM turn_checkpoints WHERE created_at <= ? AND json_extract(data, '$.status') = 'active' ORDER BY created_at`,
    [Date.now() - minAgeMs],
    ABANDONED_CHECKPOINT_SCAN_LIMIT,
  );
  const isRunning = (pid: number | null) => pid !== null && (pid === process.pid || isOwnerAlive?.(pid) === true);
  const abandoned = rows.filter((row) => !isRunning(usablePid(row.owner_pid)));
  return settleRows(
    store,
    abandoned,
    maxRows,
    'crash',
    ABANDONED_CHECKPOINT_MESSAGE,
    'Abandoned checkpoint settlement failed (non-fatal):',
  );
}

/** Closes a thread's running records that no ledger row names: no event can end them any more. */
export async function settleOrphanedThreadCheckpoints(
  store: CheckpointStore,
  projectId: string,
  threadId: string,
): Promise<number> {
  assertId(projectId);
  assertId(threadId);
  const rows = await store.queryRows(
    `SELECT turn_id FROM turn_checkpoints WHERE project_id = ? AND thread_id = ? AND created_at <= ? AND json_extract(data, '$.status') = 'active'
       AND NOT EXISTS (SELECT 1 FROM active_turns WHERE active_turns.turn_id = turn_checkpoints.turn_id)
     ORDER BY created_at`,
    [projectId, threadId, Date.now() - ORPHANED_CHECKPOINT_MIN_AGE_MS],
    ORPHANED_CHECKPOINT_SETTLE_LIMIT,
  );
  return settleRows(
    store,
    rows,
    rows.length,
    'app-closed',
    ORPHANED_CHECKPOINT_MESSAGE,
    'Orphaned checkpoint settlement failed (non-fatal):',
  );
}

async function settleRows(
  store: CheckpointStore,
  rows: readonly Row[],
  limit: number,
  stopReason: CheckpointStopReason,
  failure: string,
  complaint: string,
): Promise<number> {
  const status: CheckpointStatus = 'interrupted';
  let settled = 0;
  for (const { turn_id: turnId } of rows) {
    if (settled >= limit) break;
    if (typeof turnId !== 'string') continue;
    try {
      // A process that ends the turn meanwhile has the last word.
      await store.writeRow(
        `UPDATE turn_checkpoints SET data = json_set(json_remove(data, '$.before.filesKeptApart'), '$.status', ?, '$.completedAt', json_extract(data, '$.createdAt'), '$.stopReason', ?, '$.failure', ?)
         WHERE turn_id = ? AND json_extract(data, '$.status') = 'active'`,
        [status, stopReason, failure, turnId],
      );
      settled += 1;
      await nextTurn();
    } catch (error) {
      store.log.error(complaint, error);
    }
  }
  return settled;
}
