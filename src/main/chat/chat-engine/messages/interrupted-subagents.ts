import type { AgentMessage, SubagentPart } from '../../../../lib/types/agent-message.ts';
import type { Thread } from '../../../../lib/types/thread.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { interruptedSubagentsNote, runningWorkers, subagentId } from '../subagents/subagent-cards.ts';

export const INTERRUPTED_SUBAGENT_ERROR =
  'This sub-agent was still running when the app closed, so it ended without producing a result. Its work did not complete.';

/**
 * A sub-agent lives inside its parent's process and ends with it. Its card would run on for ever, and the agent that goes on would
 * wait for a result. One with a thread of its own goes on there, and the draft of an Assignment is taken up again by its owner.
 */
export async function settleInterruptedSubagents(
  host: ChatEngine,
  { projectId, id, sessionId }: Thread,
  goOn: readonly string[] = [],
): Promise<string> {
  let messages: AgentMessage[];
  try {
    messages = await host.threadManager.loadMessages(projectId, id);
  } catch (error) {
    host.log.dev('Interrupted sub-agent reconcile skipped:', { threadId: id }, error);
    return '';
  }
  const interrupted = messages
    // A command that the user gave to one is no card of it.
    .flatMap(({ role, parts }) => (role === 'assistant' ? parts : []))
    .filter(isOpen)
    .filter((card) => !goOn.includes(subagentId(card)));
  if (interrupted.length === 0) return '';

  const end = Date.now();
  const settled = new Map(
    interrupted.map((part) => [
      part.id,
      {
        ...part,
        activity: {
          ...part.activity,
          status: 'error',
          error: INTERRUPTED_SUBAGENT_ERROR,
          time: { start: part.activity.time?.start ?? end, end },
        },
      } satisfies SubagentPart,
    ]),
  );
  const corrected = messages
    .filter(({ parts }) => parts.some((part) => settled.has(part.id)))
    .map((message) => ({
      ...message,
      parts: message.parts.map((part) => settled.get(part.id) ?? part),
      completedAt: message.completedAt ?? end,
    }));
  await host.threadManager
    .upsertMessages(projectId, id, corrected)
    .catch((error: unknown) =>
      host.log.dev('Interrupted sub-agent cards could not be corrected:', { threadId: id }, error),
    );
  if (sessionId) for (const part of settled.values()) host.broadcast({ type: 'message.part.updated', sessionId, part });
  return interruptedSubagentsNote(runningWorkers(interrupted));
}

function isOpen(part: AgentMessage['parts'][number]): part is SubagentPart {
  return (
    part.type === 'subagent' &&
    !part.activity.pawn &&
    !part.activity.assignmentDraft &&
    (part.activity.status === 'running' || part.activity.status === 'pending')
  );
}
