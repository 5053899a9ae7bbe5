import type { AgentEvent, PartDeltaEvent, PartUpdatedEvent } from '../../../../lib/types/agent-event.ts';
import type {
  ActivityStatus,
  AgentPart,
  PartTime,
  SubagentPart,
  ToolPart,
} from '../../../../lib/types/agent-message.ts';
import type { SessionRecord } from '../../../../lib/types/session.ts';
import { isRemoteVantleId, isVantleSessionId } from '../../../../lib/vantles/vantle.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { claimLateWrites } from '../changes/late-claims.ts';
import { isSummarising } from '../sessions/session-activity.ts';
import { restoreWorkingThread, markSessionWorking } from '../sessions/session-status.ts';
import { announce, inBackground, isRoot, turnOf } from '../turns/turn-signals.ts';
import type { EventSource, RootSource } from '../turns/turn-signals.ts';
import { followRun } from '../changes/turn-watch.ts';
import { trackUnboundedToolWindow } from '../changes/unbounded-tool-window.ts';
import { recordToolChangeSources, scanLivePathsAfterTool } from '../changes/tool-write-evidence.ts';
import { isStopped } from '../turns/stops.ts';

export function handlePartDelta(source: EventSource, event: PartDeltaEvent): void {
  const thinking = source.host.state.reasoningTimes.get(event.sessionId)?.get(event.partId);
  if (thinking) thinking.end = Date.now();
  if (isRoot(source)) {
    source.signals.streamedDeltas.add(source.record, event);
    signalWork(source, event);
  }
  announce(source, event);
}

export function handlePartUpdated(source: EventSource, event: PartUpdatedEvent): void {
  const { part } = event;
  // Its files are not here, and whoever follows the turn stores what it says.
  if (isVantleSessionId(event.sessionId)) return announce(source, event);
  if (part.type === 'reasoning') noteTimes(source.host.state.reasoningTimes, event.sessionId, part.id, part.time, true);
  if (part.type === 'tool') followTool(source, part);
  if (part.type === 'subagent') followSubagent(source, part);
  if (part.type === 'subagent' && isOver(part.activity.status)) {
    const owner = source.record ?? source.owner;
    if (owner)
      inBackground(source.host, 'Sub-agent card persistence failed', () =>
        source.host.units.turns.persistSettledSubagentCard(owner, part),
      );
  }
  if (isRoot(source)) {
    source.signals.streamedDeltas.flush(event.sessionId);
    keepStreamEvent(source.host, source.record, event);
    if (showsWork(part)) signalWork(source, event);
    if (part.isTakenBack)
      inBackground(source.host, 'Words that an agent took back are still stored', () =>
        takeBackStored(source.host, source.record, part),
      );
  }
  announce(source, event);
}

/** The try that said them may have ended long ago. */
async function takeBackStored(
  { threadManager }: ChatEngine,
  { projectId, threadId }: SessionRecord,
  part: AgentPart,
): Promise<void> {
  const message = await threadManager.transcripts.loadMessageRecord(threadId, part.messageID);
  if (!message) return;
  const parts = message.parts.map((each) => (each.id === part.id ? part : each));
  await threadManager.upsertMessages(projectId, threadId, [{ ...message, parts }]);
}

/** On its way to the disk before any window shows it. */
export function keepStreamEvent(
  host: ChatEngine,
  record: SessionRecord,
  event: PartUpdatedEvent | PartDeltaEvent,
): void {
  inBackground(host, 'Turn stream persistence failed', () =>
    host.units['messages-write'].persistTurnStreamEvent(record, event),
  );
}

/** Cards, compactions and closing lines also come between turns. */
function showsWork(part: AgentPart): boolean {
  return part.type === 'text' || part.type === 'reasoning' || (part.type === 'tool' && !isOver(part.state.status));
}

export function isOver(status: ActivityStatus): boolean {
  return status !== 'pending' && status !== 'running';
}

/**
 * A harness that streams proves that the thread's task runs, whatever the engine believed. Parts that trail a failed turn
 * don't, unless the driver still holds the turn.
 */
export function signalWork(source: RootSource, event: AgentEvent): void {
  const { host, signals, sessionId, driverId, driver, record } = source;
  if (!driver || isStopped(source.host, source.sessionId) || isSummarising(host, record)) return;
  const failure = signals.failures.get(sessionId);
  if (failure && failure.turnId === turnOf(record)) {
    if (event.type !== 'session.status' && !host.units.turns.driverHoldsTurn(sessionId, driverId, driver)) return;
    signals.failures.delete(sessionId);
  }
  const working = host.sessionStatuses.get(sessionId)?.state === 'working' && !host.handledIdleSessions.has(sessionId);
  // Only a change starts the watchdog: it may have been stopped on purpose.
  if (working) restoreWorkingThread(host, sessionId);
  else markSessionWorking(host, sessionId);
}

