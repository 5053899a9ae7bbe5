import { dirname, join } from 'node:path';
import { normalizedToolName, UNBOUNDED_MUTATING_TOOLS } from '../../../../lib/conversation/tool-names.ts';
import type { ToolPart } from '../../../../lib/types/agent-message.ts';
import type { ToolSource } from '../../../../lib/types/checkpoint.ts';
import type { ProjectFingerprint, SessionRecord } from '../../../../lib/types/session.ts';
import { HEARD_LATE_MS, timeOfFile } from '../../../checkpoints/file-authors.ts';
import { fileChangeSource } from '../../../checkpoints/write-targets.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { addSources, recordToolChangeSources, scanLivePathsAfterTool } from './tool-write-evidence.ts';
import { selfFamilyThreadIds, liveForeignClaimedPaths } from './turn-claims.ts';
import { followBackgroundWork, helpersPaths, lookAround, rivalTest } from './turn-watch.ts';

/** With a name that only a shell could tell. */
const MOVE = /\bmv\b[^;&|\n]*\$/;
/** A place elsewhere to which a command may move files, or that it gives a name first. */
const ELSEWHERE = /(?:=|\bmv\b[^;&|\n]*\s)["']?(?:\/\w+(?:[/\s"';)]|$)|~|\.\.\/|\$\{?(?:HOME|TMPDIR)\b|\$\(mktemp)/;

interface ToolWindow {
  turnId: string;
  opening: Promise<ProjectFingerprint | undefined>;
  openedAt: number;
  closedAt: number;
  toolIds: ReadonlySet<string>;
  /** The commands that have ended. */
  calls: readonly ToolPart[];
  /** What the turn's tools had named by its end. */
  changeSources: Map<string, readonly ToolSource[]>;
}

/** A command can write anywhere, so the project is looked at before and after. Commands that overlap share one window. */
export function trackUnboundedToolWindow(host: ChatEngine, record: SessionRecord, part: ToolPart): void {
  // The folder of a turn that works on another machine isn't here.
  if (!record.watch) return;
  const open = (record.openUnboundedTools ??= new Set());
  const { status } = part.state;
  if (status === 'pending' || status === 'running') {
    if (!UNBOUNDED_MUTATING_TOOLS.has(normalizedToolName(part.tool)) || open.has(part.id)) return;
    if (open.size === 0) openWindow(host, record);
    open.add(part.id);
    (record.unboundedWindowToolIds ??= new Set()).add(part.id);
    return;
  }
  if (!open.delete(part.id)) return;
  (record.unboundedWindowCalls ??= []).push(part);
  if (open.size === 0) closeUnboundedToolWindow(host, record);
}

function openWindow(host: ChatEngine, record: SessionRecord): void {
  record.unboundedWindowOpenedAt = Date.now();
  record.unboundedWindowStart = lookAround(host, record, true);
}

/** What the window saw is in the record once its entry in `pendingWindowScans` has settled. */
export function closeUnboundedToolWindow(host: ChatEngine, record: SessionRecord): void {
  const { log } = host;
  const {
    activeTurnId: turnId,
    unboundedWindowStart: opening,
    unboundedWindowOpenedAt: openedAt = Date.now(),
  } = record;
  const toolIds = record.unboundedWindowToolIds ?? new Set();
  const calls = record.unboundedWindowCalls ?? [];
  delete record.unboundedWindowStart;
  delete record.unboundedWindowOpenedAt;
  delete record.unboundedWindowToolIds;
  delete record.unboundedWindowCalls;
  record.openUnboundedTools?.clear();
  if (!opening || turnId === undefined) return;

  const scans = (record.pendingWindowScans ??= new Set());
  const changeSources = new Map<string, readonly ToolSource[]>(record.changeSources);
  const scan = verify(host, record, {
    turnId,
    opening,
    openedAt,
    closedAt: Date.now(),
    toolIds,
    calls,
    changeSources,
  })
    .catch((error: unknown) => log.error('turn change window scan failed:', error))
    .then(() => scanLivePathsAfterTool(host, record))
    .catch((error: unknown) => log.dev('live scan after window failed:', error))
    .finally(() => scans.delete(scan));
  scans.add(scan);
}

async function verify(host: ChatEngine, record: SessionRecord, window: ToolWindow): Promise<void> {
  const { watch } = record;
  const isStale = () => record.activeTurnId !== window.turnId;
  const [opening] = await Promise.all([window.opening, followBackgroundWork(host, record, window.openedAt)]);
  if (!opening || !watch || isStale()) return;
  const closing = await lookAround(host, record);
  await watch.look;
  if (!closing || isStale()) return;
  if (opening.projectRoot !== closing.projectRoot) {
    host.log.dev('turn change window skipped: project root changed mid-window');
    return;
  }
  const family = await selfFamilyThreadIds(host, record.projectId, record.threadId);
  const isForeign = await foreignTest(host, record, family);
  if (isStale()) return;

  // A command may only have handed out the work that others do meanwhile.
  const helped = helpersPaths(host, record, family);
  const moved = [...watch.own].filter(
    ([path, at]) => at >= window.openedAt - HEARD_LATE_MS && at <= window.closedAt + HEARD_LATE_MS && !helped.has(path),
  );
  // Whoever has written a file again since hides whether a command had done so before.
  const isHidden = (path: string) =>
    (timeOfFile(join(closing.projectRoot, path)) ?? 0) > window.closedAt + HEARD_LATE_MS;
  await creditUnnamed(
    host,
    record,
    window,
    moved.map(([path]) => path),
    [...new Set([...watch.own.keys(), ...watch.othersAt.keys()])].filter(isHidden),
  );
  if (isStale()) return;
  const places = withFolders(moved.map(([path]) => path));
  for (const path of record.changeSources?.keys() ?? [])
    if (!places.has(path) && !isHidden(path)) reject(record, path, window.toolIds);
  const sources = window.calls.flatMap((call) => fileChangeSource(call) ?? []);
  for (const [path, at] of moved) {
    const named = sourcesAbove(record, path);
    if (!isNamedBy(window, path)) watch.unnamed.add(path);
    // Nobody named the file, and nobody else can have written it.
    if (named.length > 0 || !isForeign(path, at)) addSources(record, path, named.length > 0 ? named : sources);
    const known = record.changeSources?.get(path);
    if (known)
      record.changeSources?.set(
        path,
        known.map((source) => (window.toolIds.has(source.toolPartId) ? confirmed(source, opening, closing) : source)),
      );
    (record.changedPaths ??= new Set()).add(path);
  }
}

/** As in `sed -i s/a/b/ *.md`. It can only be told from what came since where the turn had found the files. */
async function creditUnnamed(
  { checkpointManager }: ChatEngine,
  record: SessionRecord,
  window: ToolWindow,
  changed: readonly string[],
  hidden: readonly string[],
): Promise<void> {
  const { projectId, threadId } = record;
  const { calls, changeSources, turnId } = window;
  const isUnnamed = (path: string) => sourcesAbove(window, path).length === 0;
  const paths = [...changed, ...hidden];
  const turn = paths.some(isUnnamed) ? await checkpointManager.getActive(projectId, threadId, paths) : null;
  if (turn?.id !== turnId || record.activeTurnId !== turnId) return;
  const { files } = turn.before;
  const matched = Object.keys(files).filter(isUnnamed);
  for (const call of calls)
    for (const path of recordToolChangeSources(record, call, matched))
      changeSources.set(path, record.changeSources?.get(path) ?? []);
  creditMoved(record, window, changed, files);
}

/**
 * As in `mv "$f" "$(date +%F) $f"`: only a shell could tell the new names, but the command has named the old ones, and as many
 * files have come.
 */
function creditMoved(
  record: SessionRecord,
  { changeSources, toolIds }: ToolWindow,
  changed: readonly string[],
  found: Readonly<Record<string, unknown>>,
): void {
  const isThere = (path: string) => timeOfFile(join(record.projectPath, path)) !== undefined;
  const [came = [], left = []] = [true, false].map((isNew) =>
    changed.filter((path) => path in found !== isNew && isThere(path) === isNew),
  );
  const isWithin = (command: string) => !ELSEWHERE.test(command.replaceAll(record.projectPath, '.'));
  const moves = left.map((path) =>
    changeSources
      .get(path)
      ?.find(({ toolPartId, command = '' }) => toolIds.has(toolPartId) && MOVE.test(command) && isWithin(command)),
  );
  const [move] = moves;
  if (!move || came.length !== moves.length || moves.includes(undefined)) return;
  for (const path of came) {
    if (changeSources.has(path)) continue;
    changeSources.set(path, [move]);
    addSources(record, path, [move]);
    (record.namedPaths ??= new Set()).add(path);
  }
}

/** With the folders that they lie in. */
function withFolders(paths: readonly string[]): Set<string> {
  const places = new Set<string>();
  for (const path of paths)
    for (let place = path; place !== '.' && !places.has(place); place = dirname(place)) places.add(place);
  return places;
}

/** Of the path itself, or of the folder that a tool removed or moved with all that it held. */
function sourcesAbove(
  { changeSources }: Partial<Pick<ToolWindow, 'changeSources'>>,
  path: string,
): readonly ToolSource[] {
  for (let place = path; place !== '.'; place = dirname(place)) {
    const sources = changeSources?.get(place);
    if (sources?.length) return sources;
  }
  return [];
}

/** What an earlier call has done with a folder tells nothing of what comes there later. */
const isNamedBy = ({ changeSources, toolIds }: ToolWindow, path: string): boolean =>
  Boolean(changeSources.get(path)?.length) ||
  sourcesAbove({ changeSources }, dirname(path)).some(({ toolPartId }) => toolIds.has(toolPartId));

function confirmed(source: ToolSource, opening: ProjectFingerprint, closing: ProjectFingerprint): ToolSource {
  return {
    ...source,
    verification: 'shell-window-and-content',
    window: { startedAt: opening.capturedAt, endedAt: closing.capturedAt },
  };
}

/** Whether another thread may have written a path that changed at that time. */
async function foreignTest(
  host: ChatEngine,
  record: SessionRecord,
  family: ReadonlySet<string>,
): Promise<(path: string, at: number) => boolean> {
  const running = await host.checkpointManager
    .activeTurnThreadIds(record.projectId, record.projectPath)
    .catch(() => undefined);
  const known = new Set([...host.sessionRegistry.values()].map(({ threadId }) => threadId));
  // Nobody here sees what the threads of another instance do.
  const isUncertain = !running || [...running].some((id) => !family.has(id) && !known.has(id));
  const { claimed, window } = liveForeignClaimedPaths(host, record, family, running);
  const isRival = rivalTest(host, record, family);
  return (path, at) => isUncertain || claimed.has(path) || window.has(path) || isRival(path, at);
}

function reject(record: SessionRecord, path: string, toolIds: ReadonlySet<string>): void {
  const sources = record.changeSources?.get(path) ?? [];
  const left = sources.filter(({ toolPartId }) => !toolIds.has(toolPartId));
  if (left.length === sources.length) return;
  const rejected = (record.rejectedChangeSources ??= new Map<string, Set<string>>());
  rejected.set(
    path,
    new Set([
      ...(rejected.get(path) ?? []),
      ...sources.map(({ toolPartId }) => toolPartId).filter((id) => toolIds.has(id)),
    ]),
  );
  if (left.length > 0) {
    record.changeSources?.set(path, left);
    return;
  }
  record.changeSources?.delete(path);
  record.changedPaths?.delete(path);
}
