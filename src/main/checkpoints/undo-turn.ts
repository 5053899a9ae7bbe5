import { sep } from 'node:path';
import type { CheckpointChange, CheckpointFile, TurnCheckpoint } from '../../lib/types/checkpoint.ts';
import {
  canGoAnyway,
  CHANGED_SINCE,
  GONE_SINCE,
  type LeftFile,
  NOT_KEPT,
  NOT_UNDONE,
  RENAMED_SINCE,
  type UndoOutcome,
  type UndoPlan,
  type UndoRequest,
  WRITTEN_ON,
} from '../../lib/types/turn-undo.ts';
import {
  afterRestore,
  isAt,
  reasonOf,
  refusalOf,
  requireFolder,
  requireRecord,
  restore,
  waysOf,
  withRightsNow,
  type Side,
} from './checkpoint-rollback.ts';
import type { CheckpointStore } from './checkpoint-store.ts';
import { ABSENT, kindAt, readStatuses, savedAt } from '../git/file-status.ts';
import { branchesWithCommit, commitLeftBehind, conflictsAt, submodulesMovedSince } from '../git/project-listing.ts';
import type { ChangeTrackingService, Standing } from '../git/change-tracking-service.ts';
import type { RestoreStep } from '../git/project-restore.ts';
import { leaveMovedLines, withOtherPlaces } from './moved-lines.ts';
import { movedSince, renamedSince } from './moved-since.ts';
import { findMoved, mayHoldLost } from './not-kept.ts';
import { withoutOlderFiles } from './older-files.ts';
import { SINCE_AROUND_FOLDER, SINCE_IN_FOLDER } from './turn-completion.ts';

// All that a message led to is one turn to people. It is recorded in parts, one for each time that the agent was at work.

type TurnToMove = [projectId: string, threadId: string, turnId: string, side: Side, request?: UndoRequest];

const PERHAPS_ANOTHERS = 'another thread was at work, too, and may have written there';
const PERHAPS_WRITTEN = 'it may hold all that is left of what you had written there';
const MOVED = 'moved or renamed since';
const CONFLICT_IS_OVER = 'only the conflict that was solved there would come back';
const PERHAPS_DELETED = 'deleted, perhaps by another thread';

/** What an undo or a redo would do now. */
export function planUndo(store: CheckpointStore, ...turn: TurnToMove): Promise<UndoPlan> {
  const [projectId, , , side, { paths } = {}] = turn;
  return store.withBlobLock(projectId, async () => {
    const { parts, ready, left, missing, standing } = await lookAt(store, ...turn);
    const { projectRoot: folder, createdAt: began = 0 } = parts.at(-1)?.before ?? {};
    const tracker = store.tracker(projectId);
    const ofReady = (found: (part: TurnCheckpoint) => readonly string[] | undefined) =>
      side === 'before'
        ? [...new Set(parts.flatMap((part) => found(part) ?? []))].filter((path) => ready.has(path))
        : [];
    const shared = ofReady(({ sharedPaths }) => sharedPaths);
    const unnamed = ofReady(({ unnamedPaths }) => unnamedPaths);
    const doubtful = new Map([...shared, ...unnamed].map((path) => [path, { path, reason: PERHAPS_ANOTHERS }]));
    const sure = new Map([...ready].filter(([path]) => !doubtful.has(path)));
    await leaveMovedLines(parts, side, sure, doubtful, standing, (hash) => tracker.readBlob(hash), paths);
    return {
      paths: [...ready.keys()],
      sure: [...sure.keys()],
      left: [...left.values()],
      missing: missing.filter((path) => ready.has(path)),
      shared,
      others: await othersAtWork(store, parts, shared),
      unnamed,
      lostVersions: ofReady(({ lostVersions }) => lostVersions),
      committedTo: side === 'before' ? await committedTo(parts, [...ready.keys()]) : [],
      leftBehind: side === 'before' && !paths ? await leftBehind(parts) : '',
      movedSubmodules: side === 'before' && folder ? await submodulesMovedSince(folder, [...ready.keys()], began) : [],
      notKept: side === 'before' && !paths ? parts.flatMap(({ notKept = [] }) => notKept) : [],
    };
  });
}

