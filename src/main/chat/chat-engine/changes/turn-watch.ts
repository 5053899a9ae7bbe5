import { dirname, join } from 'node:path';
import { withTimeout } from '../../../../lib/async/timing.ts';
import { mapInBatches } from '../../../../lib/async/work-queue.ts';
import { bareToolName, isQuestionToolName, normalizedToolName } from '../../../../lib/conversation/tool-names.ts';
import type { SubagentPart, ToolPart } from '../../../../lib/types/agent-message.ts';
import type { ProjectFingerprint, SessionRecord, TurnWatch } from '../../../../lib/types/session.ts';
import { isRemoteVantleId } from '../../../../lib/vantles/vantle.ts';
import { CLOCK_STEP_MS } from '../../../checkpoints/disk-clock.ts';
import {
  COMMAND_LEEWAY_MS,
  HEARD_LATE_MS,
  mayHaveChanged,
  timeOfChange,
  timeOfFile,
} from '../../../checkpoints/file-authors.ts';
import { readSaved } from '../../../checkpoints/saved-meanwhile.ts';
import type { CompleteTurnOptions } from '../../../checkpoints/turn-checkpoints.ts';
import { boundsOfCall, projectFileOf, switchesBranch, toolWriteTargets } from '../../../checkpoints/write-targets.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { selfFamilyThreadIds } from './turn-claims.ts';
import { addSources } from './tool-write-evidence.ts';

const BATCH = 500;
/** Of what others save beside a turn, as who copies photos does. What a tool is about to write is kept in any case. */
const MOST_SAVED_BYTES = 64 * 1024 ** 2;
/** Later than this a change is no longer the turn's. */
export const LATE_CLAIM_WINDOW_MS = 10 * 60_000;
const READING_TOOLS = /^(?:read|readfile|view|viewfile)$/;
/** Somebody else may have saved a file while a command waited as long for the user's leave. */
const SOME_WAIT_MS = 1000;
const LONGEST_LOOK_MS = 3000;
/** Runs that no call tells of. */
const BACKGROUND = 'background ';

/** Of a turn that is over, while others run in its folder that began before its end. */
export interface EndedWatch extends Pick<SessionRecord, 'threadId' | 'projectPath' | 'namedPaths'> {
  watch: TurnWatch;
  endedAt: number;
}

/** Notes who may have changed the files of the turn's folder since they were looked at. */
export function watchTurn(host: ChatEngine, record: SessionRecord, since = Date.now()): void {
  if (isRemoteVantleId(record.activeTurnVantleId)) return;
  record.watch = {
    since,
    runs: new Map(),
    own: new Map(),
    others: new Set(),
    othersAt: new Map(),
    carried: new Set(),
    userTouchedPaths: new Map(),
    unnamed: new Set(),
    written: new Set(),
    saved: new Map(),
    unsaved: new Map(),
    brought: new Set(),
    isBlind: !ownToolsOf(host, record),
    // The turn has just found them so.
    look: look(host, record, true),
  };
  void followBackgroundWork(host, record, Date.now());
}

const ownToolsOf = (host: ChatEngine, { sessionId }: SessionRecord): readonly string[] | undefined =>
  host.units.turns.sessionDriver(sessionId)?.capabilities.ownTools;

