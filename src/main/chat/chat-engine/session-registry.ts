import type { SessionRecord } from '../../../lib/types/session.ts';
import type { ChatEngine } from './chat-engine.ts';

export type SessionRegistration = Pick<
  SessionRecord, 'sessionId' | 'projectId' | 'threadId' | 'projectPath' | 'permissionLevel' | 'driverId' | 'activeTurnId' | 'ephemeral'
>;

/** Makes the engine the owner of a harness session; a session known already keeps what its last turns left behind. */
export function registerSession(host: ChatEngine, registration: SessionRegistration): void {
  const earlier = host.sessionRegistry.get(registration.sessionId);
  host.sessionRegistry.set(registration.sessionId, { ...earlier, ...registration });
  host.state.agentProcesses?.claimSession(registration.sessionId, registration.projectId, registration.threadId);
}
