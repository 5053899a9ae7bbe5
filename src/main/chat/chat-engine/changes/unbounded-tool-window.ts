import { lstat } from 'node:fs/promises';
import { join } from 'node:path';
import { normalizedToolName } from '../../../../lib/conversation/tool-names.ts';
import type { ToolPart } from '../../../../lib/types/agent-message.ts';
import type { ToolSource } from '../../../../lib/types/checkpoint.ts';
import type { ProjectFingerprint, SessionRecord } from '../../../../lib/types/session.ts';
import { fileChangeSource } from '../../../checkpoints/write-targets.ts';
import { UNBOUNDED_MUTATING_TOOLS } from '../../../../lib/conversation/tool-names.ts';
import type { ChatEngine } from '../chat-engine.ts';
import type { TurnCheckpoints } from '../../../checkpoints/turn-checkpoints.ts';
import { hasInFlightWork } from '../sessions/session-activity.ts';
import { addSources, scanLivePathsAfterTool } from './tool-write-evidence.ts';
import { selfFamilyThreadIds, liveForeignClaimedPaths } from './turn-claims.ts';

/** The look at the files that opens a window may be this old. */
const REUSED_SCAN_MS = 500;
/** File systems stamp their files with a clock that lags behind. */
const CLOCK_LAG_MS = 20;

/** A stretch in which commands of a thread ran. */
export interface EndedToolWindow {
  projectId: string;
  threadId: string;
  endedAt: number;
}

interface ToolWindow {
  turnId: string;
  opening: Promise<ProjectFingerprint | undefined>;
  openedAt: number;
  toolIds: ReadonlySet<string>;
  /** The commands that have ended. */
  sources: readonly ToolSource[];
  /** Threads that could have written anything meanwhile. */
  rivals: ReadonlySet<string>;
  userTerminals: readonly Promise<ProjectFingerprint | null>[];
}

/** A command can write anywhere, so the project is looked at before and after. Commands that overlap share one window. */
export function trackUnboundedToolWindow(host: ChatEngine, record: SessionRecord, part: ToolPart): void {
  const open = (record.openUnboundedTools ??= new Set());
  const { status } = part.state;
  if (status === 'pending' || status === 'running') {
    if (
      !UNBOUNDED_MUTATING_TOOLS.has(normalizedToolName(part.tool)) ||
      open.has(part.id) ||
      record.pendingWindowScans?.size
    )
      return;
    if (open.size === 0) openWindow(host, record);
    open.add(part.id);
    (record.unboundedWindowToolIds ??= new Set()).add(part.id);
    return;
  }
  if (!open.delete(part.id)) return;
  const source = fileChangeSource(part);
  if (source) (record.unboundedWindowSources ??= []).push(source);
  if (open.size === 0) closeUnboundedToolWindow(host, record);
}

function openWindow(host: ChatEngine, record: SessionRecord): void {
  record.unboundedWindowOpenedAt = Date.now();
  record.unboundedWindowStart = host.checkpointManager
    .fingerprint(record.projectId, record.projectPath, { reuseRecent: true })
    .catch((error: unknown) => {
      host.log.error('turn change window scan failed:', error);
      return undefined;
    });
}

/** What the window saw is in the record once its entry in `pendingWindowScans` has settled. */
export function closeUnboundedToolWindow(host: ChatEngine, record: SessionRecord): void {
  const { checkpointManager, log, state } = host;
  const {
    projectId,
    activeTurnId: turnId,
    unboundedWindowStart: opening,
    unboundedWindowOpenedAt: openedAt = Date.now(),
  } = record;
  const toolIds = record.unboundedWindowToolIds ?? new Set();
  const sources = record.unboundedWindowSources ?? [];
  delete record.unboundedWindowStart;
  delete record.unboundedWindowOpenedAt;
  delete record.unboundedWindowToolIds;
  delete record.unboundedWindowSources;
  record.openUnboundedTools?.clear();
  const rivals = rivalThreads(host, record, openedAt);
  noteEnd(host, record);
  if (!opening || turnId === undefined) return;

  const userTerminals = [...state.userTerminalWindows.values()]
    .filter((terminal) => terminal.projectId === projectId)
    .map(({ fingerprint }) => fingerprint);
  const scans = (record.pendingWindowScans ??= new Set());
  const scan = verify(host, checkpointManager, record, {
    turnId,
    opening,
    openedAt,
    toolIds,
    sources,
    rivals,
    userTerminals,
  })
    .catch((error: unknown) => log.error('turn change window scan failed:', error))
    .then(() => scanLivePathsAfterTool(host, record))
    .catch((error: unknown) => log.dev('live scan after window failed:', error))
    .finally(() => scans.delete(scan));
  scans.add(scan);
}