async function committedTo(parts: readonly TurnCheckpoint[], paths: readonly string[]): Promise<string[]> {
  const { projectRoot = '', git } = parts.at(-1)?.before ?? {};
  // The commit may be gone, and the repository too.
  return git && paths.length > 0 ? branchesWithCommit(projectRoot, git.head, paths).catch(() => []) : [];
}

async function leftBehind(parts: readonly TurnCheckpoint[]): Promise<string> {
  const { projectRoot = '', git } = parts.at(-1)?.before ?? {};
  return git?.head ? commitLeftBehind(projectRoot, git.head).catch(() => '') : '';
}

/** Does what can be done, and answers what that was. */
export function undoTurn(store: CheckpointStore, ...turn: TurnToMove): Promise<UndoOutcome> {
  const [projectId, , , side, { anyway } = {}] = turn;
  return store.withBlobLock(projectId, async () => {
    const { parts, ready, left, back } = await lookAt(store, ...turn);
    // What an undo has brought back that the app did not live to finish belongs to this one.
    for (const { turnId, paths } of await store.restoresUnderWay())
      if (parts.some(({ id }) => id === turnId)) for (const path of paths) back.delete(path);
    for (const part of parts) {
      const changes = openChanges(part, side, ready);
      if (changes.length === 0) continue;
      const found = side === 'before' ? withUndoneBefore(part, changes, back) : part;
      const record = anyway ? await withReplaced(store, found, changes, side) : found;
      await restore(store, record, changes, side, (path, reason) => {
        ready.delete(path);
        left.set(path, { path, reason: anyway && reason === CHANGED_SINCE ? NOT_KEPT : reason });
      });
    }
    const first = side === 'before' ? parts.at(-1) : parts[0];
    if (first && ready.size > 0)
      await tellOtherTurns(store, first, parts, [...ready.keys()]).catch((error: unknown) =>
        store.log.error('Other turns still list what was undone or done again:', error),
      );
    return { paths: [...ready.keys()], left: [...left.values()] };
  });
}

interface Look {
  /** In the order in which they go back, or come again. */
  parts: TurnCheckpoint[];
  /** Through all parts. */
  ready: Map<string, RestoreStep>;
  left: Map<string, LeftFile>;
  /** Files that an undo finds as it would leave them. */
  back: Set<string>;
  /** Those of them that it would delete, if they were still there. */
  missing: string[];
  /** As they are now. */
  standing: ReadonlyMap<string, CheckpointFile>;
}