/** When each tool of the turn runs, and what it may write. */
export function followRun(host: ChatEngine, record: SessionRecord, part: ToolPart | SubagentPart): void {
  const { watch, projectPath } = record;
  const { id, callID = id } = part;
  const known = watch?.runs.get(callID);
  if (!watch || known?.to !== undefined) return;
  const isTool = part.type === 'tool';
  const { status } = isTool ? part.state : part.activity;
  const isOver = status !== 'pending' && status !== 'running';
  const paths = isTool ? boundsOfCall(projectPath, part) : undefined;
  const isSeen = isTool
    ? isQuestionToolName(bareToolName(part.tool)) || ownToolsOf(host, record)?.includes(part.tool) === true
    : !part.activity.background;
  // Nobody knows when one ran that is told of only at its end.
  if (!isSeen || (isOver && !known && paths?.length !== 0)) goBlind(watch);
  const now = Date.now();
  if (isTool && READING_TOOLS.test(normalizedToolName(part.tool)))
    for (const value of Object.values(part.state.input))
      if (typeof value === 'string') noteRead(watch, projectFileOf(projectPath, value), known?.from ?? now);
  const hasFailed = status === 'error';
  const isOlder = (path: string) =>
    (timeOfFile(join(projectPath, path)) ?? Infinity) < (known?.from ?? 0) - CLOCK_STEP_MS;
  watch.runs.set(callID, {
    from: known?.from ?? now,
    ...(isOver && { to: now }),
    ...(hasFailed && { hasFailed }),
    ...(hasFailed && paths?.length && paths.every(isOlder) && { wroteNothing: true }),
    ...(paths ? { paths } : { switches: isTool && switchesBranch(part) }),
  });
  // One that failed or was refused has most often written nothing.
  for (const path of status === 'completed' ? (paths ?? []) : []) {
    watch.written.add(path);
    if (watch.unsaved.has(path)) watch.unsaved.set(path, true);
  }
  if (!isOver && !known?.paths?.length)
    noteEarlier(watch, projectPath, paths ?? (isTool ? toolWriteTargets(projectPath, part) : []));
}

function noteRead(watch: TurnWatch, path: string | undefined, at: number): void {
  if (path !== undefined) (watch.readAt ??= new Map()).set(path, at);
}

/** Whether somebody else has saved a file in this turn that its agent hasn't read since. It is told so once for each save. */
export function isSavedSinceRead({ watch, projectPath }: SessionRecord, path: string): boolean {
  const file = watch && projectFileOf(projectPath, path);
  if (!file) return false;
  const savedAt = Math.max(watch.userTouchedPaths.get(file) ?? 0, ...(watch.othersAt.get(file) ?? []));
  if (savedAt <= (watch.readAt?.get(file) ?? 0)) return false;
  noteRead(watch, file, Date.now());
  return true;
}

/** The same for an edit alone, before it is decided whether it gets leave. */
export function followEdit(host: ChatEngine, sessionId: string, callID = ''): void {
  const run = host.sessionRegistry.get(sessionId)?.watch?.runs.get(callID);
  if (run?.paths) void followAnswer(host, sessionId, callID, true);
}

/**
 * A call that has waited for the user's leave begins only now, or never: what has changed meanwhile is not its work. A command
 * must not begin before that is kept: nothing tells afterwards what stood in a file that it deletes.
 */
export async function followAnswer(
  host: ChatEngine,
  sessionId: string,
  callID: string | undefined,
  isAllowed: boolean,
): Promise<void> {
  const record = host.sessionRegistry.get(sessionId);
  const run = callID === undefined ? undefined : record?.watch?.runs.get(callID);
  if (!record?.watch || callID === undefined || !run || run.to !== undefined) return;
  const { watch } = record;
  const { runs, own, others, isBlind } = watch;
  runs.delete(callID);
  // A look as the call was announced took what had just changed for its work.
  for (const [path, at] of isBlind ? [] : own)
    if (mayHaveChanged([run], path, at) && !mayHaveChanged(runs.values(), path, at)) {
      own.delete(path);
      others.add(path);
    }
  if (run.paths) noteEarlier(watch, record.projectPath, run.paths, true);
  else void lookAround(host, record);
  if (isAllowed && !run.paths && run.from < Date.now() - SOME_WAIT_MS) {
    runs.set(callID, { ...run, from: Infinity });
    await withTimeout(Promise.resolve(watch.look), LONGEST_LOOK_MS, 'The project is large').catch(() => undefined);
    // It may have been stopped.
    if (runs.get(callID)?.to !== undefined) return;
  }
  const now = Date.now();
  runs.set(callID, { ...run, from: now, ...(!isAllowed && { to: now, wroteNothing: true }) });
}

/**
 * What a tool is about to write may hold somebody else's change, of which nothing tells afterwards. Only a tool that waits for
 * leave has surely not written yet: then an undo can go back to that change, unless it would leave earlier work of the turn.
 */
