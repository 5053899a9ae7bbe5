import type { AgentMessage } from '../../../lib/types/agent-message.ts';

/** An agent's answer with other words: people read a document where they review it, not as JSON in the conversation. */
export function withReadableAnswer(answer: AgentMessage, text: string): AgentMessage {
  const id = answer.parts.find(({ type }) => type === 'text')?.id ?? `${answer.id}-document`;
  return {
    ...answer,
    parts: [
      ...answer.parts.filter(({ type }) => type !== 'text'),
      { type: 'text', id, messageID: answer.id, text, phase: 'final_answer' },
    ],
  };
}
