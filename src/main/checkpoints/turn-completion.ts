import { compareText } from '../../lib/compare-text.ts';
import { basename, dirname, join } from 'node:path';
import { normalizedToolName } from '../../lib/conversation/tool-names.ts';
import type {
  ChangeSourceRef,
  CheckpointChange,
  CheckpointSnapshot,
  NotKept,
  ToolSource,
  TurnCheckpoint,
} from '../../lib/types/checkpoint.ts';
import type { Row } from '../../lib/types/database.ts';
import { mapConcurrent } from '../../lib/async/work-queue.ts';
import { withoutAbsent } from '../../lib/without-absent.ts';
import type { CompleteTurnOptions, LiveForeignClaims, TurnEnd } from './turn-checkpoints.ts';
import { canonicalPath } from '../base/contained-path.ts';
import { isExcludedRelativePath } from '../git/change-tracking-service.ts';
import { committedContent, pulledSince, switchedSince } from '../git/engine/moved-files.ts';
import { describeContent } from '../git/file-capture.ts';
import { statusOf } from '../git/file-status.ts';
import { breakdownOf } from './change-breakdown.ts';
import { followClock, timeHere } from './disk-clock.ts';
import { COMMAND_LEEWAY_MS, isOthersWork, maySwitch, timeOfFile } from './file-authors.ts';
import { baselineOf, cutToChanges } from './checkpoint-record.ts';
import { ABANDONED_CHECKPOINT_SCAN_LIMIT } from './checkpoint-store.ts';
import type { CheckpointStore } from './checkpoint-store.ts';
import {
  assertId,
  boundCheckpointFailure,
  fileAt,
  isFolderPath,
  isSameFile,
  parseCheckpoint,
  sourcesOfPath,
  uncoveredTest,
} from '../database/checkpoint-summary.ts';
import { calculateLineStats, captureWarning } from './line-stats.ts';
import { isHeld, keepHeld, letGo } from './held-files.ts';
import { pathIn, WORKS_AROUND } from './nested-folders.ts';
import { movedIn, partKept, writtenUnseen } from './not-kept.ts';
import {
  evidenceOfChanges,
  hasWritten,
  MAX_SOURCES_PER_PATH,
  timesGoneOn,
  transcriptWriteEvidence,
} from './transcript-evidence.ts';
import { UNBOUNDED_MUTATING_TOOLS } from '../../lib/conversation/tool-names.ts';
import { withSaved } from './saved-meanwhile.ts';
import { changedFolders, isOlderFolder, withoutSubmodules } from './turn-folders.ts';
import { LAST_WORK_MS } from './turn-pulse.ts';
import { withMoved, withMovedFiles } from './user-restores.ts';

const FOREIGN_CHECKPOINT_SCAN_LIMIT = 20_000;
/** A turn of another thread that never ended may still have written this long after it began. */
const ORPHANED_TURN_GRACE_MS = 1_800_000;
/** No turn runs longer, so older records need not be read for the time they ended. */
export const LONGEST_TURN_MS = 7 * 86_400_000;
/** Each step of an agent is a message, and a turn may go on for a day. */
const MAX_TRANSCRIPT_ROWS = 10_000;
/**
 * The turns that may have gone on at a time or later in one folder. Assistants work in the folders of projects, too, and the same
 * path in another work tree is another file, so no project tells. An index finds the young ones: the others are not read.
 */
const SINCE = `r.rowid IN (SELECT rowid FROM turn_checkpoints WHERE created_at >= ? - ${LONGEST_TURN_MS})`;
export const SINCE_IN_FOLDER = `${SINCE} AND json_extract(r.data, '$.before.projectRoot') = ?`;
export const SINCE_AROUND_FOLDER = `${SINCE} AND ${WORKS_AROUND}`;
/** More files are read faster with all others of their folder, most of which are known. */
const MOST_READ_ALONE = 100;
const MOST_GIT_READS = 8;

/** What other threads hold in the project during a turn. Each path with its time. */
export interface ForeignClaims {
  /** Proven to be theirs. */
  claimed: Map<string, number>;
  /** They saw these move during a shell command. */
  window: Map<string, number>;
  /** On a finished card of theirs, without proof. */
  borrowed: Map<string, number>;
  /** A turn of theirs had to leave them to nobody. */
  contested: Map<string, number>;
}

