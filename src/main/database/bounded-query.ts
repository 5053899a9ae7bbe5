import type { Row, SqlValue, StatementExecutor } from '../../lib/types/database.ts';

/** Reads one row beyond the bound, which tells whether more exist. */
export function buildBoundedQuery(sql: string, maxRows: number): { sql: string; limit?: number } {
  const text = sql.replace(/;\s*$/, '');
  const bound = Math.max(0, Math.trunc(maxRows));
  if (bound === 0) return { sql: text };
  // A statement with a limit of its own is wrapped, so that both hold.
  const limited = /\blimit\b/i.test(text) ? `SELECT * FROM (${text}) AS __tdl_bounded_query LIMIT ?` : `${text} LIMIT ?`;
  return { sql: limited, limit: bound + 1 };
}

export interface BoundedRows<T extends object = Row> {
  rows: T[];
  truncated: boolean;
}

export function readBounded<T extends object = Row>(executor: Pick<StatementExecutor, 'all'>, sql: string, params: SqlValue[], maxRows: number): BoundedRows<T> {
  const query = buildBoundedQuery(sql, maxRows);
  if (query.limit === undefined) return { rows: executor.all<T>(query.sql, ...params), truncated: false };
  const rows = executor.all<T>(query.sql, ...params, query.limit);
  const truncated = rows.length === query.limit;
  return { rows: truncated ? rows.slice(0, -1) : rows, truncated };
}