function noteEarlier(watch: TurnWatch, projectPath: string, paths: readonly string[] = [], waits = false): void {
  if (watch.isBlind) return;
  for (const path of paths) {
    const at = timeOfFile(join(projectPath, path));
    if (at === undefined || [watch.userTouchedPaths, watch.own].some((known) => known.get(path) === at)) continue;
    const isOlder = at < watch.since;
    // It has most often stood there all the time, and only its folder has changed.
    if (isOlder && !waits) continue;
    const cameAt = isOlder ? timeOfChange(projectPath, path, watch.since) : at;
    if (cameAt === undefined || mayHaveChanged(watch.runs.values(), path, cameAt)) continue;
    noteOthers(watch, path, cameAt);
    if (isOlder) keepArrived(watch, projectPath, path);
    else keepSaved(watch, projectPath, path, waits || isSettled(projectPath, path));
  }
}

/** Whether a file stands as it is for longer than a tool may have written before the app hears of it. */
function isSettled(projectPath: string, path: string): boolean {
  const at = timeOfFile(join(projectPath, path));
  return at !== undefined && at < Date.now() - COMMAND_LEEWAY_MS;
}

/** The user is about to save a file in the app. `running`: the turns that find it in their folder, by its path there. */
export function followUserSave(
  file: string,
  running: ReadonlyMap<SessionRecord, string>,
): (turn: SessionRecord, path: string) => void {
  const before = timeOfFile(file);
  const owned = new Map(Array.from(running, ([{ watch }, path]) => [watch, watch?.own.get(path)]));
  return ({ watch, projectPath }, path) => {
    const at = timeOfFile(file);
    if (!watch || at === undefined) return;
    const own = owned.get(watch);
    // Who looked at the files meanwhile took the save for the turn's work.
    if (own === undefined) watch.own.delete(path);
    else watch.own.set(path, own);
    // What a command that still runs had written there was saved with it.
    if (before !== undefined && before >= watch.since) sortChange(watch, path, before);
    watch.userTouchedPaths.set(path, at);
    keepSaved(watch, projectPath, path, true);
  };
}

/** A file that is older than the turn may have come there with its folder since. */
function keepArrived({ written, own, saved }: TurnWatch, projectPath: string, path: string): void {
  if (written.has(path) || own.has(path) || saved.has(path)) return;
  const arrived = readSaved(projectPath, path);
  if (arrived) saved.set(path, { ...arrived, isOlder: true });
}

/** `isTheirs`: nothing of it is what a tool of the turn writes now. */
function keepSaved(watch: TurnWatch, projectPath: string, path: string, isTheirs: boolean): void {
  const isFirst = !watch.written.has(path) && !watch.own.has(path);
  const kept = watch.saved.get(path);
  const saved = isTheirs ? readSaved(projectPath, path) : undefined;
  // The tool that is about to write may delete the file before the next look.
  if (saved && kept?.isFollowed) saved.isFollowed = true;
  if (saved && isFirst) {
    watch.saved.set(path, saved);
    watch.unsaved.delete(path);
    watch.others.delete(path);
  } else {
    if (saved && (!kept || kept.isShared)) watch.saved.set(path, { ...saved, isShared: true });
    watch.unsaved.set(path, watch.unsaved.get(path) ?? false);
    watch.others.add(path);
  }
}

/** What the commands since then have left running goes on writing for the turn, as does what earlier turns have left. */
export async function followBackgroundWork(
  { state }: ChatEngine,
  { sessionId, threadId, watch }: SessionRecord,
  since: number,
): Promise<void> {
  if (!watch) return;
  const at = Date.now();
  const commands = [...watch.runs.values()].filter(({ from, paths }) => !paths && from >= since - HEARD_LATE_MS);
  const left = await state.agentProcesses.leftBy(sessionId, threadId, commands, watch.since - LATE_CLAIM_WINDOW_MS);
  watch.leavesWork = left === 'work';
  const goesOn = left !== undefined;
  const [id, run] = [...watch.runs].find(([key, { to }]) => key.startsWith(BACKGROUND) && to === undefined) ?? [];
  if (!run && goesOn) watch.runs.set(BACKGROUND + at, { from: at });
  if (id !== undefined && run && !goesOn) watch.runs.set(id, { ...run, to: Date.now() });
}