async function lookAt(
  store: CheckpointStore,
  projectId: string,
  threadId: string,
  turnId: string,
  side: Side,
  { paths, anyway }: UndoRequest = {},
): Promise<Look> {
  const parts: TurnCheckpoint[] = [];
  const ready: Look['ready'] = new Map();
  const left: Look['left'] = new Map();
  const back: Look['back'] = new Set();
  const missing: string[] = [];
  const standing = new Map<string, CheckpointFile>();
  const tracker = store.tracker(projectId);
  const records = await partsOf(store, projectId, threadId, turnId, side);
  const read = (hash: string) => tracker.readBlob(hash);
  const lost = records.flatMap(({ notKept = [] }) => notKept);
  const own = records.flatMap((record) => record.changes);
  const open = records.map((record) => openChanges(record, side, undefined));
  const wanted = paths && (await withOtherPlaces(open, side, withJournals(own, paths), read));
  for (const stored of records) {
    const part = side === 'before' ? await withoutOlderFiles(store, stored, openChanges(stored, side, wanted)) : stored;
    if (part !== stored) await store.save(part);
    parts.push(part);
    const changes = openChanges(part, side, wanted);
    if (changes.length === 0) continue;
    const unnamed = new Set(wanted ? [] : part.unnamedPaths);
    const lostVersions = new Set(wanted ? [] : part.lostVersions);
    const movedFrom = findMoved(part);
    const root = await requireFolder(part);
    const found = await tracker.describe(
      root,
      changes.map((change) => waysOf(part, change, side)[0] ?? { path: change.path }),
    );
    const gone = () =>
      changes.flatMap((change, index) => (found[index] === 'absent' ? (waysOf(part, change, side)[0] ?? []) : []));
    let whereElse: Promise<string | undefined> | undefined;
    let moved: Promise<ReadonlySet<string>> | undefined;
    let renamed: Promise<ReadonlySet<string>> | undefined;
    const changed = () =>
      changes.flatMap((change, index) => {
        const [[then], now] = [waysOf(part, change, side), found[index]];
        return then && typeof now === 'object' && now.hash !== then.hash ? then : [];
      });
    for (const [index, change] of changes.entries()) {
      const { path } = change;
      if (left.has(path)) continue;
      const earlier = ready.get(path);
      const now = earlier ? (earlier.wanted ?? 'absent') : (found[index] ?? 'absent');
      if (!earlier && typeof now === 'object') standing.set(path, now);
      const ways = withRightsNow(waysOf(part, change, side), now);
      const refused = refusalOf(change, now, ways);
      const refusal = refused === CHANGED_SINCE && now === 'absent' ? GONE_SINCE : refused;
      const last =
        side === 'before' && typeof now === 'object'
          ? ((wanted ? undefined : lost.find((each) => mayHoldLost(change, each))?.path) ??
            // Who names a file wants back what it took the place of.
            (wanted && change.before ? undefined : movedFrom(change)))
          : undefined;
      const isBackAlready = side === 'before' && !earlier && !refusal && !isAt(now, ways[0]);
      if (isBackAlready) back.add(path);
      // An older part goes on from there.
      else back.delete(path);
      if (isBackAlready && !ways[1]) missing.push(path);
      const isRenamed = async () =>
        side === 'before' && !earlier && (await (renamed ??= renamedSince(tracker, part.before, changed()))).has(path);
      const reason =
        refusal === CHANGED_SINCE && unnamed.has(path)
          ? WRITTEN_ON
          : ((refusal === CHANGED_SINCE && (await isRenamed()) ? RENAMED_SINCE : refusal) ??
            (last ? `it may be all that is left of ${last}` : undefined) ??
            (side === 'before' && change.kind === 'created' && lostVersions.has(path) ? PERHAPS_WRITTEN : undefined) ??
            (isBackAlready ? await (whereElse ??= onOtherBranch(store, part)) : undefined) ??
            (isBackAlready && !ways[1] && (await (moved ??= movedSince(tracker, part.before, gone(), own))).has(path)
              ? MOVED
              : undefined) ??
            (side === 'after' && part.undoneBefore?.includes(path) && !isAt(now, ways[1]) ? NOT_UNDONE : undefined));
      if (reason && !(anyway && canGoAnyway({ path, reason }))) {
        ready.delete(path);
        left.set(path, { path, reason });
      } else {
        const present = earlier ? earlier.present : typeof now === 'object' ? now : undefined;
        ready.set(path, { path, present, wanted: ways[1] });
      }
    }
  }
  await leaveSolvedConflicts(store, { parts, ready, left }, side);
  // What stays may be in the way of others.
  for (let known = -1; known < left.size;) {
    known = left.size;
    await leaveHindered(tracker, { parts, ready, left }, side);
    await leaveMovedLines(parts, side, ready, left, standing, read, paths);
    leaveLastOfLarge({ parts, ready, left }, side);
  }
  if (side === 'before' && !wanted) {
    for (const { before, contested = [] } of records) {
      const paths = contested.map(({ path }) => path);
      const now = readStatuses(before.projectRoot, paths);
      for (const [index, path] of paths.entries())
        if (!ready.has(path) && !left.has(path))
          left.set(path, { path, reason: kindAt(now, index) === ABSENT ? PERHAPS_DELETED : PERHAPS_ANOTHERS });
    }
  }
  keepDatabasesWhole({ parts, ready, left }, side);
  return { parts, ready, left, back, missing, standing };
}

