import { basename } from 'node:path';
import { compareText } from '../../lib/compare-text.ts';
import type { Row } from '../../lib/types/database.ts';
import type {
  CheckpointChange,
  CheckpointChangeSummary,
  CheckpointFile,
  CheckpointSnapshot,
  ToolSource,
  TurnCheckpoint,
  TurnCheckpointSummary,
} from '../../lib/types/checkpoint.ts';

// The database worker loads this module too: it reads records in memory and touches neither the disk nor the database.

export const CHECKPOINT_ROOT_MISMATCH = 'Cannot compare checkpoints from different project roots';

const MAX_FAILURE_LENGTH = 600;

/** Ids become folder names. */
export function assertId(value: string): void {
  if (!/^[A-Za-z0-9_-]+$/.test(value)) throw new Error(`Unsafe checkpoint identifier: ${value}`);
}

export function boundCheckpointFailure(text: string): string {
  const trimmed = text.trim();
  return trimmed.length <= MAX_FAILURE_LENGTH ? trimmed : `${trimmed.slice(0, MAX_FAILURE_LENGTH).trimEnd()}…`;
}

/** The changes that lead from one snapshot to the other, by path. */
export function diffCheckpointFiles(before: CheckpointSnapshot, after: CheckpointSnapshot): CheckpointChange[] {
  if (before.projectRoot !== after.projectRoot) throw new Error(CHECKPOINT_ROOT_MISMATCH);
  if (before.files === after.files) return [];
  const skipped = { before: new Set(before.skippedFiles), after: new Set(after.skippedFiles) };
  const changes: CheckpointChange[] = [];
  for (const path in before.files) {
    const file = fileAt(before, path);
    const now = fileAt(after, path);
    // Most files of a large project are the very same.
    if (!file || now === file) continue;
    if (!now) changes.push({ path, kind: skipped.after.has(path) ? 'modified' : 'deleted', before: file });
    else if (!isSameFile(now, file)) changes.push({ path, kind: 'modified', before: file, after: now });
  }
  const added = Object.keys(after.files).filter((path) => !fileAt(before, path));
  const existed = added.length > 0 ? uncoveredTest(before) : () => false;
  const folders = added.some(isFolderPath) ? foldersOf(before) : new Set<string>();
  for (const path of added) {
    const file = fileAt(after, path);
    if (!file || existed(path) || (isFolderPath(path) && !isNewFolder(file, folders))) continue;
    changes.push({ path, kind: skipped.before.has(path) ? 'modified' : 'created', after: file });
  }
  return changes.toSorted((left, right) => compareText(left.path, right.path));
}

/** It may only have become empty, or too large for anybody to look into it. What builds make is nobody's work. */
function isNewFolder({ path, unkept }: CheckpointFile, folders: ReadonlySet<string>): boolean {
  return (unkept === undefined || unkept === 'ignored' || unkept === 'limit') && !folders.has(path);
}

/** All folders of a snapshot, each ending in `/`. */
export function foldersOf({ files }: Pick<CheckpointSnapshot, 'files'>): ReadonlySet<string> {
  const folders = new Set<string>();
  for (const path in files)
    for (
      let folder = isFolderPath(path) ? path : folderAround(path);
      folder !== '' && !folders.has(folder);
      folder = folderAround(folder)
    )
      folders.add(folder);
  return folders;
}

/** Ends in `/`; empty for the root. */
export function folderAround(path: string): string {
  return path.slice(0, path.lastIndexOf('/', path.length - 2) + 1);
}

/** Content and rights; what is known by a sign alone has none of the two. */
export function isSameFile(one: CheckpointFile, other: CheckpointFile): boolean {
  return (
    one.hash === other.hash &&
    one.link === other.link &&
    (one.mode === other.mode || one.mode === undefined || other.mode === undefined || isFolderPath(one.path))
  );
}

/** A folder in a snapshot is empty, or nobody looked into it. */
export function isFolderPath(path: string): boolean {
  return path.endsWith('/');
}

/** Tells of a path whether it may have existed although the snapshot says nothing of it. */
export function uncoveredTest({
  unkept = [],
  uncoveredPaths = [],
}: Pick<CheckpointSnapshot, 'unkept' | 'uncoveredPaths'>): (path: string) => boolean {
  const uncovered = new Set([...uncoveredPaths, ...unkept.map(({ path }) => path)]);
  if (uncovered.size === 0) return () => false;
  return (path) => {
    if (uncovered.has(path)) return true;
    for (let end = path.indexOf('/'); end !== -1; end = path.indexOf('/', end + 1)) {
      if (uncovered.has(path.slice(0, end + 1))) return true;
    }
    return false;
  };
}

