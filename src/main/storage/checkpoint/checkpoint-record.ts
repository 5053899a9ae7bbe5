import type { CheckpointChange, CheckpointFile, CheckpointSnapshot, TurnCheckpoint } from '../../../lib/types/checkpoint.ts';

/**
 * Cuts both file maps of a finished record to its changes. A running turn needs them whole, to be compared with; so does
 * a record without changes that nobody filtered, whose card is healed from them.
 */
export function compactCheckpoint(record: TurnCheckpoint, keepProjectMaps = false): TurnCheckpoint {
  if (keepProjectMaps || record.status === 'active' || (record.changes.length === 0 && record.changeFilterApplied !== true)) return record;
  return cutToChanges(record);
}

export function cutToChanges(record: TurnCheckpoint): TurnCheckpoint {
  const { before, after, changes } = record;
  return {
    ...record,
    before: cutTo(changes, before, 'before'),
    ...(after && { after: cutTo(changes, after, 'after') }),
  };
}

function cutTo(changes: readonly CheckpointChange[], snapshot: CheckpointSnapshot, side: 'before' | 'after'): CheckpointSnapshot {
  const { uncoveredPaths: _, ...rest } = snapshot;
  return { ...rest, files: changedFiles(snapshot.files, changes, side) };
}

function changedFiles(files: Record<string, CheckpointFile>, changes: readonly CheckpointChange[], side: 'before' | 'after'): Record<string, CheckpointFile> {
  return Object.fromEntries(changes.flatMap((change) => {
    const file = Object.hasOwn(files, change.path) ? files[change.path] : change[side];
    return file ? [[change.path, file]] : [];
  }));
}
