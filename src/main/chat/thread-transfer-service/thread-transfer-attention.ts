import { isBrainstormDocumentQuestion } from '../../../lib/planning/brainstorm-question.ts';
import type { PendingQuestion, PendingQuestionRequest } from '../../../lib/types/pending-question.ts';
import type { HandedOffQuestion } from '../../../lib/types/thread-transfer.ts';

type Card = Pick<
  PendingQuestion,
  'request' | 'transferNote' | 'settleSecret' | 'settleMcpSignIn' | 'settleUtilitySuggestion'
>;

/** Whether an answer given elsewhere can still serve. Some go to a tool call that waits for them in this process. */
export function canHandOffQuestion({ request, settleSecret, settleMcpSignIn, settleUtilitySuggestion }: Card): boolean {
  if (settleSecret ?? settleMcpSignIn ?? settleUtilitySuggestion) return false;
  return !request.questions.some(
    ({ prompt, secretRequest, mcpSignIn, utilitySuggestion }) =>
      secretRequest === true ||
      mcpSignIn !== undefined ||
      utilitySuggestion !== undefined ||
      isBrainstormDocumentQuestion(prompt),
  );
}

/** The thread's own cards that travel with it, in the order they were asked. */
export function handedOffQuestions(
  cards: Iterable<Card>,
  { projectId, threadId }: { projectId: string; threadId: string },
): HandedOffQuestion[] {
  return [...cards]
    .filter(
      (card) => card.request.projectId === projectId && card.request.threadId === threadId && canHandOffQuestion(card),
    )
    .map(({ request, transferNote: note }) => ({ request: requireJsonSafeRequest(request), ...(note && { note }) }))
    .toSorted((left, right) => left.request.createdAt - right.request.createdAt);
}

/** A copy that shares no list with the card, which goes on being answered and settled here. */
export function requireJsonSafeRequest(request: PendingQuestionRequest): PendingQuestionRequest {
  const {
    requestId,
    sessionId,
    questions,
    projectId,
    threadId,
    createdAt,
    activeQuestionIndex,
    answers,
    interactedQuestionIndexes,
    tool,
    metadata,
    expiresAt,
  } = request;
  return {
    requestId,
    sessionId,
    questions,
    projectId,
    threadId,
    createdAt,
    activeQuestionIndex,
    answers: answers.map((answer) => [...answer]),
    interactedQuestionIndexes: [...interactedQuestionIndexes],
    ...(tool && { tool }),
    ...(metadata && { metadata }),
    ...(expiresAt !== undefined && { expiresAt }),
  };
}
