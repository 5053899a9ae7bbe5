import type { AgentEvent } from '../../../lib/types/agent-event.ts';
import type { AgentMessage, AgentPart } from '../../../lib/types/agent-message.ts';
import type { ActiveAppServerTurn } from './codex-app-server.ts';

/** What the session gained since the turn began. */
export function turnMessages({ session, messageOffset }: ActiveAppServerTurn): AgentMessage[] {
  return session.messages.slice(messageOffset);
}

/** Codex says no more of the calls that an interrupt or its death ended; they must not look as if they ran for ever. */
export function openPartEvents(active: ActiveAppServerTurn): AgentEvent[] {
  const sessionId = active.session.id;
  return turnMessages(active).flatMap(({ parts }) => parts.flatMap((part): AgentEvent[] => {
    const settled = settledPart(part);
    return settled ? [{ type: 'message.part.updated', sessionId, part: settled }] : [];
  }));
}

function settledPart(part: AgentPart): AgentPart | undefined {
  if (part.type === 'tool' && part.state.status === 'running') return { ...part, state: { ...part.state, status: 'aborted' } };
  if (part.type === 'subagent' && part.activity.status === 'running') return { ...part, activity: { ...part.activity, status: 'aborted' } };
  return undefined;
}