/** Known before anything goes: the only copy of what can't come back to its place may lie where the turn has moved it. */
async function leaveHindered(
  tracker: Pick<ChangeTrackingService, 'hindrances'>,
  { parts, ready, left }: Pick<Look, 'parts' | 'ready' | 'left'>,
  side: Side,
): Promise<void> {
  const open = parts.filter((part) => openChanges(part, side, ready).length > 0);
  // A thread may have gone on in another folder.
  for (const [root, there] of Map.groupBy(open, ({ before }) => before.projectRoot)) {
    const paths = new Set(there.flatMap((part) => openChanges(part, side, ready).map(({ path }) => path)));
    const steps = ready.values().filter(({ path }) => paths.has(path));
    for (const [path, error] of await tracker.hindrances(root, [...steps])) {
      ready.delete(path);
      left.set(path, { path, reason: reasonOf(error) });
    }
  }
}

/** Nobody has a copy of a large file: what is left of one lies where the turn has moved it, whoever has written into it since. */
function leaveLastOfLarge({ parts, ready, left }: Pick<Look, 'parts' | 'ready' | 'left'>, side: Side): void {
  const now = side === 'before' ? 'after' : 'before';
  const changes = parts.flatMap((part) => part.changes);
  const lost = new Map(
    changes.flatMap(({ path, [side]: file }) =>
      file?.unkept === 'large' && left.has(path) ? [[file.hash, path]] : [],
    ),
  );
  for (const { path, [now]: file, [side]: other } of lost.size > 0 ? changes : []) {
    const place = other ? undefined : lost.get(file?.hash ?? '');
    const known = left.get(path);
    if (place === undefined || !(known ? canGoAnyway(known) : ready.delete(path))) continue;
    left.set(path, { path, reason: `it may be all that is left of ${place}` });
  }
}

/** What git wrote into a file for a merge is of no use once that is committed, and the next commit would take it in. */
async function leaveSolvedConflicts(
  store: CheckpointStore,
  { parts, ready, left }: Pick<Look, 'parts' | 'ready' | 'left'>,
  side: Side,
): Promise<void> {
  const heads = new Map<string, string | null>();
  // The last part decides how a file will be.
  for (const { changes, [side]: end } of parts) {
    const conflicts = end?.git && conflictsAt(end.projectRoot, end.git);
    for (const { path } of changes) {
      if (end?.git && conflicts?.has(path)) heads.set(path, end.git.head);
      else heads.delete(path);
    }
  }
  const [part] = parts;
  if (!part || !heads.keys().some((path) => ready.has(path))) return;
  const now = await store.tracker(part.projectId).repositoryState(part.before.projectRoot);
  for (const [path, head] of heads)
    if (head !== now?.head && ready.delete(path)) left.set(path, { path, reason: CONFLICT_IS_OVER });
}

/** SQLite writes into these first, so a database and one of another time are a broken database. */
const JOURNAL = /-(?:wal|journal)$/;
const databaseOf = (path: string): string => path.replace(JOURNAL, '');

function keepDatabasesWhole({ parts, ready, left }: Pick<Look, 'parts' | 'ready' | 'left'>, side: Side): void {
  const { projectRoot: root = '', clockAhead = 0 } = parts[0]?.before ?? {};
  const ends = parts.map((part) => (side === 'before' ? part.completedAt : part.rolledBackAt) ?? 0);
  const since = Math.max(...ends) + clockAhead;
  // What the turn has changed for good doesn't go back with the rest.
  const lost = new Set(side === 'before' ? parts.flatMap(({ notKept = [] }) => notKept.map(({ path }) => path)) : []);
  const binary = ready.values().filter(({ present, wanted }) => (present ?? wanted)?.binary);
  const databases = [...new Set(binary.map(({ path }) => databaseOf(path)))].map((database) => [
    database,
    `${database}-wal`,
    `${database}-journal`,
  ]);
  const now = readStatuses(root, databases.flat());
  let index = 0;
  for (const files of databases) {
    const times = files.map(() => savedAt(now, index++));
    const changed = files.find(
      (path, each) => left.has(path) || (!ready.has(path) && (lost.has(path) || (times[each] ?? 0) > since)),
    );
    for (const path of changed === undefined ? [] : files)
      if (ready.delete(path)) left.set(path, { path, reason: `${changed} belongs to it and changed since` });
  }
}

