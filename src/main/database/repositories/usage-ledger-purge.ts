/*
 * Removes the matching rows by alternating two worker calls: count what matches, delete one batch,
 * then count again until nothing is left. The count decides when the loop ends and also measures
 * progress, since the row number a delete might report is not consulted. With 4,500 matching rows
 * and nothing else writing, the count goes 4,500, 2,500, 500, 0. A result that is not ok ends the
 * purge at once and is returned as a value, while batches already removed stay removed. The same
 * condition and parameters go into every statement, so their placeholders must fit both the count
 * and the delete.
 */
import type { SqlValue, WorkerQueryResult, WorkerWriteResult } from '../../../lib/types/database.ts';

/**
 * Upper limit for one delete statement. A larger batch needs fewer rounds but holds the database
 * longer each time, and every round also costs a count.
 */
const PURGE_BATCH_SIZE = 2_000;

export interface PurgeDatabase {
  queryViaWorker(sql: string, params: SqlValue[], maxRows: number): Promise<WorkerQueryResult>;
  executeViaWorker(sql: string, params: SqlValue[]): Promise<WorkerWriteResult>;
}

export interface PurgeResult {
  ok: boolean;
  /**
   * Counts only rows that a later count confirmed as gone, so it can be above zero in a failed
   * result too.
   */
  deleted: number;
  error?: string;
}

/**
 * Deletes the matching rows a batch at a time, so that other work on the database gets its turn.
 * The table and the condition are fixed text of the caller's code; values from outside travel in `params`.
 */
export async function purgeRowsViaWorker(
  database: PurgeDatabase,
  table: string,
  where: string,
  params: SqlValue[],
): Promise<PurgeResult> {
  // This count is the baseline for all later progress figures. If it fails, no delete has been
  // tried yet.
  const first = await countRows(database, table, where, params);
  if (!first.ok) return { ok: false, deleted: 0, error: first.error };
  let left = first.count;
  while (left > 0) {
    // Taken before the batch runs, so the failure returns below leave the current batch out. With
    // 4,500 rows at first and 2,500 left, a failing second batch reports 2,000.
    const deleted = first.count - left;
    // The limit sits in a subquery on rowid because SQLite accepts LIMIT directly on DELETE only
    // when built with that option. The table must therefore have a rowid. The condition appears
    // once in the statement, so the parameters are bound once, in the same order as in the count.
    const removal = await database.executeViaWorker(
      `DELETE FROM ${table} WHERE rowid IN (SELECT rowid FROM ${table} WHERE ${where} LIMIT ${PURGE_BATCH_SIZE})`,
      params,
    );
    if (!removal.ok) return { ok: false, deleted, error: removal.error };
    const next = await countRows(database, table, where, params);
    if (!next.ok) return { ok: false, deleted, error: next.error };
    // Without this check, a delete that succeeds but removes nothing would keep the loop running
    // forever. It also stops when at least as many new matching rows arrived as the batch removed.
    if (next.count >= left) return { ok: false, deleted, error: `${table} purge removed no rows in its last batch` };
    left = next.count;
  }
  return { ok: true, deleted: first.count };
}

/**
 * Turns the worker's answer into either a number or a failure that carries a message, so the
 * caller has to check ok before it can read the count.
 */
export async function countRows(
  database: PurgeDatabase,
  table: string,
  where: string,
  params: SqlValue[],
): Promise<{ ok: true; count: number } | { ok: false; error: string }> {
  // An aggregate without GROUP BY yields exactly one row, even when nothing matches, so one row is
  // enough as the maximum.
  const read = await database.queryViaWorker(`SELECT COUNT(*) AS count FROM ${table} WHERE ${where}`, params, 1);
  if (!read.ok) return { ok: false, error: read.error ?? 'The rows could not be counted' };
  const count = read.rows[0]?.count;
  return { ok: true, count: typeof count === 'number' ? count : 0 };
}
