/*
 * Works out on demand which files a thread's running turn has changed, by comparing the disk with
 * the earlier state in its open checkpoint. Candidate paths come from the session record, are
 * narrowed to those that count as the turn's own, and only then are opened, in batches. The result
 * holds kinds, sizes and a binary flag, but no file contents. Neither the record nor the
 * checkpoint is changed here.
 */
import { createHash } from 'node:crypto';
import { constants } from 'node:fs';
import { open } from 'node:fs/promises';
import type { FileHandle } from 'node:fs/promises';
import { join } from 'node:path';
import { mapInBatches } from '../../../../lib/async/work-queue.ts';
import { errorCode } from '../../../../lib/error-code.ts';
import type {
  CheckpointChangeSummary,
  CheckpointFile,
  ToolSource,
  TurnCheckpointSummary,
} from '../../../../lib/types/checkpoint.ts';
import type { SessionRecord } from '../../../../lib/types/session.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { hasWritten } from '../../../checkpoints/transcript-evidence.ts';
import type { TurnCheckpoints } from '../../../checkpoints/turn-checkpoints.ts';
import { isExcludedRelativePath } from '../../../git/change-tracking-service.ts';
import { selfFamilyThreadIds, liveForeignClaimedPaths } from './turn-claims.ts';

const MAX_LIVE_PATHS = 200;
const BATCH = 8;
const BINARY_PROBE_BYTES = 8000;

/** What the running turn of a thread has changed so far, computed when asked; nothing while no change is its own. */
export async function activeTurnChangeSummary(
  host: ChatEngine,
  projectId: string,
  threadId: string,
  mostPaths = MAX_LIVE_PATHS,
): Promise<TurnCheckpointSummary | null> {
  const { checkpointManager: checkpoints, sessionRegistry } = host;
  // A missing set and an empty one count alike, so a turn that has touched nothing ends here,
  // before the checkpoint is loaded.
  const record = [...sessionRegistry.values()].find(
    (each) =>
      each.projectId === projectId &&
      each.threadId === threadId &&
      each.activeTurnId !== undefined &&
      (each.changedPaths?.size || each.changeSources?.size),
  );
  if (!record) return null;
  const sources = record.changeSources ?? new Map<string, ToolSource[]>();
  // Sorted before the cut, so that the same candidates give the same selection on each call. The
  // limit counts candidates, not results: of 250 paths the first 200 are looked at, even if some
  // of them turn out to be foreign or unchanged.
  const paths = [...new Set([...(record.changedPaths ?? []), ...sources.keys()])].sort().slice(0, mostPaths);
  const checkpoint = await checkpoints.getActive(projectId, threadId, paths);
  if (!checkpoint) return null;

  const isForeign = await foreignPaths(host, checkpoints, record, checkpoint, sources);
  // A path that the watch puts down to others still counts as the turn's own if it was named.
  const own = paths.filter(
    (path) =>
      !isExcludedRelativePath(path) &&
      !isForeign(path) &&
      (record.namedPaths?.has(path) || !record.watch?.others.has(path)),
  );
  const { projectRoot, files, skippedFiles } = checkpoint.before;
  // Skipped files are left out first: with no entry in `files`, an old file would be shown as
  // created.
  const found = await mapInBatches(
    own.filter((path) => !skippedFiles?.includes(path)),
    BATCH,
    (path) => liveChange(projectRoot, path, files[path]),
  );
  const changes = found.filter((change) => change !== undefined);
  if (changes.length === 0) return null;
  const { id, label, createdAt } = checkpoint;
  return {
    id,
    projectId,
    threadId,
    label,
    status: 'active',
    changes: changes.sort((a, b) => a.path.localeCompare(b.path)),
    createdAt,
  };
}

/**
 * Gives a test for paths that belong to another turn. If the running threads can't be looked up,
 * the claims are gathered with undefined in their place instead of failing the summary.
 */
async function foreignPaths(
  host: ChatEngine,
  checkpoints: TurnCheckpoints,
  record: SessionRecord,
  checkpoint: Parameters<TurnCheckpoints['foreignClaimedPathsForLive']>[0],
  sources: ReadonlyMap<string, readonly ToolSource[]>,
): Promise<(path: string) => boolean> {
  const [family, running] = await Promise.all([
    selfFamilyThreadIds(host, record.projectId, record.threadId),
    checkpoints.activeTurnThreadIds(record.projectId, record.projectPath).catch(() => undefined),
  ]);
  const live = liveForeignClaimedPaths(host, record, family, running);
  const { claimed, window } = await checkpoints.foreignClaimedPathsForLive(checkpoint, live, family);
  const hasNamed = (path: string): boolean =>
    record.preciseChangedPaths?.has(path) === true ||
    (record.namedPaths?.has(path) === true && hasWritten(sources.get(path)));
  // A precise claim of this turn, or a named path with a proven write, outweighs both kinds of
  // foreign claim. Without these, a path in `claimed` is foreign whatever sources it has, while
  // one in `window` is foreign only if this turn has no source for it.
  return (path) => !hasNamed(path) && (claimed.has(path) || (window.has(path) && !sources.get(path)?.length));
}

/** Nothing when the file is as it was before, or can't be read. */
export async function liveChange(
  root: string,
  path: string,
  before: CheckpointFile | undefined,
): Promise<CheckpointChangeSummary | undefined> {
  try {
    // Never follows a link out of the project, nor waits for a pipe.
    await using file = await open(join(root, path), constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK);
    const status = await file.stat();
    // The size is compared first, so only a file of unchanged length is read in full: 'old' turned
    // into 'longer' is 3 against 6 bytes and needs no hash.
    if (!status.isFile() || (before?.size === status.size && (await hashOf(file)) === before.hash)) return undefined;
    // Only the bytes that were read may be searched: the rest of the buffer is zeros, and a text
    // of 6 bytes would pass for binary. A zero byte beyond the first 8000 goes unnoticed.
    const { buffer, bytesRead } = await file.read(Buffer.alloc(BINARY_PROBE_BYTES), 0, BINARY_PROBE_BYTES, 0);
    const now = { path, binary: buffer.subarray(0, bytesRead).includes(0), afterSize: status.size };
    return before ? { ...now, kind: 'modified', beforeSize: before.size } : { ...now, kind: 'created' };
  } catch (error) {
    // Only a file that existed before and is now missing counts as deleted. One that was made and
    // removed within the turn gives nothing, as does a link or a file that may not be read.
    return before && errorCode(error) === 'ENOENT'
      ? { path, kind: 'deleted', binary: false, beforeSize: before.size }
      : undefined;
  }
}

/** Piece by piece: the file may be larger than the memory. */
async function hashOf(file: FileHandle): Promise<string> {
  const hash = createHash('sha256');
  // The handle must stay open, since the caller goes on to read the first bytes from it and closes
  // it itself.
  for await (const piece of file.createReadStream({ start: 0, autoClose: false })) hash.update(piece);
  return hash.digest('hex');
}