export function goBlind(watch: TurnWatch): void {
  watch.isBlind = true;
  for (const path of watch.others) watch.own.set(path, Date.now());
  watch.others.clear();
}

/** Looks at the files, and sorts what changed since the last look. */
export function lookAround(
  host: ChatEngine,
  record: SessionRecord,
  reuseRecent = false,
): Promise<ProjectFingerprint | undefined> {
  const looking = look(host, record, reuseRecent);
  const { watch } = record;
  if (watch) watch.look = sortChanges(host, record, watch, looking);
  return looking;
}

function look(
  { checkpointManager, log }: ChatEngine,
  { projectId, projectPath }: SessionRecord,
  reuseRecent: boolean,
): Promise<ProjectFingerprint | undefined> {
  return checkpointManager.fingerprint(projectId, projectPath, { reuseRecent }).catch((error: unknown) => {
    log.error('turn change window scan failed:', error);
    return undefined;
  });
}

async function sortChanges(
  host: ChatEngine,
  record: SessionRecord,
  watch: TurnWatch,
  looking: Promise<ProjectFingerprint | undefined>,
): Promise<ProjectFingerprint | undefined> {
  const { checkpointManager, log } = host;
  const { projectId, projectPath, threadId } = record;
  const [before, now] = await Promise.all([watch.look, looking]);
  // One that several share may be older than the last.
  if (!before || !now || (before.version ?? 0) > (now.version ?? 0)) return before ?? now;
  try {
    const changed = checkpointManager.diffFingerprints(projectId, before, now);
    const shared = watch.others.union(watch.carried);
    const theirs = new Set<string>();
    const moved = checkpointManager.movesBetween(before, now);
    await mapInBatches(changed, BATCH, async (path) => {
      const from = moved.get(path);
      const since = from === undefined ? watch.since : Math.max(watch.since, before.capturedAt - HEARD_LATE_MS);
      // What was moved with its folder has kept the time of its last change, which may be the turn's and just before that look.
      const isCarried = from !== undefined && watch.own.get(from) === timeOfFile(join(now.projectRoot, path));
      const at = timeOfChange(now.projectRoot, isCarried ? dirname(path) : path, since);
      if (sortChange(watch, path, at) === 'others') theirs.add(path);
    });
    // Nothing of the turn writes while the only call that goes on waits for leave.
    const goingOn = [...watch.runs.values()].filter(({ to }) => to === undefined);
    const rests = goingOn.length > 0 && goingOn.every(({ from }) => from === Infinity);
    // A command may change it next. Who switches to another branch has those files in git.
    for (const path of theirs.size > BATCH ? [] : theirs)
      // Where the turn was first, that is noted in any case.
      if (!moved.has(path) && (watch.own.has(path) || rests || isSettled(projectPath, path))) {
        const held = watch.saved.values().reduce((sum, { content }) => sum + content.length, 0);
        keepSaved(watch, projectPath, path, held < MOST_SAVED_BYTES);
        const saved = watch.saved.get(path);
        if (saved) saved.isFollowed = true;
      }
    // No undo brings the words of others back to a place that they have filled again since.
    for (const [path, from] of moved) if (shared.has(from) && !theirs.has(path)) watch.carried.add(path);
    const moves = new Map([...moved].filter(([path]) => theirs.has(path)));
    const family = moves.size > 0 && (await selfFamilyThreadIds(host, projectId, threadId));
    const left = new Set(moves.values());
    // What the turn had found there, and has moved away itself, would be known no more.
    const hidesOwn = [...moves.keys()].some((path) => watch.own.has(path) && !left.has(path));
    const isOthers = family && !hidesOwn && helpOf(host, record, watch.since, family).length === 0;
    const found = isOthers
      ? await checkpointManager.noteMoves(projectId, projectPath, threadId, moves, before.capturedAt)
      : [];
    followMoves(record, watch, new Map(found.map((path) => [path, moves.get(path) ?? path])), shared);
  } catch (error) {
    log.dev('What changed between two looks at a project is not known:', error);
  }
  return now;
}