export function completeTurn(store: CheckpointStore, request: TurnEnd): Promise<TurnCheckpoint> {
  const { projectId, threadId, turnId } = request;
  assertId(projectId);
  assertId(threadId);
  const ended = store.withBlobLock(projectId, async () => {
    const running = await store.require(projectId, threadId, turnId);
    if (running.status !== 'active') {
      // Several may report one end. What the turn found is not known any more, so all files would seem to be its own.
      await store.releaseTurn(running);
      return running;
    }
    const record = await store.saveCaptured(
      projectId,
      () => finish(store, running, request),
      (ended) => store.saveEnded(ended),
    );
    store.knownFiles.saveSoon(projectId, () => store.tracker(projectId).knownFiles());
    const { projectRoot } = record.before;
    if ((await store.turnsAround(projectRoot)).length === 0) store.userRestores.forget(projectRoot);
    await store.removeLeftOpenings(projectId);
    return record;
  });
  // Behind whoever waits for the end of the turn.
  const prepare = () => {
    const state = store.settled.of(threadId, turnId)?.after;
    if (state) store.openings.prepare(projectId, state.files);
  };
  ended.then(
    () => setTimeout(prepare).unref(),
    () => undefined,
  );
  return ended;
}

export async function finish(
  store: CheckpointStore,
  running: TurnCheckpoint,
  request: TurnEnd,
): Promise<TurnCheckpoint> {
  const { projectId, projectPath, status, failure, stopReason } = request;
  const tracker = store.tracker(projectId);
  followClock(running.before);
  const { git, filesKeptApart: isLost } = running.before;
  const wasHere = tracker.membersOf(running.before);
  const after = await tracker.snapshot(projectPath, {
    includeGitMetadata: git !== undefined,
    ...(!isLost && { since: running.before }),
  });
  // Without the files it found, only what the turn was credited with before can be told from the rest.
  const opening = isLost ? baselineOf(running, after) : await withUserChanges(store, projectId, running.before, after);
  const blobs = store.blobs(projectId);
  const saved = store.userRestores.stillSaved(running.before.projectRoot, request.options?.saved);
  const { found, lost } = await withSaved(blobs, running, opening, after, { ...request.options, saved });
  const differenceFrom = (before: CheckpointSnapshot) =>
    withoutSubmodules(
      running.before,
      tracker
        .calculateChanges(before, after)
        .filter((change) => !isExcludedRelativePath(change.path) && !isOlderFolder(before, change)),
    );
  const changed = await differenceFrom(found);
  const options = request.options ?? (await storedAttribution(store, running, changed));
  const evidence = new TurnEvidence(running, options);
  const attribution = await attributionOf(store, running, options);
  const last = store.settled.of(running.threadId, running.id);
  const before = last?.unproven ? await withEarlierAttempt(store, running, found, last.unproven, evidence) : found;
  const difference = before === found ? changed : await differenceFrom(before);
  const doubtful = last?.doubtfulPaths;
  const { others, switched } = await othersPaths(running, after, difference, options);
  // Where the turn was first, somebody has only gone on with its work.
  const wasFirst = (path: string) =>
    options.authors?.own.has(path) === true &&
    !switched.has(path) &&
    (saved.get(path)?.isShared ?? !(saved.has(path) || options.authors.others.has(path)));
  const { claimed, window, borrowed, contested: leftToNobody } = attribution.foreign;
  const isTheirs = (path: string) => claimed.has(path) || borrowed.has(path);
  const credited: CheckpointChange[] = [];
  const contested: NotKept[] = [];
  for (const change of difference) {
    const { path } = change;
    const isNamed = evidence.isNamed(path) || (evidence.names(change) && !isByItself(running.before, change));
    const isOwn = isNamed || evidence.wasCredited(path) || !others.has(path) || wasFirst(path);
    if (!isOwn || (doubtful?.has(path) && !evidence.claims(change))) continue;
    if (keepChange(change, evidence, attribution)) credited.push(change);
    else if ((attribution.contested || leftToNobody.has(path)) && !evidence.excluded.has(path) && !isTheirs(path))
      contested.push({ path, kind: change.kind, reason: 'contested' });
  }
  // Its first end has left these to nobody. It may go on after that for another file alone.
  const decided = new Set([...credited, ...contested].map(({ path }) => path));
  contested.push(...(running.contested ?? []).filter(({ path }) => !decided.has(path) && !isTheirs(path)));
  const kept = withMovedByOthers(difference, credited, after, (change) => evidence.names(change));
  const unattributed = difference.length - kept.length;
  if (attribution.contested) kept.push(...(await provenChanges(store, before, difference, evidence, request)));
  const shared = kept.map(({ path }) => path).filter((path) => claimed.has(path) || window.has(path));
  const unnamed = kept
    .filter(
      (change) =>
        !isEmptyFolder(change) &&
        // What its earlier end had named is no less so now.
        (!(evidence.names(change) || evidence.wasCredited(change.path) || options.helpersPaths?.has(change.path)) ||
          others.has(change.path) ||
          options.laterPaths?.has(change.path) ||
          lost.has(change.path) ||
          running.unnamedPaths?.includes(change.path)),
    )
    .map(({ path }) => path);
  const lostVersions = unnamed.filter((path) => lost.has(path));
  const undone = stillUndone(running, difference);
  const { kept: changes, notKept } = partKept(
    [...kept, ...undone].toSorted((left, right) => compareText(left.path, right.path)),
    before.unavailableFiles,
    (hash) => isHeld(blobs, hash),
  );
  keepHeld(blobs, changes);
  // The end of a turn may be seen only while another one runs.
  if ((await store.activeTurnThreadIds(projectId)).isSubsetOf(new Set([running.threadId])))
    letGo(blobs, git === undefined && !request.options?.leavesWork);
  notKept.push(...writtenUnseen(before, evidence.provenPaths(), (path) => evidence.isPrecise(path)));
  // What an earlier attempt lost is not in the files that this one found.
  const told = new Set(notKept.map(({ path }) => path));
  notKept.push(...(running.notKept ?? []).filter(({ path }) => !told.has(path)));
  const folders = changedFolders(before, changes);
  const moved = movedIn(running, before, changes, wasHere);
  const { stats: lineStats, unavailablePaths } = await calculateLineStats(tracker, changes);
  const warning = captureWarning([
    ...unavailablePaths,
    ...(after.unavailableFiles?.filter((path) => changes.some((change) => change.path === path)) ?? []),
  ]);
  const text = [failure, warning].filter(Boolean).join(' ');

  const { id, threadId, sourceMessageId, label, createdAt, rolledBackAt } = running;
  const record: TurnCheckpoint = withoutAbsent({
    id,
    projectId,
    threadId,
    sourceMessageId,
    label,
    status,
    before,
    after,
    changes,
    ...provenanceOf(changes, evidence),
    lineStats,
    breakdown: breakdownOf(changes, lineStats),
    folders: folders.length > 0 ? folders : undefined,
    changeFilterApplied: true,
    unattributedChanges: unattributed || undefined,
    sharedPaths: shared.length > 0 ? shared : undefined,
    unnamedPaths: unnamed.length > 0 ? unnamed : undefined,
    lostVersions: lostVersions.length > 0 ? lostVersions : undefined,
    movedIn: moved.length > 0 ? moved : undefined,
    contested: contested.length > 0 ? contested : undefined,
    notKept: notKept.length > 0 ? notKept : undefined,
    createdAt,
    completedAt: running.completedAt ?? Math.max(Date.now(), createdAt),
    stopReason,
    failure: text === '' ? undefined : boundCheckpointFailure(text),
    ...(undone.length > 0 && {
      rolledBackAt,
      rolledBackPaths: undone.map(({ path }) => path),
      undoneBefore: running.undoneBefore,
      replaced: replacedAt(running, undone),
    }),
  });
  // A record that could not be stored is finished once more.
  const replaced = store.settled.keep(threadId, {
    turnId: id,
    before,
    after,
    goesOn: request.options?.goesOn,
    ...(doubtful && { doubtfulPaths: doubtful }),
    // Whoever saw this end leaves nothing more in doubt.
    unproven: request.options
      ? last?.unproven
      : difference.filter((change) => !kept.includes(change) && !evidence.excluded.has(change.path)),
  });
  if (replaced !== undefined && replaced !== id) store.openings.remove(projectId, replaced);
  // When others are credited with everything, the record still keeps what it would take to find the turn's own again.
  return cutToChanges(record, changes.length > 0 ? changes : difference);
}

