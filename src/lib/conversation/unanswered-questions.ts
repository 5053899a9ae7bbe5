import type { AgentQuestion, QuestionOption } from '../types/agent-message.ts';
import { isMarkedRecommended } from './agent-questions.ts';

/** What an agent hears whose question nobody answered, and which recommends no answer itself. */
export const NOBODY_ANSWERED = "Nobody answered. Do nothing that can't be undone.";

export function optionsOf({ richOptions, options = [] }: AgentQuestion): QuestionOption[] {
  return richOptions ?? options.map((label) => ({ label, recommended: isMarkedRecommended(label) }));
}

/**
 * What each question is answered with where nobody does: what was chosen and not sent, else what the agent recommends.
 * Nothing where one takes neither: it is dismissed.
 */
export function answersForNobody(
  questions: readonly AgentQuestion[],
  chosen: readonly string[][] = [],
): string[][] | undefined {
  const answers = questions.map((question, index) => {
    if (chosen[index]?.length) return chosen[index];
    const recommended = optionsOf(question).find((option) => option.recommended);
    if (recommended) return [recommended.label];
    return takesWords(question) ? [NOBODY_ANSWERED] : undefined;
  });
  return answers.every((answer) => answer !== undefined) ? answers : undefined;
}

/** The same answers as the agent hears them: it must not take one for the user's own decision. */
export function heardForNobody(questions: readonly AgentQuestion[], answers: readonly string[][]): string[][] {
  return answers.map((answer, index) => {
    const question = questions[index];
    if (!question || !takesWords(question) || answer.includes(NOBODY_ANSWERED)) return answer;
    return [`Nobody answered, so go on with: ${answer.join(', ')}. Do nothing that can't be undone.`];
  });
}

const takesWords = ({ custom, isForProgram }: AgentQuestion): boolean => custom !== false && !isForProgram;