/** What the turn did in files that somebody else has moved since is still its work, and what others did there still theirs. */
function followMoves(
  record: SessionRecord,
  watch: TurnWatch,
  moves: ReadonlyMap<string, string>,
  shared: ReadonlySet<string>,
): void {
  const { own, others, saved, unsaved, written } = watch;
  const { projectPath, namedPaths, changedPaths, preciseChangedPaths, changeSources } = record;
  // One may lie now where another has been: all is read before any of it changes.
  const known = Array.from(moves, ([path, from]) => ({
    path,
    lists: [written, watch.unnamed, namedPaths, changedPaths].filter((paths) => paths?.has(from)),
    version: saved.get(from),
    loss: unsaved.get(from),
    claimedAt: preciseChangedPaths?.get(from),
    sources: changeSources?.get(from) ?? [],
    isShared: shared.has(from),
    // What changed before the watch began is nobody's work in the turn.
    isOwn: (own.get(from) ?? watch.since) > watch.since || written.has(from),
  }));
  for (const place of [...moves].flat()) others.delete(place);
  for (const from of moves.values()) saved.delete(from);
  for (const { path, lists, version, loss, claimedAt, sources, isShared, isOwn } of known) {
    if (isShared) others.add(path);
    for (const paths of lists) paths?.add(path);
    if (version) saved.set(path, version);
    if (loss !== undefined) unsaved.set(path, loss);
    if (claimedAt !== undefined) preciseChangedPaths?.set(path, claimedAt);
    addSources(record, path, sources);
    const at = isOwn ? timeOfFile(join(projectPath, path)) : undefined;
    if (at !== undefined) own.set(path, at);
  }
}

/** Answers who made this change, whoever has written there before. */
function sortChange(watch: TurnWatch, path: string, at: number | undefined): 'own' | 'others' {
  if (at !== undefined && at === watch.userTouchedPaths.get(path)) return 'others';
  if (watch.isBlind || at === undefined || mayHaveChanged(watch.runs.values(), path, at)) {
    watch.own.set(path, at ?? watch.since);
    return 'own';
  }
  watch.others.add(path);
  noteOthers(watch, path, at);
  return 'others';
}

const noteOthers = ({ othersAt }: TurnWatch, path: string, at: number): unknown =>
  othersAt.set(path, [...(othersAt.get(path) ?? []), at]);

/** The turns of threads that have worked for this one in its folder during its own: what they changed or moved is its work, too. */
function helpOf(
  { sessionRegistry, state }: ChatEngine,
  { threadId, projectPath }: Pick<SessionRecord, 'threadId' | 'projectPath'>,
  since: number,
  family: ReadonlySet<string>,
): Pick<EndedWatch, 'watch' | 'namedPaths'>[] {
  const ended = state.endedWatches.filter(({ endedAt }) => endedAt >= since);
  return [...sessionRegistry.values(), ...ended].flatMap(({ watch, namedPaths, ...each }) =>
    watch && each.projectPath === projectPath && each.threadId !== threadId && family.has(each.threadId)
      ? { watch, namedPaths }
      : [],
  );
}

/** What tools of the help have named, unless somebody else saved it during that turn or since. */
function namedBy(help: ReturnType<typeof helpOf>, projectPath: string): Set<string> {
  // To each of them, what another has written is the change of a stranger.
  const named = (path: string) =>
    help.flatMap(({ watch, namedPaths }) =>
      [...watch.runs.values()].filter(({ paths }) => paths || namedPaths?.has(path)),
    );
  const isTheirs = (path: string, times?: readonly number[]) =>
    times?.every((at) => mayHaveChanged(named(path), path, at)) === true;
  return new Set(
    help.flatMap(({ watch, namedPaths = new Set<string>() }) =>
      [...namedPaths].filter((path) => {
        const at = timeOfFile(join(projectPath, path));
        const { runs, others, othersAt, unsaved, saved, userTouchedPaths } = watch;
        const isShared = [others, unsaved, saved].some((paths) => paths.has(path));
        return (
          at !== undefined &&
          !userTouchedPaths.has(path) &&
          (!isShared || isTheirs(path, othersAt.get(path))) &&
          mayHaveChanged(runs.values(), path, at)
        );
      }),
    ),
  );
}

