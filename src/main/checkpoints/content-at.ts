/*
 * Answers from the recorded turns: one query gathers the states of the path that turns and undos
 * after the given time met, takes the earliest, and its hash leads to the bytes in the blob store.
 */
import { canonicalPath } from '../base/contained-path.ts';
import type { CheckpointStore } from './checkpoint-store.ts';

/** What a file held at that time, as the first turn or undo found it that has changed it since; nothing where none has. */
export async function contentAt(
  store: CheckpointStore,
  projectId: string,
  root: string,
  path: string,
  time: number,
): Promise<Uint8Array | undefined> {
  // A turn that began before the time still counts if it was undone later, hence max; without
  // coalesce a missing undo would make that NULL. Begun at 100 and undone at 300, it gives its
  // before for time 50 and its after for 200.
  const [found] = await store.queryRows<{ hash: string | null; unkept: string | null }>(
    `WITH turns AS (
       SELECT r.created_at AS began, json_extract(r.data, '$.rolledBackAt') AS undone, entry.value AS change,
         EXISTS (SELECT 1 FROM json_each(r.data, '$.rolledBackPaths') WHERE value = ?4) AS is_undone
       FROM turn_checkpoints r, json_each(r.data, '$.changes') entry
       WHERE r.project_id = ?1 AND max(r.created_at, coalesce(json_extract(r.data, '$.rolledBackAt'), 0)) > ?2
         AND json_extract(r.data, '$.before.projectRoot') = ?3 AND json_extract(entry.value, '$.path') = ?4
     ), found AS (
       SELECT began AS at, json_extract(change, '$.before') AS file FROM turns
       UNION ALL SELECT undone, json_extract(change, '$.after') FROM turns WHERE is_undone
     )
     SELECT json_extract(file, '$.hash') AS hash, json_extract(file, '$.unkept') AS unkept
     FROM found WHERE at > ?2 ORDER BY at LIMIT 1`,
    [projectId, time, await canonicalPath(root), path],
    1,
  );
  // A state without a file has no hash, so it ends as undefined just like an unkept one.
  return found?.hash && !found.unkept ? store.tracker(projectId).readBlob(found.hash) : undefined;
}
