import type { Log } from '../base/logger.ts';

/** One frame at 60 Hz. */
const SLOW_MS = 16.7;
const MAX_FRAMES = 6;
const MAX_SQL_LENGTH = 160;

export function shortSql(sql: string): string {
  return sql.replace(/\s+/g, ' ').trim().slice(0, MAX_SQL_LENGTH);
}

/** Logs a statement that cost the main thread a frame or more. Parameters and rows are never logged. */
export function reportSlowMainThreadOperation(logger: Log, operation: string, elapsedMs: number, sql?: string): void {
  if (elapsedMs < SLOW_MS) return;
  logger.info('Slow synchronous SQLite operation on the main thread', {
    operation,
    durationMs: Math.round(elapsedMs * 10) / 10,
    ...(sql === undefined ? {} : { sql: shortSql(sql) }),
    caller: mainThreadCallFrames(new Error('slow').stack ?? ''),
  });
}

/** The frames above the database layer, innermost first. */
export function mainThreadCallFrames(stack: string): string[] {
  return stack
    .split('\n')
    .slice(1)
    .map((line) => line.trim().replace(/^at /, ''))
    .filter(
      (frame) =>
        !/mainThreadCallFrames|reportSlowMainThreadOperation|DatabaseConnection|Database\.|runTransaction|executorOver|Object\.transaction/.test(
          frame,
        ),
    )
    .slice(0, MAX_FRAMES);
}
