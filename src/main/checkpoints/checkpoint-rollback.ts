import { compareText } from '../../lib/compare-text.ts';
import { dirname, resolve } from 'node:path';
import type {
  CheckpointChange,
  CheckpointFile,
  CheckpointFileDiff,
  CheckpointSnapshot,
  TurnCheckpoint,
} from '../../lib/types/checkpoint.ts';
import { CHANGED_SINCE } from '../../lib/types/turn-undo.ts';
import { errorText } from '../../lib/error-text.ts';
import { systemFailuresInWords } from '../../lib/failure-words.ts';
import type { RestoreProgress, Standing } from '../git/change-tracking-service.ts';
import { CheckpointSafetyError } from '../git/checkpoint-errors.ts';
import { isBinary } from '../git/file-capture.ts';
import { stagedVersionsOf, unstage } from '../git/staged-versions.ts';
import { bringBackStash } from '../git/used-stashes.ts';
import { getScopeRootPath } from '../base/config-root.ts';
import { isInside } from '../base/contained-path.ts';
import { mayStillRun } from '../base/process-exists.ts';
import { isFolder } from '../base/stored-files.ts';
import type { CheckpointStore, RestoreUnderWay } from './checkpoint-store.ts';
import { assertId, fileAt, isSameFile } from '../database/checkpoint-summary.ts';
import { decodeDiffWindow } from './diff-window.ts';

const MAX_DIFF_WINDOW_BYTES = 262_144;
const DIFF_WINDOW_CONTEXT_BYTES = 8_192;
const TOO_LARGE = 'it was too large to be recorded';
const IN_ITS_WAY = 'something else stands in its way';

/** To which end of a turn its files go: an undo leads to `before`, a redo to `after`. */
export type Side = 'before' | 'after';

/** Takes what can't go back, and why. */
type Leave = (path: string, reason: string) => void;

/** Goes on with what an app was undoing or redoing when it ended, or when a full disk kept it from noting that it had. */
export async function finishRestores(store: CheckpointStore): Promise<void> {
  const ends = await Promise.allSettled(
    (await store.restoresUnderWay()).map(({ projectId, turnId }) =>
      store.withBlobLock(projectId, () => finishRestore(store, turnId)),
    ),
  );
  for (const end of ends) if (end.status === 'rejected') throw end.reason;
}

async function finishRestore(store: CheckpointStore, turnId: string): Promise<void> {
  const left = (await store.restoresUnderWay()).find((each) => each.turnId === turnId);
  if (!left || isAtWork(left)) return;
  const { projectId, threadId, paths, side } = left;
  const record = await store.get(projectId, threadId, turnId);
  if (!record) return store.forgetRestore(turnId);
  // It may lie on a disk that is not there now.
  if (!(await isFolder(record.before.projectRoot)) || !store.claimRestore(left)) return;
  const begun = new Set(paths);
  await restore(
    store,
    record,
    record.changes.filter(({ path }) => begun.has(path)),
    side,
    () => {},
  );
}

/** One of this process would have ended by now. */
function isAtWork({ pid, at }: RestoreUnderWay): boolean {
  return pid !== process.pid && mayStillRun(pid, at);
}

export function afterRestore(record: TurnCheckpoint, side: Side, restored: ReadonlySet<string>): TurnCheckpoint {
  const { changes, status, rolledBackPaths: earlier = [] } = record;
  if (side === 'after') {
    const rolledBackPaths = earlier.filter((path) => !restored.has(path));
    const ended = rolledBackPaths.length === 0 ? 'completed' : 'rolled_back';
    return { ...record, rolledBackPaths, status: status === 'active' ? 'active' : ended };
  }
  const undone = new Set([...earlier, ...restored]);
  const isWhole = changes.every(({ path }) => undone.has(path));
  return {
    ...record,
    rolledBackPaths: [...undone].toSorted(compareText),
    rolledBackAt: Date.now(),
    // A turn that was opened again goes on.
    ...(isWhole && status !== 'active' && { status: 'rolled_back' }),
  };
}

export async function requireRecord(
  store: CheckpointStore,
  projectId: string,
  threadId: string,
  turnId: string,
): Promise<TurnCheckpoint> {
  assertId(projectId);
  assertId(threadId);
  return store.require(projectId, threadId, turnId);
}

type Ways = [from: CheckpointFile | undefined, to: CheckpointFile | undefined];

/** Where a change begins and ends on the way to one side of its turn. */
export function waysOf({ replaced = {} }: TurnCheckpoint, { path, before, after }: CheckpointChange, side: Side): Ways {
  const instead = Object.hasOwn(replaced, path) ? replaced[path] : undefined;
  const ends = {
    before: instead?.before === undefined ? before : (instead.before ?? undefined),
    after: instead?.after === undefined ? after : (instead.after ?? undefined),
  };
  return side === 'before' ? [ends.after, ends.before] : [ends.before, ends.after];
}