function rivalThreads(host: ChatEngine, { projectId, threadId }: SessionRecord, openedAt: number): Set<string> {
  const working = [...host.sessionRegistry.values()].filter(
    (other) => other.activeTurnId !== undefined && hasInFlightWork(host, other.sessionId),
  );
  const ended = host.state.endedToolWindows.filter(({ endedAt }) => endedAt > openedAt - REUSED_SCAN_MS);
  return new Set(
    [...working, ...ended]
      .filter((other) => other.projectId === projectId && other.threadId !== threadId)
      .map((other) => other.threadId),
  );
}

/** Remembered for as long as the window of another thread may reach back to it. */
function noteEnd({ sessionRegistry, state }: ChatEngine, { projectId, threadId }: SessionRecord): void {
  const endedAt = Date.now();
  const oldest = Math.min(
    endedAt,
    ...[...sessionRegistry.values()].map(({ unboundedWindowOpenedAt }) => unboundedWindowOpenedAt ?? endedAt),
  );
  state.endedToolWindows = [
    ...state.endedToolWindows.filter((window) => window.endedAt > oldest - REUSED_SCAN_MS),
    { projectId, threadId, endedAt },
  ];
}

async function verify(
  host: ChatEngine,
  checkpoints: TurnCheckpoints,
  record: SessionRecord,
  window: ToolWindow,
): Promise<void> {
  const { projectId, projectPath } = record;
  const isStale = () => record.activeTurnId !== window.turnId;
  const opening = await window.opening;
  if (!opening || isStale()) return;
  const closing = await checkpoints.fingerprint(projectId, projectPath);
  if (isStale()) return;
  if (opening.projectRoot !== closing.projectRoot) {
    host.log.dev('turn change window skipped: project root changed mid-window');
    return;
  }
  const moved = new Set(checkpoints.diffFingerprints(projectId, opening, closing));
  const byUser = new Set<string>();
  for (const before of await Promise.all(window.userTerminals)) {
    if (before?.projectRoot !== closing.projectRoot) continue;
    for (const path of checkpoints.diffFingerprints(projectId, before, closing)) byUser.add(path);
  }
  const missed = await writtenBeforeScan(record, closing.projectRoot, window, moved);
  const isForeign = await foreignTest(host, checkpoints, record, window);
  if (isStale()) return;

  for (const path of record.changeSources?.keys() ?? []) {
    if (byUser.has(path) || !(moved.has(path) || missed.has(path))) reject(record, path, window.toolIds);
  }
  for (const path of moved) {
    if (byUser.has(path) || record.userTouchedPaths?.has(path)) continue;
    // Nobody named the file, and nobody else can have written it.
    if (!record.changeSources?.get(path)?.length && !isForeign(path)) addSources(record, path, window.sources);
    const sources = record.changeSources?.get(path);
    if (sources)
      record.changeSources?.set(
        path,
        sources.map((source) => (window.toolIds.has(source.toolPartId) ? confirmed(source, opening, closing) : source)),
      );
    (record.changedPaths ??= new Set()).add(path);
  }
}

function confirmed(source: ToolSource, opening: ProjectFingerprint, closing: ProjectFingerprint): ToolSource {
  return {
    ...source,
    verification: 'shell-window-and-content',
    window: { startedAt: opening.capturedAt, endedAt: closing.capturedAt },
  };
}

/** A quick command may have written before the first look at the files was over, which then saw nothing move. */
async function writtenBeforeScan(
  { changeSources }: SessionRecord,
  root: string,
  { openedAt, toolIds }: ToolWindow,
  moved: ReadonlySet<string>,
): Promise<Set<string>> {
  const unseen = [...(changeSources ?? [])].filter(
    ([path, sources]) => !moved.has(path) && sources.some(({ toolPartId }) => toolIds.has(toolPartId)),
  );
  const written = await Promise.all(
    unseen.map(async ([path]) => {
      const status = await lstat(join(root, path)).catch(() => undefined);
      return status && status.ctimeMs + CLOCK_LAG_MS >= openedAt ? [path] : [];
    }),
  );
  return new Set(written.flat());
}

/** Whether another thread may have written a path that moved. */
async function foreignTest(
  host: ChatEngine,
  checkpoints: TurnCheckpoints,
  record: SessionRecord,
  { rivals }: ToolWindow,
): Promise<(path: string) => boolean> {
  const [family, running] = await Promise.all([
    selfFamilyThreadIds(host, record.projectId, record.threadId),
    checkpoints.activeTurnThreadIds(record.projectId).catch(() => undefined),
  ]);
  const known = new Set([...host.sessionRegistry.values()].map(({ threadId }) => threadId));
  // Nobody here sees what the threads of another instance do.
  const isUncertain =
    [...rivals].some((id) => !family.has(id)) ||
    !running ||
    [...running].some((id) => !family.has(id) && !known.has(id));
  const { claimed, window } = liveForeignClaimedPaths(host, record, family, running);
  return (path) => isUncertain || claimed.has(path) || window.has(path);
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