function followTool(source: EventSource, part: ToolPart): void {
  const { host, sessionId, record, owner } = source;
  const root = record ?? (owner && host.sessionRegistry.get(owner.parentSessionId));
  const isElsewhere = isVantleSessionId(sessionId) || isRemoteVantleId(root?.activeTurnVantleId);
  // First of all: it looks which files do not exist yet, which only this machine's tell.
  if (root?.projectPath && !isElsewhere) host.units.permissions.trackToolCreations(sessionId, part, root.projectPath);
  const over = isOver(part.state.status);
  const thread = record ?? owner;
  if (!over && thread)
    host.state.displayDeviceAttention?.noteToolCall(thread.threadId, part.state.input, thread.projectId);
  const endsNow = noteTimes(host.state.toolTimes, sessionId, part.id, part.state.time, over);

  if (isRoot(source) && source.record.activeTurnId) {
    followRun(host, source.record, part);
    const written = endsNow ? recordToolChangeSources(source.record, part) : [];
    trackUnboundedToolWindow(host, source.record, part);
    if (written.length > 0)
      inBackground(host, 'Scan for changed files failed', () => scanLivePathsAfterTool(host, source.record));
    if (endsNow && part.state.status === 'error')
      inBackground(host, 'Search nudge failed', async () =>
        host.units['search-nudges']?.nudgeUnavailableToolCall(source.record, part),
      );
  } else if (isRoot(source) && endsNow) {
    claimLateWrites(host, source.record, part);
  } else if (owner) {
    claimChildWrites(host, owner.parentSessionId, part, endsNow);
  }
  if (endsNow) deliverHeldSteer(host, sessionId);
}

/** The agent that called it waits for its report, unless it works in the background. */
function followSubagent({ host, sessionId, record }: EventSource, part: SubagentPart): void {
  const { id, activity } = part;
  if (record) followRun(host, record, part);
  const over = activity.background === true || isOver(activity.status);
  if (noteTimes(host.state.toolTimes, sessionId, id, activity.time, over)) deliverHeldSteer(host, sessionId);
}

/** What a sub-agent changes is its parent's turn's doing. */
function claimChildWrites(host: ChatEngine, parentSessionId: string, part: ToolPart, endsNow: boolean): void {
  const record = host.sessionRegistry.get(parentSessionId);
  if (!record?.activeTurnId) return record && endsNow ? claimLateWrites(host, record, part) : undefined;
  followRun(host, record, part);
  const written = endsNow ? recordToolChangeSources(record, part) : [];
  trackUnboundedToolWindow(host, record, part);
  if (written.length > 0)
    inBackground(host, 'Scan for changed files failed', () => scanLivePathsAfterTool(host, record));
}

/** Once the agent is between two steps, the user's words fit in. */
export function deliverHeldSteer(host: ChatEngine, sessionId: string): void {
  const steers = host.units['turns-steer'];
  const root = steers.rootSessionIdForSteer(sessionId);
  if (!steers.isInStep(root))
    inBackground(host, 'Steer delivery failed', () => steers.flushHeldSteers(root, 'mid-turn'));
}

export function hasOpenTool(host: ChatEngine, rootSessionId: string): boolean {
  return toolTimesOf(host, rootSessionId).some((times) => [...times.values()].some(({ end }) => end === undefined));
}

/** A turn that was cut short leaves calls behind that nobody ends. */
export function forgetOpenTools(host: ChatEngine, rootSessionId: string): void {
  for (const times of toolTimesOf(host, rootSessionId)) {
    for (const [partId, { end }] of times) if (end === undefined) times.delete(partId);
  }
}

/** Of the session and of the sub-agents below it. */
function toolTimesOf({ state }: ChatEngine, rootSessionId: string): Map<string, PartTime>[] {
  const children = [...state.childSessions]
    .filter(([, { parentSessionId }]) => parentSessionId === rootSessionId)
    .map(([id]) => id);
  return [rootSessionId, ...children].flatMap((id) => state.toolTimes.get(id) ?? []);
}

/** True when the part ends with this. The harness's own times are more exact than the moment of its report. */
function noteTimes(
  times: Map<string, Map<string, PartTime>>,
  sessionId: string,
  partId: string,
  own: PartTime | undefined,
  over: boolean,
): boolean {
  let parts = times.get(sessionId);
  if (!parts) times.set(sessionId, (parts = new Map()));
  const known = parts.get(partId);
  const now = Date.now();
  if (own?.start !== undefined && own.end !== undefined) parts.set(partId, { start: own.start, end: own.end });
  else parts.set(partId, { start: known?.start ?? own?.start ?? now, ...(over && { end: now }) });
  return over && known?.end === undefined;
}