/** A file of a snapshot. Paths such as `constructor` are names like any other. */
export function fileAt(
  snapshot: Pick<CheckpointSnapshot, 'files'> | undefined,
  path: string,
): CheckpointFile | undefined {
  return snapshot && Object.hasOwn(snapshot.files, path) ? snapshot.files[path] : undefined;
}

/** Heals a stored record for reading. */
export function repairCheckpointChanges(record: TurnCheckpoint): TurnCheckpoint {
  const healed = withoutTranscriptFailure(record);
  if (healed.changes.length > 0 || !healed.after || healed.changeFilterApplied) return healed;
  const changes = diffCheckpointFiles(healed.before, healed.after);
  return changes.length > 0 ? { ...healed, changes } : healed;
}

/** Early records kept a whole agent transcript as their failure. */
function withoutTranscriptFailure(record: TurnCheckpoint): TurnCheckpoint {
  if (record.failure === undefined || record.failure.length <= MAX_FAILURE_LENGTH + 1) return record;
  const { failure: _, ...rest } = record;
  return rest;
}

export function parseCheckpoint(data: string): TurnCheckpoint {
  return repairCheckpointChanges(JSON.parse(data) as TurnCheckpoint);
}

export function toTurnCheckpointSummary(record: TurnCheckpoint): TurnCheckpointSummary {
  const { sourceMessageId, breakdown, stopReason, completedAt, rolledBackAt, rolledBackPaths, failure, before, after } =
    record;
  const skippedFiles = after?.skippedFiles;
  const notKept = [...(record.notKept ?? []), ...(record.contested ?? [])];
  if (before.filesKeptApart && record.status !== 'active')
    notKept.push({ path: `${basename(before.projectRoot)}/`, kind: 'modified', reason: 'gone' });
  return {
    id: record.id,
    projectId: record.projectId,
    threadId: record.threadId,
    ...(sourceMessageId !== undefined && { sourceMessageId }),
    ...(breakdown && { breakdown }),
    label: record.label,
    status: record.status,
    changes: record.changes.map((change) => summarizeChange(record, change)),
    ...(record.unattributedChanges && { unattributedChanges: record.unattributedChanges }),
    ...(record.sharedPaths && { sharedPaths: record.sharedPaths }),
    ...(record.unnamedPaths && { unnamedPaths: record.unnamedPaths }),
    ...(notKept.length > 0 && { notKept }),
    ...(stopReason && { stopReason }),
    createdAt: record.createdAt,
    ...(completedAt !== undefined && { completedAt }),
    ...(rolledBackAt !== undefined && { rolledBackAt }),
    ...(rolledBackPaths && { rolledBackPaths }),
    ...(failure !== undefined && { failure }),
    ...(skippedFiles && skippedFiles.length > 0 && { skippedFiles }),
    ...(before.git && { gitHead: before.git.head }),
    ...(before.git && after?.git && before.git.head !== after.git.head && { gitHeadMoved: true as const }),
  };
}

function summarizeChange(
  record: TurnCheckpoint,
  { path, kind, before, after }: CheckpointChange,
): CheckpointChangeSummary {
  const stats = ownValue(record.lineStats, path);
  return {
    path,
    kind,
    binary: after?.binary ?? before?.binary ?? false,
    ...(before && { beforeSize: before.size }),
    ...(after && { afterSize: after.size }),
    ...(stats &&
      ('truncated' in stats
        ? { lineCountsTruncated: true as const }
        : { additions: stats.additions, deletions: stats.deletions })),
  };
}

/** The tool calls that prove a change; absent when the record was made without them. */
export function sourcesOfPath(
  { changeSourceRefs, toolSources }: TurnCheckpoint,
  path: string,
): ToolSource[] | undefined {
  return ownValue(changeSourceRefs, path)?.flatMap(({ toolPartId, verification, window }) => {
    const source = ownValue(toolSources, toolPartId);
    if (!source) return [];
    const { window: _, ...rest } = source;
    return [{ ...rest, verification, ...(window && { window }) }];
  });
}

function ownValue<T>(record: Record<string, T> | undefined, key: string): T | undefined {
  return record && Object.hasOwn(record, key) ? record[key] : undefined;
}

export interface CheckpointSummaries {
  summaries: TurnCheckpointSummary[];
  /** The turns whose rows could not be read. */
  failed: string[];
}

/** Summarizes rows with `turn_id` and `data`. A damaged row costs only itself. */
export function summarizeCheckpointRows(rows: readonly Row[]): CheckpointSummaries {
  const summaries: TurnCheckpointSummary[] = [];
  const failed: string[] = [];
  for (const { turn_id: turnId, data } of rows) {
    try {
      summaries.push(toTurnCheckpointSummary(parseCheckpoint(String(data))));
    } catch {
      failed.push(typeof turnId === 'string' ? turnId : 'unknown');
    }
  }
  return { summaries, failed };
}
