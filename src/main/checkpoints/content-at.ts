import { canonicalPath } from '../base/contained-path.ts';
import type { CheckpointStore } from './checkpoint-store.ts';

/** What a file held at that time, as the first turn found it that has changed it since; nothing where none has. */
export async function contentAt(
  store: CheckpointStore,
  projectId: string,
  root: string,
  path: string,
  time: number,
): Promise<Uint8Array | undefined> {
  const [turn] = await store.queryRows<{ hash: string | null; unkept: string | null }>(
    `SELECT json_extract(entry.value, '$.before.hash') AS hash, json_extract(entry.value, '$.before.unkept') AS unkept
     FROM turn_checkpoints r, json_each(r.data, '$.changes') entry
     WHERE r.project_id = ? AND r.created_at > ? AND json_extract(r.data, '$.before.projectRoot') = ?
       AND json_extract(entry.value, '$.path') = ?
     ORDER BY r.created_at LIMIT 1`,
    [projectId, time, await canonicalPath(root), path],
    1,
  );
  return turn?.hash && !turn.unkept ? store.tracker(projectId).readBlob(turn.hash) : undefined;
}
