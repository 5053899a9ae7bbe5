import type { AgentEvent } from '../../../lib/types/agent-event.ts';
import type { ActivityStatus, AgentMessage, AgentPart } from '../../../lib/types/agent-message.ts';
import type { ActiveAppServerTurn } from './codex-app-server.ts';

/** What the session gained since the turn began. */
export function turnMessages({ session, messageOffset }: ActiveAppServerTurn): AgentMessage[] {
  return session.messages.slice(messageOffset);
}

/**
 * Closes the calls that the turn leaves open. Codex says no more of those that were interrupted, nor of commands that go on
 * in the background, and neither must look as if the turn still waited for it.
 */
export function openPartEvents(
  active: ActiveAppServerTurn,
  status: ActivityStatus,
  isMeant = (_agentThreadId?: string) => true,
): AgentEvent[] {
  const sessionId = active.session.id;
  return turnMessages(active).flatMap(({ parts }) =>
    parts.flatMap((part): AgentEvent[] => {
      const agentThreadId = part.type === 'subagent' ? part.activity.childSessionId : undefined;
      const settled = isMeant(agentThreadId) ? settledPart(part, status) : undefined;
      return settled ? [{ type: 'message.part.updated', sessionId, part: settled }] : [];
    }),
  );
}

function settledPart(part: AgentPart, status: ActivityStatus): AgentPart | undefined {
  if (part.type === 'tool' && part.state.status === 'running') {
    // A turn that comes to its end has awaited all but the commands that it leaves running.
    const metadata = status === 'completed' && { metadata: { ...part.state.metadata, leftRunning: true } };
    return { ...part, state: { ...part.state, status, ...metadata } };
  }
  if (part.type === 'subagent' && part.activity.status === 'running')
    return { ...part, activity: { ...part.activity, status } };
  return undefined;
}
