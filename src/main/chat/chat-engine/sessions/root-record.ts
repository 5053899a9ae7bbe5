import type { SessionRecord } from '../../../../lib/types/session.ts';
import type { ChatEngine } from '../chat-engine.ts';

/** A child agent's session is answered for by the session that started it. */
export function rootRecordOf(host: ChatEngine, sessionId: string): SessionRecord | undefined {
  return (
    host.sessionRegistry.get(sessionId) ??
    host.sessionRegistry.get(host.state.childSessions.get(sessionId)?.parentSessionId ?? '')
  );
}