/** The same with the rights that a file has now, unless the turn changed those itself: a program that syncs it may set others. */
export function withRightsNow([from, to]: Ways, now: Standing): Ways {
  if (typeof now !== 'object' || now.mode === undefined || !from || (to && from.mode !== to.mode)) return [from, to];
  const { mode } = now;
  return [{ ...from, mode }, to && { ...to, mode }];
}

/** A folder where a file was has taken its place: the file is gone. */
export const isAt = (now: Standing, file: CheckpointFile | undefined): boolean =>
  typeof now === 'string' ? now !== 'other' && !file : file !== undefined && isSameFile(now, file);

/** Why a file can't go to the other side of its turn, as far as it tells by itself. */
export function refusalOf(
  { kind, before, after }: CheckpointChange,
  now: Standing,
  [from, to]: Ways,
): string | undefined {
  if (kind === 'modified' && !(before && after)) return TOO_LARGE;
  if (isAt(now, from) || isAt(now, to)) return undefined;
  return now === 'folder' || now === 'other' ? IN_ITS_WAY : CHANGED_SINCE;
}

/** Brings the changed files to one side of the turn. One that is as neither side left it is left alone. */
export async function restore(
  store: CheckpointStore,
  record: TurnCheckpoint,
  changes: readonly CheckpointChange[],
  side: Side,
  leave: Leave,
): Promise<void> {
  const { projectId } = record;
  const projectRoot = await requireFolder(record);
  const tracker = store.tracker(projectId);
  const present: Record<string, CheckpointFile> = Object.create(null);
  const wanted: Record<string, CheckpointFile> = Object.create(null);
  const restored = new Set<string>();
  const replaced = { ...record.replaced };
  const comparedAt = Date.now();
  const found = await tracker.describe(
    projectRoot,
    changes.map((change) => waysOf(record, change, side)[0] ?? { path: change.path }),
  );
  for (const [index, change] of changes.entries()) {
    const { path } = change;
    const now = found[index] ?? 'absent';
    const recorded = waysOf(record, change, side);
    const ways = withRightsNow(recorded, now);
    const target = ways[1];
    const refusal = refusalOf(change, now, ways);
    if (refusal) leave(path, refusal);
    // So it may lie there since a restore that the app did not live to finish.
    else if (isAt(now, target)) restored.add(path);
    else {
      if (typeof now === 'object') present[path] = now;
      if (target) wanted[path] = target;
      // It comes again with the rights that it had last.
      else if (typeof now === 'object' && !isAt(now, recorded[0]))
        replaced[path] = { ...replaced[path], [side === 'before' ? 'after' : 'before']: now };
    }
  }

  const moving = Object.keys({ ...present, ...wanted });
  if (restored.size === 0 && moving.length === 0) return store.forgetRestore(record.id);
  const at = (files: Record<string, CheckpointFile>): CheckpointSnapshot => ({
    id: record.id,
    projectRoot,
    createdAt: Date.now(),
    files,
  });
  const { id: turnId, threadId } = record;
  const paths = changes.map(({ path }) => path);
  const progress: RestoreProgress = {
    comparedAt,
    folders: record.folders,
    begin: () => store.noteRestore({ projectId, threadId, turnId, side, paths, pid: process.pid, at: Date.now() }),
    restored(path, file) {
      restored.add(path);
      store.userRestores.note(projectRoot, path, file);
      const target = wanted[path];
      // From another disk, a large file comes back as a new one.
      if (file && target && !isSameFile(file, target)) replaced[path] = { ...replaced[path], [side]: file };
    },
    refused: (path, error) => leave(path, reasonOf(error)),
  };
  const ended = () => {
    for (const change of changes) if (restored.has(change.path)) forgetReplaced(replaced, side, change);
    return afterRestore({ ...record, replaced }, side, restored);
  };
  // The next commit would take in what is undone.
  const staged =
    side === 'before' ? await stagedVersionsOf(projectRoot, moving, (path) => !wanted[path]).catch(() => []) : [];
  try {
    if (side === 'before') await tracker.restoreBefore(at(wanted), at(present), undefined, progress);
    else await tracker.restoreAfter(at(present), at(wanted), undefined, progress);
  } catch (error) {
    // What was put back before the failure must not count as a change of the user's.
    if (restored.size > 0) await store.saveRestored(ended(), side, restored);
    else await store.forgetRestore(turnId);
    throw error;
  }
  await unstage(
    projectRoot,
    staged.filter((path) => restored.has(path)),
  ).catch(() => undefined);
  const { stash } = record.before.git ?? {};
  if (side === 'before' && stash) await bringBackStash(projectRoot, stash, restored).catch(() => undefined);
  await store.saveRestored(ended(), side, restored);
  await store.keepUserRestores(projectId, projectRoot);
}

