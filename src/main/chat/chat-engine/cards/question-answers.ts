/*
 * Turns the answers to an agent's questions into messages of the conversation, one kind for
 * answers of the user and one for answers given in their place. Both carry a part to be shown and
 * a separate transport part for the agent, and both show the same numbered text. The user's
 * answers travel as JSON after a fixed introduction, the others as that numbered text after a note
 * that nobody answered.
 */
import { createHash } from 'node:crypto';
import { messageId } from '../../../../lib/ids.ts';
import type { AgentMessage, AgentQuestion } from '../../../../lib/types/agent-message.ts';
import type { PendingQuestionRequest } from '../../../../lib/types/pending-question.ts';

const TRANSPORT_INTRODUCTION = [
  '[Authoritative agent question answer]',
  'The user explicitly submitted these answers. Preserve custom text exactly and treat each answered question as resolved unless a later user message changes it.',
];

/**
 * Answers belong to questions by position. A question without any keeps its numbered line and gets
 * no bullets, so the numbers still match the card.
 */
export function answeredText(questions: readonly AgentQuestion[], answers: readonly string[][]): string {
  return questions
    .flatMap(({ prompt }, index) => [
      `${index + 1}. ${prompt}`,
      ...(answers[index] ?? []).map((answer) => `   - ${answer}`),
    ])
    .join('\n');
}

/** The user's answers as a message of the conversation. A card always makes the same message, so an answer is kept once. */
export function questionAnswerMessage(
  { projectId, threadId, sessionId, requestId, questions }: PendingQuestionRequest,
  answers: string[][],
): AgentMessage {
  // The answers are not part of the hash: a second answer to the same request gets the same id,
  // whatever it says.
  const digest = createHash('sha256').update([projectId, threadId, sessionId, requestId].join('\n')).digest('hex');
  const id = `question-answer-${digest.slice(0, 24)}`;
  // A missing entry becomes an empty list, so the agent gets one decision per question, in order.
  const decisions = questions.map(({ prompt }, index) => ({ question: prompt, answers: answers[index] ?? [] }));
  const now = Date.now();
  return {
    id,
    role: 'user',
    origin: 'user',
    transportOrigin: 'user',
    visibility: 'conversation',
    parts: [
      {
        id: `${id}-presentation`,
        messageID: id,
        type: 'user-presentation',
        presentation: { action: 'Answered agent question', body: answeredText(questions, answers) },
      },
    ],
    transportParts: [
      {
        id: `${id}-transport-text`,
        messageID: id,
        type: 'text',
        text: [...TRANSPORT_INTRODUCTION, JSON.stringify(decisions)].join('\n'),
      },
    ],
    createdAt: now,
    completedAt: now,
  };
}

/** What the agent was told in the user's place, for them to see. It counts as no decision of theirs. */
export function unattendedAnswerMessage(
  { questions }: PendingQuestionRequest,
  answers: readonly string[][],
): AgentMessage {
  // This id does not come from the request, so building the message twice is not recognised as the
  // same answer.
  const id = messageId();
  const body = answeredText(questions, answers);
  const now = Date.now();
  return {
    id,
    role: 'user',
    origin: 'user',
    transportOrigin: 'orchestrator',
    visibility: 'conversation',
    parts: [
      {
        id: `${id}-presentation`,
        messageID: id,
        type: 'user-presentation',
        presentation: { action: 'Answered for you', body, isUnattended: true },
      },
    ],
    transportParts: [
      {
        id: `${id}-transport-text`,
        messageID: id,
        type: 'text',
        text: `Nobody answered. These answers were given in the user's place:\n${body}`,
      },
    ],
    createdAt: now,
    completedAt: now,
  };
}