/** Nobody loses anything with one. */
const isEmptyFolder = ({ path, before, after }: CheckpointChange): boolean =>
  isFolderPath(path) && !(before ?? after)?.unkept;

/** Whether something has come or gone in a folder that a tool has named, and not with that folder. */
const isByItself = ({ projectRoot, createdAt }: CheckpointSnapshot, { path, kind }: CheckpointChange): boolean =>
  kind === 'deleted'
    ? timeOfFile(join(projectRoot, dirname(path))) !== undefined
    : (timeOfFile(join(projectRoot, path)) ?? 0) >= createdAt;

/**
 * The user may have moved an older file to a place of the turn's, whose undo would leave nothing of it. So it goes back to where it
 * lay, too; where something else lies by now, it stays, unless a tool has named it.
 */
function withMovedByOthers(
  difference: readonly CheckpointChange[],
  kept: readonly CheckpointChange[],
  after: CheckpointSnapshot,
  isNamed: (change: CheckpointChange) => boolean,
): CheckpointChange[] {
  const paths = new Set(kept.map(({ path }) => path));
  const older = new Set(difference.flatMap(({ before }) => (before?.size ? before.hash : [])));
  const goes = new Set(kept.flatMap((change) => change.after?.hash ?? [])).intersection(older);
  for (const { before } of kept) if (before) goes.delete(before.hash);
  if (goes.size === 0) return [...kept];
  for (const [path, { hash }] of Object.entries(after.files)) if (!paths.has(path)) goes.delete(hash);
  const back = difference.filter(
    ({ path, kind, before }) => kind === 'deleted' && !paths.has(path) && before && goes.has(before.hash),
  );
  for (const { before } of back) if (before) goes.delete(before.hash);
  return [...kept.filter((change) => !goes.has(change.after?.hash ?? '') || isNamed(change)), ...back];
}

