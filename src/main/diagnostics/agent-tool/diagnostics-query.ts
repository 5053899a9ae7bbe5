/*
 * Runs a read-only SQL statement in a separate process and returns a bounded number of rows. `run`
 * prepares the statement and its values, waits for a place in the queue and trims the answer;
 * `ask` starts the worker, hands it the request as JSON on standard input and turns each way it
 * can fail into an error.
 */
import { fileURLToPath } from 'node:url';
import { createWorkQueue } from '../../../lib/async/work-queue.ts';
import { runProgram } from '../../base/run-program.ts';
import type { WorkerAnswer } from '../../base/worker-lane.ts';
import { entryUrl } from '../../entry-url.ts';
import { MAX_QUERY_ROWS, normalizeQueryParams, readOnlyStatement, type QueryParam } from './read-only-sql.ts';

const DEADLINE_MS = 10_000;
const MAX_ANSWER_BYTES = 16 * 1024 * 1024;
const QUERIES_AT_ONCE = 3;

export interface QueryRequest {
  path: string;
  sql: string;
  params: QueryParam[];
  /**
   * Used twice: `ask` stops the process after this time, and the worker kills itself after double
   * that, 20 seconds by default, in case the app is no longer there to do it.
   */
  deadlineMs: number;
}

export interface QueryRows {
  columns: string[];
  rows: Record<string, string | number | null>[];
}

export interface QueryResult extends QueryRows {
  /** The text that ran. */
  sql: string;
  /**
   * The rows returned here, not all that the statement would match.
   */
  rowCount: number;
  truncated: boolean;
  note?: string;
}

/** Runs an agent's statements where they can neither write nor hold the app up. */
export class DiagnosticsQuery {
  /**
   * Asked anew on each run, so the database may appear or go while this object lives.
   */
  readonly #filePath: () => string | undefined;
  readonly #deadlineMs: number;
  readonly #queue = createWorkQueue(QUERIES_AT_ONCE);

  constructor(filePath: () => string | undefined, deadlineMs = DEADLINE_MS) {
    this.#filePath = filePath;
    this.#deadlineMs = deadlineMs;
  }

  async run(statement: string, values: readonly unknown[]): Promise<QueryResult> {
    const sql = readOnlyStatement(statement);
    const params = normalizeQueryParams(values);
    const path = this.#filePath();
    if (!path) throw new Error('App diagnostics are unavailable in this deployment');
    const found = await this.#queue(() => ask({ path, sql, params, deadlineMs: this.#deadlineMs }));
    // The worker reads up to one row more than MAX_QUERY_ROWS. That extra row is cut off here, and
    // its presence is what shows that there was more; exactly MAX_QUERY_ROWS rows count as
    // complete.
    const rows = found.rows.slice(0, MAX_QUERY_ROWS);
    const truncated = found.rows.length > rows.length;
    const note = `Stopped at ${MAX_QUERY_ROWS} rows; narrow the query with WHERE/LIMIT or aggregate to see the rest.`;
    return { sql, columns: found.columns, rows, rowCount: rows.length, truncated, ...(truncated && { note }) };
  }
}

async function ask(request: QueryRequest): Promise<QueryRows> {
  const script = fileURLToPath(entryUrl('./diagnostics/agent-tool/diagnostics-query-worker.ts'));
  const { end, code, stdout } = await runProgram(process.execPath, [script], {
    input: JSON.stringify(request),
    timeoutMs: request.deadlineMs,
    maxBytes: MAX_ANSWER_BYTES,
  });
  // How the process ended is looked at before its output, because a stopped one may leave half an
  // answer that does not parse.
  if (end === 'timeout')
    throw new Error(
      `The query was stopped after ${request.deadlineMs / 1_000} seconds; narrow it with WHERE or LIMIT.`,
    );
  if (end === 'limit') throw new Error('The query’s answer is too large; select fewer columns.');
  // The worker catches a failing statement and sends its error as an answer, so another code means
  // that the process itself broke down.
  if (code !== 0) throw new Error('The query ended without an answer.');
  const answer: WorkerAnswer<QueryRows> = JSON.parse(stdout.toString('utf8'));
  if ('error' in answer) throw new Error(answer.error);
  return answer.value;
}