/** Who has switched branches since has not undone what the turn left on the other one. */
async function onOtherBranch(
  store: CheckpointStore,
  { projectId, before, after }: TurnCheckpoint,
): Promise<string | undefined> {
  const branch = after?.git?.branch;
  const now = branch === undefined ? undefined : await store.tracker(projectId).repositoryState(before.projectRoot);
  return now?.head && now.branch !== branch ? `the turn worked on ${branch}` : undefined;
}

/**
 * A thread also lists what others have changed for it. What of that now stands as before its turn, or again as after it, is so there,
 * too. So is what the undo of another turn of this thread had found undone, and what has come back only now.
 */
async function tellOtherTurns(
  store: CheckpointStore,
  { projectId, threadId, createdAt, before }: TurnCheckpoint,
  parts: readonly TurnCheckpoint[],
  paths: readonly string[],
): Promise<void> {
  const rows = await store.queryRows<{ thread: string; id: string }>(
    `SELECT r.thread_id AS thread, r.turn_id AS id FROM turn_checkpoints r
     WHERE r.project_id = ? AND r.thread_id <> ? AND ${SINCE_IN_FOLDER} AND json_extract(r.data, '$.completedAt') >= ?
       AND json_extract(r.data, '$.status') <> 'active' AND EXISTS (SELECT 1 FROM json_each(r.data, '$.changes') entry
         WHERE json_extract(entry.value, '$.path') IN (SELECT value FROM json_each(?)))`,
    [projectId, threadId, createdAt, before.projectRoot, createdAt, JSON.stringify(paths)],
    0,
  );
  const own = await store.queryRows<{ id: string }>(
    `SELECT turn_id AS id FROM turn_checkpoints WHERE project_id = ? AND thread_id = ?
       AND json_array_length(data, '$.undoneBefore') > 0 AND json_extract(data, '$.before.projectRoot') = ?
       AND json_extract(data, '$.status') <> 'active' AND turn_id NOT IN (SELECT value FROM json_each(?))`,
    [projectId, threadId, before.projectRoot, JSON.stringify(parts.map(({ id }) => id))],
    0,
  );
  const moved = new Set(paths);
  for (const { thread, id } of [...rows, ...own.map(({ id }) => ({ thread: threadId, id }))]) {
    const record = await store.require(projectId, thread, id);
    const isOwn = thread === threadId;
    let next = record;
    for (const side of isOwn ? (['after'] as const) : (['before', 'after'] as const)) {
      const changes = openChanges(record, side, isOwn ? moved.intersection(new Set(record.undoneBefore)) : moved);
      const found = await store.tracker(projectId).describe(before.projectRoot, changes);
      const isThere = (change: CheckpointChange, now: Standing = 'absent') => {
        const [from, to] = withRightsNow(waysOf(record, change, side), now);
        return isAt(now, to) && !isAt(now, from);
      };
      const there = new Set(changes.filter((change, index) => isThere(change, found[index])).map(({ path }) => path));
      if (there.size === 0) continue;
      next = afterRestore(side === 'before' ? withUndoneBefore(next, changes, there) : next, side, there);
    }
    if (next !== record) await store.save(next);
  }
}

/** Those that have come to an end. */
async function partsOf(
  store: CheckpointStore,
  projectId: string,
  threadId: string,
  turnId: string,
  side: Side,
): Promise<TurnCheckpoint[]> {
  const named = await requireRecord(store, projectId, threadId, turnId);
  const others =
    named.sourceMessageId === undefined
      ? []
      : await store.queryRows<{ id: string }>(
          `SELECT turn_id AS id FROM turn_checkpoints
           WHERE project_id = ? AND thread_id = ? AND turn_id <> ? AND json_extract(data, '$.sourceMessageId') = ?`,
          [projectId, threadId, turnId, named.sourceMessageId],
          0,
        );
  const parts = [named, ...(await Promise.all(others.map(({ id }) => store.require(projectId, threadId, id))))]
    .filter(({ after }) => after)
    .toSorted((one, other) => other.createdAt - one.createdAt);
  if (parts.length === 0) throw new Error('Checkpoint has no completed after-state');
  return side === 'before' ? parts : parts.toReversed();
}

