/*
 * Turns the loosely typed details of a transfer answer into lists of workers, pawn threads and
 * questions. Each entry is checked on its own, so one malformed entry doesn't cost the others.
 */
import type { HandedOffQuestion, HandedOffWork, HandedOffWorker } from '../../../lib/types/thread-transfer.ts';
import { isRecord } from '../../../lib/validation.ts';

/** What the instance that let a thread go wrote into its answer. Entries that are none are left out. */
export function readHandedOffWork(details: object): HandedOffWork {
  // The defaults come first, so that a field which `details` lacks reads as undefined and ends as
  // an empty list.
  const { workers, pawnThreadIds, questions } = {
    workers: undefined,
    pawnThreadIds: undefined,
    questions: undefined,
    ...details,
  };
  const list = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
  return {
    workers: list(workers).filter(isWorker),
    pawnThreadIds: list(pawnThreadIds).filter((id) => typeof id === 'string'),
    questions: list(questions).filter(isQuestion),
  };
}

function isWorker(value: unknown): value is HandedOffWorker {
  if (!isRecord(value)) return false;
  // Whatever else a worker carries must be text: one with an extra field of 3 is left out.
  const { agentId, label, kind, ...texts } = value;
  return (
    typeof agentId === 'string' &&
    typeof label === 'string' &&
    (kind === 'nested' || kind === 'pawn') &&
    Object.values(texts).every((text) => typeof text === 'string')
  );
}

function isQuestion(value: unknown): value is HandedOffQuestion {
  // A note may be absent but not null, as `typeof null` is `object`.
  if (!isRecord(value) || !isRecord(value.request) || !['string', 'undefined'].includes(typeof value.note))
    return false;
  const {
    requestId,
    sessionId,
    projectId,
    threadId,
    createdAt,
    activeQuestionIndex,
    questions,
    answers,
    interactedQuestionIndexes,
  } = value.request;
  // Empty lists pass, since `every` holds for them. Answers are lists of texts, one list per
  // answer.
  return (
    [requestId, sessionId, projectId, threadId].every((id) => typeof id === 'string') &&
    typeof createdAt === 'number' &&
    typeof activeQuestionIndex === 'number' &&
    Array.isArray(questions) &&
    questions.every((question) => isRecord(question) && typeof question.prompt === 'string') &&
    Array.isArray(answers) &&
    answers.every((answer) => Array.isArray(answer) && answer.every((text) => typeof text === 'string')) &&
    Array.isArray(interactedQuestionIndexes) &&
    interactedQuestionIndexes.every((index) => typeof index === 'number')
  );
}
