import type { AgentQuestion } from '../types/agent-message.ts';

export const CREATE_DOCUMENT_ANSWER = 'Create document (Recommended)';

const DOCUMENT_QUESTION = /^Create Brainstorm v[1-9]\d* from what we agreed\?$/;
const TYPED_APPROVAL = /^(?:yes|create document|yes, create (?:the )?document)[.!]?$/i;

/** With it an aligned interview ends. Its answer is the user's word for the app to write that version. */
export function brainstormDocumentQuestion(version: number): string {
  return `Create Brainstorm v${version} from what we agreed?`;
}

/** Of any version. */
export function isBrainstormDocumentQuestion(prompt: string): boolean {
  return DOCUMENT_QUESTION.test(prompt.trim());
}

/** Whether the answers of a card approve the writing of this version. The question must stand alone and have one answer. */
export function approvesBrainstormDocument(
  questions: readonly AgentQuestion[],
  answers: readonly (readonly string[])[],
  version: number,
): boolean {
  const [question, ...others] = questions;
  const [given = [], ...more] = answers;
  const [answer, ...second] = given;
  if (others.length > 0 || more.length > 0 || second.length > 0) return false;
  if (question?.prompt !== brainstormDocumentQuestion(version) || answer === undefined) return false;
  const trimmed = answer.trim();
  return trimmed === CREATE_DOCUMENT_ANSWER || TYPED_APPROVAL.test(trimmed);
}