/** Those that have not gone to this side yet. */
function openChanges(
  { changes, rolledBackPaths }: TurnCheckpoint,
  side: Side,
  wanted: Pick<ReadonlySet<string>, 'has'> | undefined,
): CheckpointChange[] {
  const undone = new Set(rolledBackPaths);
  return changes.filter(({ path }) => undone.has(path) === (side === 'after') && (!wanted || wanted.has(path)));
}

/** What an undo did not take away, no redo brings unasked: it may lie elsewhere by now, or somebody wanted to be rid of it. */
function withUndoneBefore(
  part: TurnCheckpoint,
  changes: readonly CheckpointChange[],
  back: ReadonlySet<string>,
): TurnCheckpoint {
  const earlier = new Set(part.undoneBefore).intersection(new Set(part.rolledBackPaths));
  const found = changes.flatMap(({ path }) => (back.has(path) ? path : []));
  return { ...part, undoneBefore: [...earlier, ...found] };
}

/** Who takes back a database takes back its journal, too. */
function withJournals(changes: readonly CheckpointChange[], paths: readonly string[]): Set<string> {
  const databases = new Set(paths.map(databaseOf));
  return new Set([...paths, ...changes.flatMap(({ path }) => (databases.has(databaseOf(path)) ? path : []))]);
}

/** Keeps what stands where somebody changed a file since, and has the way back lead there, before it goes from its place. */
function withReplaced(
  store: CheckpointStore,
  part: TurnCheckpoint,
  changes: readonly CheckpointChange[],
  side: Side,
): Promise<TurnCheckpoint> {
  const { projectId } = part;
  const tracker = store.tracker(projectId);
  const look = async () => {
    const replaced = new Map(Object.entries(part.replaced ?? {}));
    const found = await tracker.describe(await requireFolder(part), changes);
    for (const [index, change] of changes.entries()) {
      const { path } = change;
      const now = found[index] ?? 'absent';
      if (
        now === 'other' ||
        now === 'folder' ||
        withRightsNow(waysOf(part, change, side), now).some((file) => isAt(now, file))
      )
        continue;
      const kept = typeof now === 'object' ? now : null;
      // Where there was no room for it, it stays.
      if (kept && !kept.unkept && !(await tracker.readBlob(kept.hash))) continue;
      replaced.set(path, { ...replaced.get(path), [side === 'before' ? 'after' : 'before']: kept });
    }
    return { ...part, replaced: Object.fromEntries(replaced) };
  };
  return store.saveCaptured(projectId, look, (record) => store.save(record));
}

/** The other threads that worked on these files since the turn began, by their titles. */
async function othersAtWork(
  store: CheckpointStore,
  parts: readonly TurnCheckpoint[],
  shared: readonly string[],
): Promise<string[]> {
  const [part] = parts;
  if (!part || shared.length === 0) return [];
  const { projectRoot } = part.before;
  const files = shared.map((path) => `${projectRoot}/${path}`.replaceAll('/', sep));
  const since = Math.min(...parts.map(({ createdAt }) => createdAt));
  const rows = await store.queryRows<{ title: string }>(
    `SELECT DISTINCT threads.title FROM turn_checkpoints r JOIN threads ON threads.id = r.thread_id, json_each(r.data, '$.changes') entry
     WHERE r.thread_id <> ? AND ${SINCE_AROUND_FOLDER} AND json_extract(r.data, '$.completedAt') >= ?
       AND replace(json_extract(r.data, '$.before.projectRoot') || '/' || json_extract(entry.value, '$.path'), '/', '${sep}')
         IN (SELECT value FROM json_each(?))`,
    [part.threadId, since, projectRoot, since, JSON.stringify(files)],
    0,
  );
  return rows.map(({ title }) => title);
}