/** What somebody else has changed meanwhile, whether or not the turn did so, too. */
async function othersPaths(
  { before: { projectRoot, git, createdAt: since }, changes }: TurnCheckpoint,
  after: CheckpointSnapshot,
  difference: readonly CheckpointChange[],
  { authors }: CompleteTurnOptions,
): Promise<{ others: ReadonlySet<string>; switched: ReadonlySet<string> }> {
  if (!authors) return { others: new Set(), switched: new Set() };
  const earlier = new Set(changes.map(({ path }) => path));
  const others = difference.filter((change) => isOthersWork(projectRoot, change, authors, earlier.has(change.path)));
  const switched =
    git?.head && git.head !== after.git?.head
      ? await switchedSince(
          projectRoot,
          { head: git.head, since },
          (at) => !maySwitch(authors.runs.values(), at),
        ).catch(() => [])
      : [];
  return { others: new Set([...others.map(({ path }) => path), ...switched]), switched: new Set(switched) };
}

/**
 * With what an attempt that was cut off had changed without proof, as on a full disk. Where the turn goes on with such a file,
 * and no other thread worked on it, an undo goes back to before that attempt, and not to half a file.
 */
async function withEarlierAttempt(
  store: CheckpointStore,
  { threadId }: TurnCheckpoint,
  before: CheckpointSnapshot,
  unproven: readonly CheckpointChange[],
  evidence: TurnEvidence,
): Promise<CheckpointSnapshot> {
  const proven = unproven.filter(
    ({ path, after }) => evidence.isPrecise(path) && fileAt(before, path)?.hash === after?.hash,
  );
  if (proven.length === 0) return before;
  const others = await store.queryRows<{ path: string }>(
    `SELECT DISTINCT json_extract(entry.value, '$.path') AS path FROM turn_checkpoints r, json_each(r.data, '$.changes') entry
     WHERE r.thread_id <> ? AND ${SINCE_IN_FOLDER} AND coalesce(json_extract(r.data, '$.completedAt'), ?) >= ?`,
    [threadId, before.createdAt, before.projectRoot, before.createdAt, before.createdAt],
    0,
  );
  const foreign = new Set(others.map(({ path }) => path));
  return baselineOf({ before, changes: proven.filter(({ path }) => !foreign.has(path)) }, before);
}

/** For a turn whose end nobody saw: what its stored conversation and the records of other threads tell. */
async function storedAttribution(
  store: CheckpointStore,
  turn: TurnCheckpoint,
  difference: readonly CheckpointChange[],
): Promise<CompleteTurnOptions> {
  const { projectId, threadId, before, completedAt } = turn;
  const [family, running, transcript, lastSeen = completedAt && completedAt - LAST_WORK_MS] = await Promise.all([
    store.queryRows<{ id: string }>(FAMILY, [threadId], 0),
    store.activeTurnThreadIds(projectId, before.projectRoot),
    readTranscript(store, threadId, before.createdAt),
    store.lastSeenRunning(turn),
  ]);
  const ownThreadIds = new Set(family.map(({ id }) => id));
  const rivals = [
    ...running,
    ...(lastSeen === undefined ? [] : await threadsSettledSince(store, before.projectRoot, lastSeen)),
  ];
  const paths = new Set(difference.map(({ path }) => path));
  const changeSources = evidenceOfChanges(before.projectRoot, transcript, paths);
  const isLater = (path: string, time: number) => changedAfter(join(before.projectRoot, path), time);
  const later = lastSeen === undefined ? [] : [...paths].filter((path) => isLater(path, lastSeen + LAST_WORK_MS));
  const since = [...timesGoneOn(before.projectRoot, transcript, paths)].flatMap(([path, time]) =>
    isLater(path, time + COMMAND_LEEWAY_MS) ? path : [],
  );
  return {
    changeSources,
    laterPaths: new Set([...later, ...since]),
    evidencedPaths: new Set(transcriptWriteEvidence(before.projectRoot, transcript).keys()),
    ownThreadIds,
    contestedDiff: rivals.some((id) => !ownThreadIds.has(id)),
    precisePaths: new Set(
      [...changeSources].filter(([, sources]) => sources.some(isPreciseSource)).map(([path]) => path),
    ),
    excludedPaths: new Set(later.filter((path) => !changeSources.has(path))),
  };
}

/** Those whose turns ran until the same end of the app are settled one after another, and each may have written a file. */
async function threadsSettledSince(store: CheckpointStore, projectRoot: string, time: number): Promise<string[]> {
  const rows = await store.queryRows<{ thread_id: string }>(
    `SELECT DISTINCT thread_id FROM turn_checkpoints r
     WHERE ${SINCE_IN_FOLDER} AND json_extract(data, '$.completedAt') >= ?`,
    [time, projectRoot, time],
    0,
  );
  return rows.map(({ thread_id: id }) => id);
}

