import { LISTED_TURNS, type ListedTurns, type TurnCheckpointSummary } from '../../lib/types/checkpoint.ts';
import type { SqlValue } from '../../lib/types/database.ts';
import type { CheckpointStore } from './checkpoint-store.ts';
import { assertId, summarizeCheckpointRows } from '../database/checkpoint-summary.ts';

const CHECKPOINT_LIST_MAX_ROWS = 1_000;

/** Without what proves the changes and the file maps, which make a row large; these only heal one that lists no changes. */
const SUMMARY_ROW = `SELECT turn_id, CASE
    WHEN json_extract(data, '$.status') = 'active' OR json_extract(data, '$.changeFilterApplied') = 1 OR json_array_length(data, '$.changes') > 0
    THEN json_remove(data, '$.before.files', '$.after.files', '$.before.uncoveredPaths', '$.toolSources', '$.changeSourceRefs')
    ELSE data END AS data
  FROM turn_checkpoints WHERE project_id = ? AND thread_id = ?`;

/** The newest up to a time, and one more with all that its message led to. */
const LISTED = `turn_id IN (
    SELECT turn_id FROM (SELECT turn_id FROM turn_checkpoints
      WHERE project_id = ?1 AND thread_id = ?2 AND created_at <= ?3 ORDER BY created_at DESC LIMIT ?4)
    UNION SELECT part.turn_id FROM turn_checkpoints AS turn JOIN turn_checkpoints AS part ON part.thread_id = turn.thread_id
      AND (part.turn_id = turn.turn_id OR part.data ->> 'sourceMessageId' = turn.data ->> 'sourceMessageId')
      WHERE turn.turn_id = ?5)`;

/** The summaries of a thread's newest turns, newest first. */
export async function listSummaries(
  store: CheckpointStore,
  projectId: string,
  threadId: string,
  limit?: number,
  { before = Number.MAX_SAFE_INTEGER, also = '' }: ListedTurns = {},
): Promise<TurnCheckpointSummary[]> {
  assertId(projectId);
  assertId(threadId);
  const wanted = limit !== undefined && Number.isFinite(limit) ? Math.trunc(limit) : LISTED_TURNS;
  const window = Math.min(Math.max(wanted, 1), CHECKPOINT_LIST_MAX_ROWS);
  return readSummaries(
    store,
    `${SUMMARY_ROW} AND ${LISTED} ORDER BY created_at DESC`,
    [projectId, threadId, before, window, also],
    0,
  );
}

/** The newest finished turn, for those who only need what it changed. */
export async function latestSummary(
  store: CheckpointStore,
  projectId: string,
  threadId: string,
): Promise<TurnCheckpointSummary | null> {
  assertId(projectId);
  assertId(threadId);
  const [newest] = await readSummaries(
    store,
    `${SUMMARY_ROW} AND json_extract(data, '$.status') <> 'active' ORDER BY created_at DESC`,
    [projectId, threadId],
    1,
  );
  return newest ?? null;
}

/** On the database worker, or here when there is none. */
async function readSummaries(
  store: CheckpointStore,
  sql: string,
  params: SqlValue[],
  maxRows: number,
): Promise<TurnCheckpointSummary[]> {
  const read = await store.summaries(sql, params, maxRows);
  const { summaries, failed } = read.ok ? read : summarizeCheckpointRows(await store.queryRows(sql, params, maxRows));
  if (failed.length > 0) {
    store.log.error('Turn checkpoints that could not be decoded were left out of the list', {
      projectId: params[0],
      threadId: params[1],
      turnIds: failed,
    });
  }
  return summaries;
}
