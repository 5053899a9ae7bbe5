import type { Database } from '../database/database.ts';

/** What is a thread's own in a project that others work in, too. */
export interface OwnWork {
  changed(path: string): boolean;
  /** Whether it was at work then. */
  worked(at: number): boolean;
}

export type ReadOwnWork = (threadId: string) => Promise<OwnWork>;

interface TurnRow {
  began: number;
  ended: number | null;
  paths: string;
}

/** Git tells whole seconds. */
const CLOCK_MS = 1_000;

const TURNS = `WITH RECURSIVE crew (id) AS (VALUES (?) UNION
    SELECT threads.id FROM threads JOIN crew ON threads.coordinator_thread_id = crew.id)
  SELECT created_at AS began, json_extract(data, '$.completedAt') AS ended,
    (SELECT json_group_array(json_extract(value, '$.path')) FROM json_each(data, '$.changes')) AS paths
  FROM turn_checkpoints WHERE thread_id IN (SELECT id FROM crew)`;

/** From the turns of a thread and of those that work for it. */
export const createOwnWorkReader =
  (database: Pick<Database, 'queryViaWorker'>): ReadOwnWork =>
  async (threadId) => {
    const { ok, rows, error } = await database.queryViaWorker<TurnRow>(TURNS, [threadId], 0);
    if (!ok) throw new Error(error ?? 'The turns of the run could not be read');
    // The query makes lists of texts.
    const changed = new Set(rows.flatMap(({ paths }) => JSON.parse(paths) as string[]));
    return {
      changed: (path) => changed.has(path),
      worked: (at) => rows.some(({ began, ended }) => at >= began - CLOCK_MS && at <= (ended ?? Infinity) + CLOCK_MS),
    };
  };
