import type { AgentQuestion, QuestionOption } from '../types/agent-message.ts';
import { isMarkedRecommended } from './agent-questions.ts';

/** What an agent hears whose question nobody answered, and which recommends no answer itself. */
export const NOBODY_ANSWERED = "Nobody answered. Do nothing that can't be undone.";

export function optionsOf({ richOptions, options = [] }: AgentQuestion): QuestionOption[] {
  return richOptions ?? options.map((label) => ({ label, recommended: isMarkedRecommended(label) }));
}

/**
 * What each question is answered with where nobody does: what the agent recommends, unless somebody had begun to answer
 * something else. Nothing where one takes no such answer: it is dismissed.
 */
export function answersForNobody(
  questions: readonly AgentQuestion[],
  begun: readonly string[][],
): string[][] | undefined {
  const answers = questions.map((question, index) => {
    const recommended = optionsOf(question).find((option) => option.recommended);
    if (recommended && !isOwnAnswer(question, begun[index])) return [recommended.label];
    return takesWords(question) ? [NOBODY_ANSWERED] : undefined;
  });
  return answers.every((answer) => answer !== undefined) ? answers : undefined;
}

/** What was chosen or written on a card and never sent, as words that can still be. */
export function begunInWords(questions: readonly AgentQuestion[], begun: readonly string[][]): string {
  return questions
    .flatMap((question, index) =>
      isOwnAnswer(question, begun[index]) ? [`${question.prompt}\n${begun[index]?.join(', ')}`] : [],
    )
    .join('\n\n');
}

function isOwnAnswer(question: AgentQuestion, begun: readonly string[] = []): boolean {
  return begun.some((answer) => !optionsOf(question).some(({ label, recommended }) => recommended && label === answer));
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
