/*
 * Appends one JSON line to the day's log for a driver event, except for message parts, their
 * deltas and usage updates. The session's owner is sought among the registered sessions first and
 * then among the child sessions. Where neither knows it, the drivers are asked whether the session
 * is an auxiliary one. `identifierOf` adds the id of the message or request that the event is
 * about.
 */
import type { AgentEvent } from '../../../../lib/types/agent-event.ts';
import { dailyLogRelativePath } from '../../../base/log-paths.ts';
import type { ChatEngine } from '../chat-engine.ts';

export const DRIVER_EVENTS_LOG_FILE = 'driver-events.jsonl';

/** One line of the log. It names things and never says what anybody wrote. */
interface DriverEventAuditLine {
  timestamp: number;
  eventType: AgentEvent['type'];
  driverId: string;
  sessionId?: string;
  projectId?: string;
  threadId?: string;
  turnId?: string;
  /** Only of a session that belongs to no thread. */
  attribution?: 'auxiliary' | 'unregistered';
  messageId?: string;
  permissionRequestId?: string;
  questionRequestId?: string;
}

/** Writes down what a driver reported. Streamed text has a log of its own. Never rejects. */
export async function recordDriverEvent(host: ChatEngine, driverId: string, event: AgentEvent): Promise<void> {
  if (event.type === 'message.part.updated' || event.type === 'message.part.delta' || event.type === 'usage.updated')
    return;
  const sessionId = 'sessionId' in event ? event.sessionId : undefined;
  const record = sessionId === undefined ? undefined : host.sessionRegistry.get(sessionId);
  // A child session gives its project and thread, but `turnId` is read from `record` alone and
  // stays undefined for it.
  const owner = record ?? (sessionId === undefined ? undefined : host.state.childSessions.get(sessionId));
  // `JSON.stringify` leaves out undefined fields, so an event without a session has no
  // `sessionId`, `projectId`, `threadId` or `turnId` in its line.
  const line: DriverEventAuditLine = {
    timestamp: Date.now(),
    eventType: event.type,
    driverId,
    sessionId,
    projectId: owner?.projectId,
    threadId: owner?.threadId,
    turnId: record?.activeTurnId,
    ...(sessionId !== undefined && !owner && { attribution: attributionOf(host, driverId, sessionId) }),
    ...identifierOf(event),
  };
  try {
    await host.storage.appendRaw(dailyLogRelativePath(DRIVER_EVENTS_LOG_FILE), `${JSON.stringify(line)}\n`);
  } catch (error) {
    // A failed write costs this one line and is not thrown on to the caller.
    host.log.error('Driver event audit write failed:', error);
  }
}

function attributionOf(host: ChatEngine, driverId: string, sessionId: string): DriverEventAuditLine['attribution'] {
  // One driver that claims the session is enough. `isAuxiliarySession` is optional, and a driver
  // without it counts as a no.
  const isAuxiliary = host.units['providers-harness']
    .harnessDrivers(driverId)
    .some((driver) => driver.isAuxiliarySession?.(sessionId));
  return isAuxiliary ? 'auxiliary' : 'unregistered';
}

function identifierOf(event: AgentEvent): Partial<DriverEventAuditLine> {
  switch (event.type) {
    case 'message.completed':
      return { messageId: event.messageId };
    case 'permission.asked':
      return { permissionRequestId: event.permission.id };
    case 'permission.replied':
      return { permissionRequestId: event.requestId };
    case 'question.asked':
    case 'question.resolved':
      return { questionRequestId: event.requestId };
    // Other events are logged as well, just without an id of this kind.
    default:
      return {};
  }
}
