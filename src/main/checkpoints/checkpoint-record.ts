import type {
  CheckpointChange,
  CheckpointFile,
  CheckpointSnapshot,
  TurnCheckpoint,
} from '../../lib/types/checkpoint.ts';
import { withoutAbsent } from '../../lib/without-absent.ts';
import { fileAt } from '../database/checkpoint-summary.ts';

/** Cuts both file maps to the changes. A record without any that nobody filtered keeps them: its card is healed from them. */
export function compactCheckpoint(record: TurnCheckpoint): TurnCheckpoint {
  return record.changes.length === 0 && record.changeFilterApplied !== true ? record : cutToChanges(record);
}

export function cutToChanges(
  record: TurnCheckpoint,
  changes: readonly CheckpointChange[] = record.changes,
): TurnCheckpoint {
  const { before, after, status } = record;
  return {
    ...record,
    before: {
      ...cutTo(changes, before, 'before'),
      ...(status === 'active' && before.unkept && { unkept: before.unkept }),
    },
    ...(after && { after: cutTo(changes, after, 'after') }),
  };
}

function cutTo(
  changes: readonly CheckpointChange[],
  snapshot: CheckpointSnapshot,
  side: 'before' | 'after',
): CheckpointSnapshot {
  const { uncoveredPaths: _, unkept: __, ...rest } = snapshot;
  return { ...rest, files: changedFiles(snapshot.files, changes, side) };
}

function changedFiles(
  files: Record<string, CheckpointFile>,
  changes: readonly CheckpointChange[],
  side: 'before' | 'after',
): Record<string, CheckpointFile> {
  return Object.fromEntries(
    changes.flatMap((change) => {
      const file = Object.hasOwn(files, change.path) ? files[change.path] : change[side];
      return file ? [[change.path, file]] : [];
    }),
  );
}

/** The row of a running turn: all its files are kept elsewhere. */
export function withoutOpeningFiles(record: TurnCheckpoint): TurnCheckpoint {
  const { before, after, changes } = record;
  return {
    ...record,
    before: { ...before, files: {}, filesKeptApart: true },
    ...(after && { after: cutTo(changes, after, 'after') }),
  };
}

/** What a turn changed earlier still counts from where it began; all else counts from now. */
export function baselineOf(
  { before, changes }: Pick<TurnCheckpoint, 'before' | 'changes'>,
  now: CheckpointSnapshot,
): CheckpointSnapshot {
  const files = { ...now.files };
  for (const change of changes) {
    if (change.before) files[change.path] = change.before;
    else delete files[change.path];
  }
  const { id, createdAt, git = now.git, clockAhead } = before;
  // What the turn has made too large to be kept it did not find. Somebody else's file in that place it did.
  const own = new Set(
    changes.flatMap(({ path, after }) => (after && fileAt(now, path)?.hash === after.hash ? path : [])),
  );
  const isFound = (path: string) => !own.has(path);
  return withoutAbsent({
    ...now,
    id,
    createdAt,
    clockAhead: now.clockAhead ?? clockAhead,
    files,
    git,
    skippedFiles: now.skippedFiles?.filter(isFound),
    unkept: now.unkept?.filter(({ path }) => isFound(path)),
    unavailableFiles: now.unavailableFiles?.filter(isFound),
  });
}
