import { join } from 'node:path';
import type { CheckpointChange, TurnCheckpoint } from '../../lib/types/checkpoint.ts';
import { statusOf } from '../git/file-status.ts';
import { filesAt } from '../git/project-listing.ts';
import { withoutPaths } from './checkpoint-repairs.ts';
import type { CheckpointStore } from './checkpoint-store.ts';
import { beganOnDisk } from './disk-clock.ts';

/** The record without what its turn is wrongly said to have created. */
export async function withoutOlderFiles(
  store: CheckpointStore,
  record: TurnCheckpoint,
  changes: readonly CheckpointChange[],
): Promise<TurnCheckpoint> {
  const older = await olderFiles(store, record, changes);
  return older.size > 0 ? withoutPaths(store, record, older) : record;
}

/**
 * The files that a turn is said to have created although git or an earlier turn shows that they were there before. Earlier
 * versions could credit a turn with every file of its project, and its undo would delete them.
 */
async function olderFiles(
  store: CheckpointStore,
  { id, projectId, before, changes: all, completedAt = Infinity }: TurnCheckpoint,
  changes: readonly CheckpointChange[],
): Promise<ReadonlySet<string>> {
  // A file keeps its time when it is moved.
  const gone = new Set(all.filter(({ kind }) => kind === 'deleted').map((change) => change.before?.hash));
  const created = changes
    .filter(({ kind, after }) => kind === 'created' && !gone.has(after?.hash))
    .map(({ path }) => path);
  if (created.length === 0) return new Set();
  const { projectRoot, createdAt, clockAhead = 0, git } = before;
  const since = beganOnDisk(before);
  const known = git && (await filesAt(projectRoot, git));
  const touched = await store.queryRows<{ path: string }>(
    `SELECT DISTINCT json_extract(entry.value, '$.path') AS path FROM turn_checkpoints r, json_each(r.data, '$.changes') entry
     WHERE r.project_id = ? AND r.turn_id <> ? AND r.created_at <= ? AND json_extract(r.data, '$.completedAt') <= ?
       AND json_extract(r.data, '$.before.projectRoot') = ? AND json_extract(entry.value, '$.kind') <> 'deleted'
       AND json_extract(entry.value, '$.path') IN (SELECT value FROM json_each(?))`,
    [projectId, id, createdAt, createdAt, projectRoot, JSON.stringify(created)],
    0,
  );
  const earlier = new Set(touched.map(({ path }) => path));
  // Somebody may have deleted meanwhile what the earlier turn left.
  const isUntouched = (path: string) => {
    const entry = statusOf(join(projectRoot, path));
    // What was unpacked has the time of its original, and only the file system tells when it came.
    return (
      entry !== undefined &&
      entry.mtimeMs < since &&
      (entry.ctimeMs < since || entry.ctimeMs > completedAt + clockAhead)
    );
  };
  return new Set(created.filter((path) => known?.has(path) || (earlier.has(path) && isUntouched(path))));
}
