import type { SessionRecord } from '../../../../lib/types/session.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { syncIdleReaper } from './idle-reaper.ts';

export type SessionRegistration = Pick<
  SessionRecord,
  'sessionId' | 'projectId' | 'threadId' | 'projectPath' | 'permissionLevel' | 'driverId' | 'activeTurnId' | 'ephemeral'
>;

const CHANGE_FIELDS = [
  'estimatedContextUsed',
  'changedPaths',
  'preciseChangedPaths',
  'changeSources',
  'rejectedChangeSources',
  'userTouchedPaths',
  'openUnboundedTools',
  'unboundedWindowToolIds',
  'unboundedToolObserved',
  'unboundedWindowStart',
  'pendingWindowScans',
  'unboundedWindowOpenedAt',
  'unboundedWindowSources',
] as const satisfies readonly (keyof SessionRecord)[];

/**
 * Binds a harness session to its thread, or to a new turn. The entry is a new object: whoever still works on an earlier turn
 * keeps writing to that turn's record.
 */
export function registerSession(host: ChatEngine, registration: SessionRegistration): void {
  const { sessionId, projectId, threadId, activeTurnId } = registration;
  const earlier = host.sessionRegistry.get(sessionId);
  const continuesTurn = activeTurnId === undefined || activeTurnId === earlier?.activeTurnId;
  const driverId = earlier?.driverId ?? registration.driverId;
  host.sessionRegistry.set(sessionId, {
    sessionId,
    projectId,
    threadId,
    driverId,
    projectPath: registration.projectPath,
    permissionLevel: registration.permissionLevel,
    accountId: earlier?.accountId,
    activeTurnUserMessageId: earlier?.activeTurnUserMessageId,
    activeTurnOrigin: earlier?.activeTurnOrigin,
    hasAnswerContract: earlier?.hasAnswerContract,
    hasReportedTokenUsage: earlier?.hasReportedTokenUsage,
    activeTurnId: activeTurnId ?? earlier?.activeTurnId,
    lastTurnId: activeTurnId ?? earlier?.activeTurnId ?? earlier?.lastTurnId,
    ephemeral: registration.ephemeral ?? earlier?.ephemeral,
    ...(continuesTurn ? changesOf(earlier) : noChanges()),
  });
  host.state.agentProcesses.claimSession(sessionId, projectId, threadId);
  host.state.harnessIdle.markActive(projectId, driverId);
  syncIdleReaper(host);
}

/** A child agent's session is answered for by the session that started it. */
export function rootRecordOf(host: ChatEngine, sessionId: string): SessionRecord | undefined {
  return (
    host.sessionRegistry.get(sessionId) ??
    host.sessionRegistry.get(host.state.childSessionOwners.get(sessionId)?.parentSessionId ?? '')
  );
}

/** After a turn's checkpoint is finished, or when another instance takes the turn over. */
export function clearTurnFields(record: SessionRecord): void {
  delete record.activeTurnId;
  delete record.activeTurnUserMessageId;
  for (const field of CHANGE_FIELDS) {
    if (field !== 'estimatedContextUsed') delete record[field];
  }
}

function changesOf(record: SessionRecord | undefined): Partial<SessionRecord> {
  return Object.fromEntries(CHANGE_FIELDS.map((field) => [field, record?.[field]]));
}

function noChanges(): Partial<SessionRecord> {
  return {
    preciseChangedPaths: new Map(),
    changeSources: new Map(),
    rejectedChangeSources: new Map(),
    openUnboundedTools: new Set(),
    pendingWindowScans: new Set(),
    unboundedToolObserved: false,
  };
}
