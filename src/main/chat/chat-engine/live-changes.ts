/*
 * Compares the files a running turn is thought to have changed with their state in the turn's
 * checkpoint. The candidate paths come from the session record; those that belong to other threads
 * or that the user touched are taken out, and the rest are read from disk in batches. The result
 * is null as soon as there is no running turn, no checkpoint, no candidate or no real difference.
 * Nothing is stored, so each request reads the files again.
 */
import { createHash } from 'node:crypto';
import { constants } from 'node:fs';
import { open } from 'node:fs/promises';
import { join } from 'node:path';
import { mapInBatches } from '../../../lib/work-queue.ts';
import type { CheckpointChangeSummary, CheckpointFile, ToolSource, TurnCheckpointSummary } from '../../../lib/types/checkpoint.ts';
import type { SessionRecord } from '../../../lib/types/session.ts';
import { errorCode } from '../../storage/config-files.ts';
import type { ChatEngine } from './chat-engine.ts';
import type { TurnCheckpoints } from './engine-services.ts';

const MAX_LIVE_PATHS = 200;
const BATCH = 8;
/**
 * A file counts as binary when a zero byte is among its first 8000 bytes; one that comes later
 * goes unnoticed.
 */
const BINARY_PROBE_BYTES = 8000;

/** What the running turn of a thread has changed so far, computed when asked; nothing while no change is its own. */
export async function activeTurnChangeSummary(host: ChatEngine, projectId: string, threadId: string): Promise<TurnCheckpointSummary | null> {
  const { checkpointManager: checkpoints, sessionRegistry } = host;
  const record = [...sessionRegistry.values()].find((each) => each.projectId === projectId && each.threadId === threadId && each.activeTurnId !== undefined);
  if (!record || !checkpoints) return null;
  const sources = record.changeSources ?? new Map<string, ToolSource[]>();
  // A path known from both places is taken once. Sorting before the cut makes it repeatable: of
  // 250 paths the same first 200 are looked at on every call.
  const paths = [...new Set([...record.changedPaths ?? [], ...sources.keys()])].sort().slice(0, MAX_LIVE_PATHS);
  if (paths.length === 0) return null;
  const checkpoint = await checkpoints.getActive(projectId, threadId, paths);
  if (!checkpoint) return null;

  const isForeign = await foreignPaths(host, checkpoints, record, checkpoint, sources);
  const own = paths.filter((path) => !isForeign(path) && !record.userTouchedPaths?.has(path));
  const { projectRoot, files, skippedFiles } = checkpoint.before;
  // Skipped files are taken out first: with no entry in `files`, liveChange would report such a
  // file as created although it was there before.
  const found = await mapInBatches(own.filter((path) => !skippedFiles?.includes(path)), BATCH, (path) => liveChange(projectRoot, path, files[path]));
  const changes = found.flatMap((change): CheckpointChangeSummary[] => {
    // The sources are attached only when there is at least one, and as a copy, so the caller can't
    // alter the session's own list.
    const by = change && sources.get(change.path);
    return change ? [{ ...change, ...(by?.length && { sources: [...by] }) }] : [];
  });
  if (changes.length === 0) return null;
  const { id, label, createdAt } = checkpoint;
  return { id, projectId, threadId, label, status: 'active', changes: changes.sort((a, b) => a.path.localeCompare(b.path)), createdAt };
}

async function foreignPaths(
  host: ChatEngine, checkpoints: TurnCheckpoints, record: SessionRecord, checkpoint: Parameters<TurnCheckpoints['foreignClaimedPathsForLive']>[0],
  sources: ReadonlyMap<string, readonly ToolSource[]>,
): Promise<(path: string) => boolean> {
  const connectivity = host.units['runtime-connectivity'];
  // If the running threads can't be listed, undefined is passed on and the summary is still made.
  const [family, running] = await Promise.all([
    connectivity.selfFamilyThreadIds(record.projectId, record.threadId),
    checkpoints.activeTurnThreadIds(record.projectId).catch(() => undefined),
  ]);
  const live = connectivity.liveForeignClaimedPaths(record, family, running);
  const { claimed, window } = await checkpoints.foreignClaimedPathsForLive(checkpoint, live, family);
  // A precisely recorded path is never foreign. Otherwise a claimed path is foreign even when a
  // tool of this turn names it, while one that is only in the window is foreign just when no tool
  // source names it.
  return (path) => !record.preciseChangedPaths?.has(path) && (claimed.has(path) || (window.has(path) && !sources.get(path)?.length));
}

/** Nothing when the file is as it was before, or can't be read. */
export async function liveChange(root: string, path: string, before: CheckpointFile | undefined): Promise<CheckpointChangeSummary | undefined> {
  const content = await readFileNow(join(root, path));
  if (content === 'unreadable') return undefined;
  // A file that is gone and was not there before yields undefined: made and removed within the
  // turn, it is no change.
  if (content === 'absent') return before && { path, kind: 'deleted', binary: false, beforeSize: before.size };
  const now = { path, binary: content.subarray(0, BINARY_PROBE_BYTES).includes(0), afterSize: content.length };
  if (!before) return { ...now, kind: 'created' };
  // Equal hashes mean that the file was rewritten with the same content or changed back.
  if (createHash('sha256').update(content).digest('hex') === before.hash) return undefined;
  return { ...now, kind: 'modified', beforeSize: before.size };
}

/** Never follows a link out of the project, nor waits for a pipe. */
async function readFileNow(path: string): Promise<Buffer | 'absent' | 'unreadable'> {
  try {
    // O_NOFOLLOW makes the open fail when the path itself ends in a link, and O_NONBLOCK lets the
    // open of a pipe return at once, after which isFile turns it away. Both cases end as
    // 'unreadable'.
    await using file = await open(path, constants.O_RDONLY | constants.O_NOFOLLOW | constants.O_NONBLOCK);
    return (await file.stat()).isFile() ? await file.readFile() : 'unreadable';
  } catch (error) {
    // Only a missing file counts as absent. Any other error, such as a denied permission, must not
    // be shown as a deletion.
    return errorCode(error) === 'ENOENT' ? 'absent' : 'unreadable';
  }
}
