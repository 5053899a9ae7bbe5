import type { Row, SqlValue, StatementExecutor } from '../../lib/types/database.ts';

/** The most that one answer moves from a worker into the main process. */
const RESPONSE_BYTE_BUDGET = 8 * 1024 * 1024;

export interface BoundedRows<T extends object = Row> {
  rows: T[];
  truncated: boolean;
}

/** Reads one row beyond the bound, which tells whether more exist. */
export function buildBoundedQuery(sql: string, maxRows: number): { sql: string; limit?: number } {
  const text = sql.replace(/;\s*$/, '');
  const bound = Math.max(0, Math.trunc(maxRows));
  if (bound === 0) return { sql: text };
  // A statement with a limit of its own is wrapped, so that both hold.
  const limited = /\blimit\b/i.test(text)
    ? `SELECT * FROM (${text}) AS __tdl_bounded_query LIMIT ?`
    : `${text} LIMIT ?`;
  return { sql: limited, limit: bound + 1 };
}

export function readBounded<T extends object = Row>(
  executor: Pick<StatementExecutor, 'all'>,
  sql: string,
  params: SqlValue[],
  maxRows: number,
): BoundedRows<T> {
  const query = buildBoundedQuery(sql, maxRows);
  if (query.limit === undefined) return { rows: executor.all<T>(query.sql, ...params), truncated: false };
  const rows = executor.all<T>(query.sql, ...params, query.limit);
  const truncated = rows.length === query.limit;
  return { rows: truncated ? rows.slice(0, -1) : rows, truncated };
}

/** Bounds the answer in bytes too. The first row always comes along, so a caller that pages on always moves. */
export function boundedRows(
  executor: Pick<StatementExecutor, 'all'>,
  sql: string,
  params: SqlValue[],
  maxRows: number,
  byteBudget = RESPONSE_BYTE_BUDGET,
): BoundedRows {
  const { rows, truncated } = readBounded(executor, sql, params, maxRows);
  let bytes = 0;
  const end = rows.findIndex((row, index) => {
    bytes += estimateRowBytes(row);
    return index > 0 && bytes > byteBudget;
  });
  return end === -1 ? { rows, truncated } : { rows: rows.slice(0, end), truncated: true };
}

/** An upper bound of a row's serialised size. */
export function estimateRowBytes(row: Row): number {
  return Object.values(row).reduce((total: number, value) => total + valueBytes(value), 24);
}

function valueBytes(value: SqlValue | undefined): number {
  if (value == null) return 8;
  if (typeof value === 'string') return 3 * value.length + 16;
  if (typeof value === 'bigint') return 32;
  return typeof value === 'number' ? 16 : value.byteLength + 16;
}
