import type { Row, WorkerQueryResult } from '../../lib/types/database.ts';

/** The rows of an answer. Fails when the read did: what could not be read is not absent. */
export async function readRows<T extends object = Row>(
  answer: Promise<WorkerQueryResult<T>>,
  what: string,
): Promise<T[]> {
  const { ok, rows, error } = await answer;
  if (!ok) throw new Error(`${what} could not be read: ${error ?? 'the database did not answer'}`);
  return rows;
}