function changedAfter(path: string, time: number): boolean {
  const status = statusOf(path);
  // Disks tell parts of a millisecond, our clock doesn't.
  return status !== undefined && Math.floor(timeHere(status, Math.max(status.mtimeMs, status.ctimeMs))) > time;
}

/** The input of such a tool names the files it writes; a command may have written others. */
function isPreciseSource({ tool }: ToolSource): boolean {
  return !UNBOUNDED_MUTATING_TOOLS.has(normalizedToolName(tool));
}

/** What the user undid before the turn was opened again can be redone after it, too. */
function stillUndone(
  { changes, rolledBackPaths = [] }: TurnCheckpoint,
  difference: readonly CheckpointChange[],
): CheckpointChange[] {
  return changes.filter(
    ({ path }) => rolledBackPaths.includes(path) && !difference.some((change) => change.path === path),
  );
}

/** The user's own versions that an undo has replaced: the way back leads to them. */
function replacedAt({ replaced }: TurnCheckpoint, undone: readonly CheckpointChange[]): TurnCheckpoint['replaced'] {
  const paths = new Set(undone.map(({ path }) => path));
  return replaced && Object.fromEntries(Object.entries(replaced).filter(([path]) => paths.has(path)));
}

/** What proves that the turn itself wrote a path. */
class TurnEvidence {
  readonly excluded: ReadonlySet<string>;
  readonly #running: TurnCheckpoint;
  readonly #options: CompleteTurnOptions;
  readonly #recorded: ReadonlySet<string>;
  readonly #newFolders = new Map<string, boolean>();
  #byName: Map<string, [path: string, sources: readonly ToolSource[]][]> | undefined;

  constructor(running: TurnCheckpoint, options: CompleteTurnOptions) {
    this.#running = running;
    this.#options = options;
    this.excluded = options.excludedPaths ?? new Set();
    // A continued or reopened turn was credited with these before.
    this.#recorded = new Set(running.changes.map(({ path }) => path));
  }

