import type { AgentMessage } from '../../../../lib/types/agent-message.ts';
import type { SessionRecord } from '../../../../lib/types/session.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { MAX_MERMAID_BLOCKS, validateMermaidOutput } from './diagram-validation.ts';
import { mermaidValidationNotice } from '../pure/document-repair.ts';
import { visibleAnswer } from '../turns/turn-boundaries.ts';

const OPENING = 'Mermaid diagrams in your answer cannot be drawn.';

/**
 * What to ask of an agent whose answer holds diagrams that can't be drawn. It is asked once: when the answer to that holds
 * such diagrams too, the user is told instead.
 */
export async function diagramCorrection(
  host: ChatEngine,
  { projectId, threadId, sessionId }: SessionRecord,
  userMessageId: string | undefined,
  turn: readonly AgentMessage[],
): Promise<string | undefined> {
  const answer = turn.findLast((message) => visibleAnswer(message) !== '');
  if (!answer) return undefined;
  const { diagramCount, failures } = await validateMermaidOutput(visibleAnswer(answer));
  // More than that are drawn as well, and not looked through.
  if (failures.length === 0 || diagramCount > MAX_MERMAID_BLOCKS) return undefined;
  const detail = failures.map((failure) => `Diagram ${failure.block}: ${failure.detail}`).join('\n');
  const asked = turn
    .find(({ id }) => id === userMessageId)
    ?.parts.some((part) => part.type === 'text' && part.text.startsWith(OPENING));
  if (!asked) {
    return `${OPENING} Write only these diagrams again, corrected, each as a complete Mermaid block with its labels in double quotes; the rest of your answer stands and is not repeated.\n\n${detail}`;
  }
  await host.threadManager.upsertMessages(projectId, threadId, [mermaidValidationNotice(answer, detail)], sessionId);
  return undefined;
}
