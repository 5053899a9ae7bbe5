import { createHash } from 'node:crypto';
import { messageId } from '../../../../lib/ids.ts';
import type { AgentMessage, AgentQuestion } from '../../../../lib/types/agent-message.ts';
import type { PendingQuestionRequest } from '../../../../lib/types/pending-question.ts';

const RECOMMENDED = /\(\s*recommended\s*\)/i;
/** For a question that offers nothing to choose. */
const OWN_JUDGEMENT = 'Use your best judgement.';
const TRANSPORT_INTRODUCTION = [
  '[Authoritative agent question answer]',
  'The user explicitly submitted these answers. Preserve custom text exactly and treat each answered question as resolved unless a later user message changes it.',
];

/** What each question is answered with when nobody does. */
export function recommendedAnswers(questions: readonly AgentQuestion[]): string[][] {
  return questions.map(({ options = [], richOptions = [] }) => {
    const recommended =
      richOptions.find((option) => option.recommended)?.label ?? options.find((option) => RECOMMENDED.test(option));
    return [recommended ?? richOptions[0]?.label ?? options[0] ?? OWN_JUDGEMENT];
  });
}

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
  const digest = createHash('sha256').update([projectId, threadId, sessionId, requestId].join('\n')).digest('hex');
  const id = `question-answer-${digest.slice(0, 24)}`;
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

/** What was answered in the user's place, for them to see. It counts as no decision of theirs. */
export function expiredQuestionMessage(
  { questions }: PendingQuestionRequest,
  answers: readonly string[][],
): AgentMessage {
  const id = messageId();
  const given = questions.map(({ prompt }, index) => `${prompt}: ${(answers[index] ?? []).join(', ')}`).join('\n');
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
        presentation: { action: `No answer in time, so answered for you: ${answers.flat().join(', ')}`, body: given },
      },
    ],
    transportParts: [
      {
        id: `${id}-transport-text`,
        messageID: id,
        type: 'text',
        text: `Nobody answered in time. These answers were given in the user's place:\n${given}`,
      },
    ],
    createdAt: now,
    completedAt: now,
  };
}