/** The files that threads which work for this one have written during its turn, or whose work came here meanwhile. */
export const helpersPaths = (host: ChatEngine, record: SessionRecord, family: ReadonlySet<string>): Set<string> =>
  record.watch
    ? namedBy(helpOf(host, record, record.watch.since, family), record.projectPath).union(record.watch.brought)
    : new Set();

/** What they have written so far for a thread that rests. Where no tool names a file, or somebody else was there, too, it is in doubt. */
export function workForResting(
  host: ChatEngine,
  record: Pick<SessionRecord, 'threadId' | 'projectPath'>,
  family: ReadonlySet<string>,
): Record<'paths' | 'doubtful', ReadonlySet<string>> {
  const help = helpOf(host, record, Date.now(), family);
  const named = namedBy(help, record.projectPath);
  const seen = new Set(help.flatMap(({ watch }) => [...watch.own.keys()]));
  return { paths: named.union(seen), doubtful: seen.difference(named) };
}

/** The app is about to bring these files into the folder of a thread for which others have written them elsewhere. */
export function followBrought({ sessionRegistry }: ChatEngine, threadId: string, paths: Iterable<string>): void {
  const watch = sessionRegistry.values().find((record) => record.threadId === threadId && record.watch)?.watch;
  if (watch) watch.brought = watch.brought.union(new Set(paths));
}

/**
 * What tells the changes of a turn that ends from those of others. No authors where something wrote for it unseen. Where threads
 * worked for this one, all is its work, but what none of them can have written is in doubt.
 */
export async function authorsOf(
  host: ChatEngine,
  record: SessionRecord,
  family: ReadonlySet<string>,
): Promise<
  Pick<CompleteTurnOptions, 'authors' | 'saved' | 'unsaved' | 'helpersPaths'> & { doubtful?: ReadonlySet<string> }
> {
  const { sessionRegistry, state } = host;
  const { watch, threadId, projectPath, namedPaths } = record;
  if (!watch) return {};
  const help = helpOf(host, record, watch.since, family);
  // What the turn has written and is gone may have been moved after the last look.
  if (
    help.length > 0 ||
    [...(namedPaths ?? []), ...watch.own.keys()].some((path) => timeOfFile(join(projectPath, path)) === undefined)
  )
    void lookAround(host, record);
  await watch.look;
  const { since, runs, own, others, saved, unsaved, brought, isBlind } = watch;
  const running = [...sessionRegistry.values()].filter((each) => each.watch && each.watch !== watch);
  const ended = state.endedWatches.filter((each) => each.watch !== watch);
  const oldest = Math.min(...running.map((each) => each.watch?.since ?? Infinity));
  state.endedWatches = [...ended, { threadId, projectPath, namedPaths, watch, endedAt: Date.now() }].filter(
    ({ endedAt }) => endedAt >= oldest,
  );
  if (help.length > 0) {
    const isTheirs = (path: string) =>
      help.some(
        ({ watch: each }) =>
          each.isBlind ||
          each.written.has(path) ||
          each.own.has(path) ||
          mayHaveChanged(each.runs.values(), path, timeOfFile(join(projectPath, path)) ?? Date.now()),
      );
    return {
      doubtful: new Set([...others, ...unsaved.keys(), ...saved.keys()].filter((path) => !isTheirs(path))),
      helpersPaths: namedBy(help, projectPath).union(brought),
    };
  }
  return {
    ...(!isBlind && { authors: { since, runs, own, others } }),
    saved,
    helpersPaths: brought,
    unsaved: [...unsaved].flatMap(([path, isGone]) => (isGone ? path : [])),
  };
}

/** Whether the tools of another thread's turn in the same folder could have made a change, too. */
export function rivalTest(
  { sessionRegistry, state }: ChatEngine,
  { projectPath }: SessionRecord,
  family: ReadonlySet<string>,
): (path: string, at: number) => boolean {
  const runs = [...sessionRegistry.values(), ...state.endedWatches]
    .filter((other) => other.projectPath === projectPath && !family.has(other.threadId))
    .flatMap(({ watch }) => [...(watch?.runs.values() ?? [])]);
  return (path, at) => mayHaveChanged(runs, path, at);
}
