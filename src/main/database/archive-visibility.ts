/*
 * Drops records whose assistant, or at least one of whose threads, is archived, and returns the
 * rest in their given order. Each batch of records yields its distinct ids, one worker query tells
 * which of these are hidden, and the batch is filtered by that answer before the next one starts.
 */
import type { Row } from '../../lib/types/database.ts';
import type { ThreadDatabase } from './repositories/thread-repo.ts';
import { unarchivedThreadSql } from './repositories/history-repo.ts';

const BATCH = 64;

/**
 * Both halves can find the same thread; UNION merges the two, so 3 thread ids and 2 assistant ids
 * give at most 5 rows, the bound passed along below.
 */
const HIDDEN_SQL = `SELECT 'thread' AS kind, id FROM threads WHERE id IN (SELECT value FROM json_each(?1)) AND NOT ${unarchivedThreadSql()}
  UNION SELECT kind, entity_id AS id FROM archives
  WHERE (kind = 'thread' AND entity_id IN (SELECT value FROM json_each(?1)))
    OR (kind = 'assistant' AND entity_id IN (SELECT value FROM json_each(?2)))`;

/** Leaves out the records of archived threads and assistants; whoever keeps the records keeps them all. */
export async function filterArchivedThreadRecords<T extends { assistantId?: string }>(
  database: Pick<ThreadDatabase, 'queryViaWorker'>,
  records: readonly T[],
  threadIdsFor: (record: T) => readonly string[],
): Promise<T[]> {
  const visible: T[] = [];
  for (let start = 0; start < records.length; start += BATCH) {
    const batch = records.slice(start, start + BATCH);
    const threadIds = [...new Set(batch.flatMap(threadIdsFor))];
    const assistantIds = [...new Set(batch.flatMap(({ assistantId }) => assistantId ?? []))];
    const { ok, rows } = await database.queryViaWorker<Row>(
      HIDDEN_SQL,
      [JSON.stringify(threadIds), JSON.stringify(assistantIds)],
      threadIds.length + assistantIds.length,
      { allowPrimaryFallback: false },
    );
    // Read as an empty answer, a failure would let archived records through.
    if (!ok) throw new Error('Could not read archive visibility');
    // The kind in front keeps a thread and an assistant with the same id apart.
    const hidden = new Set(rows.map(({ kind, id }) => `${String(kind)}:${String(id)}`));
    visible.push(
      ...batch.filter(
        (record) =>
          !hidden.has(`assistant:${record.assistantId}`) &&
          !threadIdsFor(record).some((id) => hidden.has(`thread:${id}`)),
      ),
    );
  }
  return visible;
}