/** What the user had made of a file is theirs again once it is back there, and goes only where they ask for that anew. */
function forgetReplaced(
  replaced: NonNullable<TurnCheckpoint['replaced']>,
  side: Side,
  { path, [side]: own }: CheckpointChange,
): void {
  const instead = Object.hasOwn(replaced, path) ? replaced[path] : undefined;
  const version = instead?.[side];
  if (version === undefined || version?.unkept || version?.hash === own?.hash) return;
  replaced[path] = { ...instead, [side]: undefined };
}

/** As it stands behind the name of the file. */
export function reasonOf(error: unknown): string {
  if (error instanceof CheckpointSafetyError) return IN_ITS_WAY;
  const text = systemFailuresInWords(errorText(error));
  return text.startsWith('Checkpoint blob is unavailable') ? 'its content is not kept any more' : text;
}

/** The folder that the turn worked in. */
export async function requireFolder({ projectId, before: { projectRoot } }: TurnCheckpoint): Promise<string> {
  if (!(await isFolder(projectRoot))) throw new Error(goneFolder(projectId, projectRoot));
  return projectRoot;
}

/** Once it is gone, the app has merged or removed it, and it never comes back. */
export const isWorkTree = (projectId: string, folder: string): boolean =>
  dirname(folder) === dirname(getScopeRootPath(projectId, 'any'));

function goneFolder(projectId: string, folder: string): string {
  if (!isWorkTree(projectId, folder))
    return (
      `The folder ${folder} is not there, so nothing was changed. ` +
      'Bring it back, or say in the project’s settings where it is now, then try again.'
    );
  return (
    'This turn worked in a work tree that is gone: its scope was merged or removed. Nothing was changed. ' +
    'Merged changes are in the project now: revert the merge with git, or ask an agent there to take them back.'
  );
}

export async function getFileDiff(
  store: CheckpointStore,
  projectId: string,
  threadId: string,
  turnId: string,
  path: string,
): Promise<CheckpointFileDiff> {
  const record = await requireRecord(store, projectId, threadId, turnId);
  const change = record.changes.find((entry) => entry.path === path);
  // One that was opened again still has what it had changed by its first end.
  if (!change || record.status === 'active') return getLiveFileDiff(store, projectId, threadId, turnId, path);
  const { kind, before, after } = change;
  if ([before, after].some((file) => file?.unkept === 'large')) return { path, kind, binary: false, truncated: true };
  if ((before ?? after)?.binary) return { path, kind, binary: true, truncated: false };
  const tracker = store.tracker(projectId);
  const [earlier, later] = await Promise.all([before, after].map(async (file) => file && tracker.readBlob(file.hash)));
  if ((before && !earlier) || (after && !later))
    return { path, kind, binary: false, truncated: false, contentUnavailable: true };
  return {
    path,
    kind,
    binary: false,
    ...decodeDiffWindow(earlier, later, MAX_DIFF_WINDOW_BYTES, DIFF_WINDOW_CONTEXT_BYTES),
  };
}

/** A file of the turn in flight, from how the turn found it to how it is now. */
export async function getLiveFileDiff(
  store: CheckpointStore,
  projectId: string,
  threadId: string,
  turnId: string,
  path: string,
): Promise<CheckpointFileDiff> {
  const record = await requireRecord(store, projectId, threadId, turnId);
  if (record.status !== 'active') throw new Error(`Turn checkpoint is no longer active: ${turnId}`);
  const root = resolve(record.before.projectRoot);
  if (!isInside(root, resolve(root, path))) throw new Error(`Path is outside this checkpoint's project: ${path}`);
  const before = fileAt(record.before, path);
  const tracker = store.tracker(projectId);
  const earlier = before && (await tracker.readBlob(before.hash));
  const content = await tracker.readPath(root, path);
  const later = typeof content === 'string' ? undefined : content;
  const kind = before ? (later ? 'modified' : 'deleted') : 'created';
  if (before && !earlier) return { path, kind, binary: false, truncated: false, contentUnavailable: true };
  if (later && isBinary(later)) return { path, kind, binary: true, truncated: false };
  return {
    path,
    kind,
    binary: false,
    ...decodeDiffWindow(earlier, later, MAX_DIFF_WINDOW_BYTES, DIFF_WINDOW_CONTEXT_BYTES),
  };
}
