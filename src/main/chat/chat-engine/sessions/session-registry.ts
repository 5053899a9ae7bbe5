import { DEFAULT_AGENT_ID } from '../../../../lib/agents.ts';
import type { SessionRecord, TurnChanges } from '../../../../lib/types/session.ts';
import type { Thread } from '../../../../lib/types/thread.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { syncIdleReaper } from './idle-reaper.ts';

export type SessionRegistration = Pick<
  SessionRecord,
  'sessionId' | 'projectId' | 'threadId' | 'projectPath' | 'permissionLevel' | 'driverId' | 'activeTurnId' | 'ephemeral'
>;

const NO_CHANGES: Record<keyof TurnChanges, undefined> = {
  changedPaths: undefined,
  preciseChangedPaths: undefined,
  changeSources: undefined,
  rejectedChangeSources: undefined,
  openUnboundedTools: undefined,
  unboundedWindowToolIds: undefined,
  unboundedWindowCalls: undefined,
  unboundedWindowOpenedAt: undefined,
  unboundedToolObserved: undefined,
  unboundedWindowStart: undefined,
  pendingWindowScans: undefined,
  watch: undefined,
  namedPaths: undefined,
};

/**
 * Binds a harness session to its thread, or to a new turn. The entry is a new object: whoever still works on an earlier turn
 * keeps writing to that turn's record.
 */
export function registerSession(host: ChatEngine, registration: SessionRegistration): void {
  const { sessionId, projectId, threadId } = registration;
  const earlier = host.sessionRegistry.get(sessionId);
  const activeTurnId = registration.activeTurnId ?? earlier?.activeTurnId;
  const driverId = earlier?.driverId ?? registration.driverId;
  host.sessionRegistry.set(sessionId, {
    ...earlier,
    ...registration,
    driverId,
    activeTurnId,
    lastTurnId: activeTurnId ?? earlier?.lastTurnId,
    ephemeral: registration.ephemeral ?? earlier?.ephemeral,
    lastWorkEventAt: undefined,
    activeTurnVantleId: activeTurnId && earlier?.activeTurnVantleId,
    ...(activeTurnId !== earlier?.activeTurnId && beginChanges()),
  });
  host.state.agentProcesses.claimSession(sessionId, projectId, threadId);
  host.state.harnessIdle.markActive(projectId, driverId);
  syncIdleReaper(host);
}

/** A thread that is opened after a restart gets its session back into the registry; a running turn keeps its record. */
export function registerStoredSession(
  host: ChatEngine,
  { id: threadId, projectId, settings }: Thread,
  session: Pick<SessionRecord, 'sessionId' | 'driverId' | 'projectPath' | 'accountId'>,
): void {
  const { sessionId, driverId, projectPath, accountId } = session;
  const permissionLevel = settings?.permissionLevel ?? 'auto_review';
  if (!host.sessionRegistry.has(sessionId))
    registerSession(host, { sessionId, projectId, threadId, projectPath, permissionLevel, driverId });
  const record = host.sessionRegistry.get(sessionId);
  if (record) record.accountId = accountId;
}

/** The harness and account that hold a thread's session, whoever is chosen for its next turn. */
export function sessionRuntime(
  host: ChatEngine,
  { sessionHarnessId, sessionAccountId, settings }: Partial<Thread>,
  sessionId: string,
): { harnessId: string; accountId?: string } {
  const record = host.sessionRegistry.get(sessionId);
  return {
    harnessId: record?.driverId ?? sessionHarnessId ?? settings?.harnessId ?? DEFAULT_AGENT_ID,
    accountId: record?.accountId ?? sessionAccountId,
  };
}

/** After a turn's checkpoint is finished, or when another instance takes the turn over. */
export function clearTurnFields(record: SessionRecord): void {
  Object.assign(record, NO_CHANGES, { activeTurnId: undefined, activeTurnUserMessageId: undefined });
}

function beginChanges(): TurnChanges {
  return {
    ...NO_CHANGES,
    preciseChangedPaths: new Map(),
    changeSources: new Map(),
    rejectedChangeSources: new Map(),
    openUnboundedTools: new Set(),
    pendingWindowScans: new Set(),
    unboundedToolObserved: false,
  };
}
