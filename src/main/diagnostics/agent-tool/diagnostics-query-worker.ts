import { constants, DatabaseSync, type SQLOutputValue } from 'node:sqlite';
import { text } from 'node:stream/consumers';
import { Worker } from 'node:worker_threads';
import { errorText } from '../../../lib/error-text.ts';
import { redact } from '../../../lib/secrets/redaction.ts';
import { cutText } from '../../../lib/text-bounds.ts';
import type { WorkerAnswer } from '../../base/worker-lane.ts';
import type { QueryRequest, QueryRows } from './diagnostics-query.ts';
import { MAX_QUERY_ROWS, READABLE_PRAGMAS } from './read-only-sql.ts';

// A process of its own: a thread cannot be ended while SQLite computes in it.

const MAX_QUERY_VALUE_LENGTH = 2_000;
const HEAP_LIMIT_BYTES = 256 * 1024 * 1024;
/** Columns that hold live credentials of other turns; they read as NULL. */
const HIDDEN_COLUMNS = ['assignment_api_capabilities.token'];
/** The full-text tables ask for these by themselves. */
const INTERNAL_PRAGMAS = ['data_version', 'page_size'];

const request: QueryRequest = JSON.parse(await text(process.stdin));
// Should the app be gone by the deadline, nobody else would end an endless statement.
new Worker(`setTimeout(() => process.kill(process.pid, 'SIGKILL'), ${request.deadlineMs * 2})`, { eval: true }).unref();
process.stdout.write(JSON.stringify(answer(request)));

function answer({ path, sql, params }: QueryRequest): WorkerAnswer<QueryRows> {
  try {
    using database = new DatabaseSync(path, { readOnly: true, timeout: 2_000, readBigInts: true });
    database.exec(`PRAGMA hard_heap_limit = ${HEAP_LIMIT_BYTES}; PRAGMA temp_store = MEMORY; PRAGMA query_only = ON`);
    database.setAuthorizer(authorize);
    const statement = database.prepare(sql);
    const columns = statement.columns().map(({ name }) => name);
    if (columns.length === 0) throw new Error('Only read-only statements may run through app diagnostics');
    const rows = statement
      .iterate(...params)
      .take(MAX_QUERY_ROWS + 1)
      .map((row) => Object.fromEntries(Object.entries(row).map(([name, value]) => [name, formatQueryValue(value)])));
    return { value: { columns, rows: rows.toArray() } };
  } catch (error) {
    return { error: errorText(error) };
  }
}

/** A pragma takes effect when it is prepared, also behind EXPLAIN. */
function authorize(action: number, first: string | null, second: string | null): number {
  const pragma = action === constants.SQLITE_PRAGMA ? (first ?? '').toLowerCase() : undefined;
  const isAsked = INTERNAL_PRAGMAS.includes(pragma ?? '') && second === null;
  if (pragma !== undefined && !READABLE_PRAGMAS.includes(pragma) && !isAsked) return constants.SQLITE_DENY;
  const isHidden = action === constants.SQLITE_READ && HIDDEN_COLUMNS.includes(`${first}.${second}`);
  return isHidden ? constants.SQLITE_IGNORE : constants.SQLITE_OK;
}

function formatQueryValue(value: SQLOutputValue): string | number | null {
  if (value === null) return null;
  if (typeof value === 'bigint') return Number.isSafeInteger(Number(value)) ? Number(value) : String(value);
  if (typeof value === 'number') return Number.isFinite(value) ? value : String(value);
  if (typeof value !== 'string') return `<blob:${value.byteLength} bytes>`;
  const cell = redact(cutText(value, MAX_QUERY_VALUE_LENGTH));
  return value.length > MAX_QUERY_VALUE_LENGTH ? `${cell}... [truncated]` : cell;
}