  sourcesOf(path: string): ToolSource[] {
    const sources = new Map(
      [...(sourcesOfPath(this.#running, path) ?? []), ...(this.#options.changeSources?.get(path) ?? [])].map(
        (source) => [source.toolPartId, source],
      ),
    );
    return [...sources.values()].slice(-MAX_SOURCES_PER_PATH);
  }

  /** Also of the calls that had brought the file to where another one of the turn moved it from. */
  historyOf(path: string): ToolSource[] {
    const own = this.sourcesOf(path);
    const isOwn = ({ toolPartId }: ToolSource): boolean => own.some((source) => source.toolPartId === toolPartId);
    if (!own.some(({ command = '' }) => /\bmv\b/.test(command))) return own;
    this.#byName ??= Map.groupBy(this.#options.changeSources ?? [], ([place]) => basename(place));
    const earlier = (this.#byName.get(basename(path)) ?? []).flatMap(([, sources]) =>
      sources.some(isOwn) ? sources.filter((source) => !isOwn(source)) : [],
    );
    return [...earlier, ...own].slice(-MAX_SOURCES_PER_PATH);
  }

  isPrecise(path: string): boolean {
    return (
      this.#options.precisePaths?.has(path) === true ||
      (sourcesOfPath(this.#running, path)?.some(isPreciseSource) ?? false)
    );
  }

  wasCredited(path: string): boolean {
    return this.#recorded.has(path);
  }

  claims(change: CheckpointChange): boolean {
    return this.wasCredited(change.path) || this.#proves(change.path) || this.names(change);
  }

  /** A tool named the file, or the folder that it took away or made with all that lies in it. */
  names({ path, kind }: CheckpointChange): boolean {
    if (this.isNamed(path)) return true;
    if (kind === 'modified') return false;
    for (let folder = dirname(path); folder !== '.'; folder = dirname(folder))
      if (this.isNamed(folder)) return kind === 'deleted' || this.#isNew(folder);
    return false;
  }

  /** A tool that was refused has named it as well. */
  wrote(change: CheckpointChange): boolean {
    return this.isPrecise(change.path) || (this.names(change) && hasWritten(this.sourcesOf(change.path)));
  }

  isNamed(path: string): boolean {
    return this.#options.evidencedPaths?.has(path) === true || this.isPrecise(path);
  }

  #isNew(folder: string): boolean {
    const known = this.#newFolders.get(folder);
    if (known !== undefined) return known;
    const isNew = !Object.keys(this.#running.before.files).some((path) => path.startsWith(`${folder}/`));
    this.#newFolders.set(folder, isNew);
    return isNew;
  }

  #proves(path: string): boolean {
    return this.isNamed(path) || this.sourcesOf(path).length > 0;
  }

  provenPaths(): Set<string> {
    const { changeSources, evidencedPaths, precisePaths } = this.#options;
    return new Set(
      [...(changeSources?.keys() ?? []), ...(evidencedPaths ?? []), ...(precisePaths ?? [])].filter((path) =>
        this.#proves(path),
      ),
    );
  }
}

interface Attribution {
  /** Others worked in the folder at the same time. */
  contested: boolean;
  foreign: ForeignClaims;
}

async function attributionOf(
  store: CheckpointStore,
  running: TurnCheckpoint,
  options: CompleteTurnOptions,
): Promise<Attribution> {
  const foreign = await foreignClaimedPaths(store, running, options);
  const contested =
    options.contestedDiff === true ||
    (await overlappingForeignThreadIds(store, running, Date.now(), options.ownThreadIds)).length > 0;
  return { contested, foreign };
}

function keepChange(change: CheckpointChange, evidence: TurnEvidence, { contested, foreign }: Attribution): boolean {
  const { path } = change;
  if (evidence.excluded.has(path)) return false;
  if (contested && !evidence.claims(change)) return false;
  // Both may have written it, and then it is on both cards.
  if (foreign.claimed.has(path) && !evidence.wrote(change)) return false;
  return (
    evidence.claims(change) || ![foreign.window, foreign.borrowed, foreign.contested].some((paths) => paths.has(path))
  );
}

/** Files the turn wrote although the comparison of the whole folder leaves them out, such as ignored ones. */
async function provenChanges(
  store: CheckpointStore,
  before: CheckpointSnapshot,
  difference: readonly CheckpointChange[],
  evidence: TurnEvidence,
  { projectId, projectPath }: TurnEnd,
): Promise<CheckpointChange[]> {
  const compared = new Set(difference.map(({ path }) => path));
  const existed = uncoveredTest(before);
  const changes: CheckpointChange[] = [];
  for (const path of evidence.provenPaths()) {
    const earlier = fileAt(before, path);
    if (
      compared.has(path) ||
      evidence.excluded.has(path) ||
      (!earlier && (existed(path) || before.skippedFiles?.includes(path)))
    )
      continue;
    const now = await store
      .tracker(projectId)
      .capturePath(projectPath, path)
      .catch(() => undefined);
    if (now && !(earlier && isSameFile(now, earlier)))
      changes.push({ path, kind: earlier ? 'modified' : 'created', ...(earlier && { before: earlier }), after: now });
  }
  return changes;
}

function provenanceOf(
  changes: readonly CheckpointChange[],
  evidence: TurnEvidence,
): Pick<TurnCheckpoint, 'toolSources' | 'changeSourceRefs'> {
  const sources = changes.map(({ path }) => [path, evidence.historyOf(path)] as const);
  return {
    toolSources: Object.fromEntries(sources.flatMap(([, list]) => list).map((source) => [source.toolPartId, source])),
    changeSourceRefs: Object.fromEntries(sources.map(([path, list]) => [path, list.map(referenceTo)])),
  };
}

export function referenceTo({ toolPartId, verification, window }: ToolSource): ChangeSourceRef {
  return { toolPartId, verification, ...(window && { window }) };
}

/** A thread and all that work for it. */
export const FAMILY = `WITH RECURSIVE family (id) AS (VALUES (?)
  UNION SELECT threads.id FROM threads JOIN family ON threads.coordinator_thread_id = family.id) SELECT id FROM family`;

/** For whom a thread works, and for whom that one does. */
const LEADS = `WITH RECURSIVE leads (id) AS (SELECT coordinator_thread_id FROM threads WHERE id = ?
  UNION SELECT threads.coordinator_thread_id FROM threads JOIN leads ON threads.id = leads.id) SELECT id FROM leads WHERE id IS NOT NULL`;

/** What turns have changed that ended since: with proof, on records that know none, and last what they had to leave to nobody. */
const ENDED_MEANWHILE = `WITH ended AS MATERIALIZED (
    SELECT thread_id, json_extract(data, '$.before.projectRoot') AS folder, json_extract(data, '$.completedAt') AS completed_at, data
    FROM turn_checkpoints r WHERE thread_id <> ? AND ${SINCE_AROUND_FOLDER}
      AND json_extract(data, '$.status') IN ('completed', 'failed', 'interrupted') AND json_extract(data, '$.completedAt') >= ?)
  SELECT thread_id, folder, completed_at, entry.key AS path, json_array_length(entry.value) AS sources,
    EXISTS (SELECT 1 FROM json_each(entry.value) WHERE json_extract(value, '$.verification') = 'tool-target-and-content') AS named
  FROM ended, json_each(data, '$.changeSourceRefs') entry
  UNION ALL SELECT thread_id, folder, completed_at, json_extract(entry.value, '$.path'), 0, 0
  FROM ended, json_each(data, '$.changes') entry WHERE json_type(data, '$.changeSourceRefs') IS NULL
  UNION ALL SELECT thread_id, folder, completed_at, json_extract(entry.value, '$.path'), NULL, 0
  FROM ended, json_each(data, '$.contested') entry`;

type ForeignOptions = Pick<CompleteTurnOptions, 'foreignPrecisePaths' | 'foreignWindowPaths' | 'ownThreadIds'>;

export async function foreignClaimedPaths(
  store: CheckpointStore,
  { id, threadId, before }: TurnCheckpoint,
  { foreignPrecisePaths, foreignWindowPaths, ownThreadIds }: ForeignOptions = {},
): Promise<ForeignClaims> {
  // What others had written before, the turn has found so.
  const since = [...(foreignPrecisePaths ?? [])].filter(([, at]) => at >= before.createdAt);
  const claimed = new Map([...(await store.keptForeignClaims(id)), ...since]);
  const borrowed = new Map<string, number>();
  const contested = new Map<string, number>();
  const rows = await store.queryRows(
    ENDED_MEANWHILE,
    [threadId, before.createdAt, before.projectRoot, before.createdAt],
    FOREIGN_CHECKPOINT_SCAN_LIMIT,
  );
  const leads = new Set((await store.queryRows(LEADS, [threadId], 0)).map(({ id }) => id));
  for (const { thread_id: thread, folder, completed_at: completedAt, path: each, sources, named } of rows) {
    const path = pathIn(before.projectRoot, String(folder), String(each));
    // What no tool has named in a part of the folder, or around it, both may have done.
    const isKnown = named || folder === before.projectRoot;
    if (path === undefined || !isKnown || ownThreadIds?.has(String(thread))) continue;
    const at = typeof completedAt === 'number' ? completedAt : before.createdAt;
    // What a lead saw change during a command of its own may be the work of this very thread.
    if (Number(sources) > 0 && (named || !leads.has(thread))) claimed.set(path, at);
    else (sources === null ? contested : borrowed).set(path, at);
  }
  return { claimed, window: new Map(foreignWindowPaths), borrowed, contested };
}

/** The same of a turn that still runs. */
export function foreignClaimedPathsForLive(
  store: CheckpointStore,
  record: TurnCheckpoint,
  { claimed, window }: LiveForeignClaims,
  ownThreadIds?: ReadonlySet<string>,
): Promise<ForeignClaims> {
  return foreignClaimedPaths(store, record, {
    foreignPrecisePaths: claimed,
    foreignWindowPaths: window,
    ...(ownThreadIds && { ownThreadIds }),
  });
}

/** Threads whose turn began about then and never ended: a session that died leaves its files, but no ledger row. */
export async function overlappingForeignThreadIds(
  store: CheckpointStore,
  { threadId, before }: TurnCheckpoint,
  endedAt: number,
  ownThreadIds?: ReadonlySet<string>,
): Promise<string[]> {
  const rows = await store.queryRows(
    `SELECT thread_id FROM turn_checkpoints r WHERE thread_id <> ? AND created_at BETWEEN ? AND ? AND ${SINCE_IN_FOLDER}
       AND json_extract(data, '$.completedAt') IS NULL`,
    [threadId, before.createdAt - ORPHANED_TURN_GRACE_MS, endedAt, before.createdAt, before.projectRoot],
    ABANDONED_CHECKPOINT_SCAN_LIMIT,
  );
  return [
    ...new Set(rows.flatMap(({ thread_id: id }) => (typeof id === 'string' && !ownThreadIds?.has(id) ? [id] : []))),
  ];
}

async function runningOpening(
  store: CheckpointStore,
  projectId: string,
  snapshotId: string,
): Promise<CheckpointSnapshot | undefined> {
  const [row] = await store.queryRows<{ data: string }>(
    `SELECT data FROM turn_checkpoints WHERE turn_id IN (SELECT turn_id FROM active_turns WHERE project_id = ?) AND json_extract(data, '$.before.id') = ?`,
    [projectId, snapshotId],
    1,
  );
  return row && parseCheckpoint(row.data).before;
}

/** For changes that are reported after their turn ended: what the folder has changed since the turn began. */
export function changedPathsSince(
  store: CheckpointStore,
  projectId: string,
  projectPath: string,
  before: CheckpointSnapshot,
): Promise<string[]> {
  assertId(projectId);
  return store.withBlobLock(projectId, async () => {
    const opening = store.settled.opening(before.id) ?? (await runningOpening(store, projectId, before.id)) ?? before;
    const tracker = store.tracker(projectId);
    const now = await tracker.snapshot(projectPath, { includeGitMetadata: opening.git !== undefined, since: opening });
    return tracker
      .calculateChanges(await withUserChanges(store, projectId, opening, now), now)
      .map(({ path }) => path)
      .filter((path) => !isExcludedRelativePath(path));
  });
}

/** What a turn found, with what the user changed since. Of a pull in a terminal only git knows. */
async function withUserChanges(
  store: CheckpointStore,
  projectId: string,
  opening: CheckpointSnapshot,
  now: CheckpointSnapshot,
): Promise<CheckpointSnapshot> {
  const { projectRoot, git, createdAt: since } = opening;
  const head = git?.head;
  if (!head || head === now.git?.head) return store.userRestores.applyTo(opening, now);
  const pulled = await pulledSince(projectRoot, { head, since }).catch(() => ({ paths: [], edited: [] }));
  for (const path of pulled.paths) store.userRestores.note(projectRoot, path, now.files[path]);
  const found = store.userRestores.applyTo(opening, now);
  const brought = await mapConcurrent(pulled.edited, MOST_GIT_READS, async ([path, commit]) => {
    const [earlier, content] = await Promise.all([
      committedContent(projectRoot, head, path),
      committedContent(projectRoot, commit, path),
    ]);
    const file = found.files[path];
    // What was in no commit then would be lost with the undo.
    if (!content || file?.hash !== (earlier && describeContent(earlier).hash)) return [];
    const described = describeContent(content);
    await store.blobs(projectId).put(described.hash, content);
    return [[path, { ...(file ?? now.files[path]), path, ...described }] as const];
  });
  return { ...found, files: { ...found.files, ...Object.fromEntries(brought.flat()) } };
}

/** The files are as the user wants them now, whoever works in the folder. */
export function noteUserChanges(
  store: CheckpointStore,
  projectId: string,
  projectPath: string,
  paths: readonly string[],
): Promise<void> {
  assertId(projectId);
  return store.withBlobLock(projectId, async () => {
    const root = await canonicalPath(projectPath);
    const tracker = store.tracker(projectId);
    const all =
      paths.length > MOST_READ_ALONE ? (await tracker.snapshot(root, { includeGitMetadata: true })).files : undefined;
    for (const path of paths)
      store.userRestores.note(root, path, all ? all[path] : await tracker.capturePath(root, path));
    await store.keepUserRestores(projectId, root);
  });
}

/** The user has moved a file or a folder. What the turns that run there have changed in it is still their work. */
export function noteUserMove(
  store: CheckpointStore,
  projectId: string,
  projectPath: string,
  from: string,
  to: string,
): Promise<void> {
  assertId(projectId);
  return store.withBlobLock(projectId, async () => {
    const root = await canonicalPath(projectPath);
    await store.changeOpenings(root, (before) => {
      const [own, next] = [from, to].map((path) => pathIn(before.projectRoot, root, path));
      return own && next ? withMoved(before, own, next) : before.files;
    });
    store.userRestores.move(root, from, to);
  });
}

/**
 * The same of files that others have moved beside one turn: only the turn that did it may have that on its card. Answers the
 * new places of those that the turn had found.
 */
export function noteMoves(
  store: CheckpointStore,
  projectId: string,
  projectPath: string,
  threadId: string,
  moves: ReadonlyMap<string, string>,
  since: number,
): Promise<string[]> {
  assertId(projectId);
  return store.withBlobLock(projectId, async () => {
    const root = await canonicalPath(projectPath);
    let found: string[] = [];
    // What was moved in the app is noted already. Another file may lie in its old place by now.
    const unknown = new Map(
      [...moves].filter(([path, from]) => store.userRestores.placeSince(root, from, since) !== path),
    );
    const change = ({ files }: CheckpointSnapshot) => {
      const next = withMovedFiles(files, unknown);
      found = [...moves.keys()].filter((path) => next[path]);
      return next;
    };
    const isNoted = await store.changeOpenings(root, change, threadId);
    if (isNoted) store.userRestores.moveFiles(root, unknown);
    return isNoted ? found : [];
  });
}

/** What the stored conversation proves the running turn wrote. */
export async function runningTurnEvidence(
  store: CheckpointStore,
  projectId: string,
  threadId: string,
  projectPath: string,
): Promise<ReadonlyMap<string, readonly ToolSource[]>> {
  const record = await store.getActive(projectId, threadId);
  return record
    ? transcriptWriteEvidence(projectPath, await readTranscript(store, threadId, record.before.createdAt))
    : new Map();
}

/** The answers of a stretch of a conversation, newest first, without what was said and what tools answered: that may be huge. */
export function readTranscript(
  store: Pick<CheckpointStore, 'queryRows'>,
  threadId: string,
  from: number,
  to = Number.MAX_SAFE_INTEGER,
): Promise<Row[]> {
  return store.queryRows(
    `SELECT CASE WHEN json_valid(parts) THEN (
         SELECT json_group_array(json(CASE type WHEN 'object' THEN json_remove(value, '$.text', '$.state.output', '$.state.metadata') END))
         FROM json_each(parts)) END AS parts, created_at
       FROM agent_messages WHERE thread_id = ? AND role = 'assistant' AND created_at BETWEEN ? AND ? ORDER BY created_at DESC, id DESC`,
    [threadId, from, to],
    MAX_TRANSCRIPT_ROWS,
  );
}
