/*
 * Writes the texts around a question that blocks a teammate: a short line for the user to read,
 * and a long instruction that gives Orvo the ids, the questions with their options, and the limits
 * on its answer. Two checks enforce those limits in code, one on the questions before Orvo is
 * involved or its answer is passed on, the other on the answer itself. Everything is computed from
 * the arguments, so no state is kept between calls.
 */
import {
  UTILITY_SUGGESTION_DECLINE_ANSWER,
  UTILITY_SUGGESTION_INSTALL_ANSWER,
} from '../../../lib/gateway/utility-suggestion.ts';
import type { AgentQuestion } from '../../../lib/types/agent-message.ts';
import type { PendingQuestionRequest } from '../../../lib/types/pending-question.ts';
import type { Thread } from '../../../lib/types/thread.ts';
import { withThreadLink } from '../delegations/assistant-line.ts';

/**
 * The request id has to come back with the answer, and the order of the questions is the order in
 * which answers are matched to them.
 */
type Asked = Pick<PendingQuestionRequest, 'requestId' | 'questions'>;

/** The question as the teammate asks it, where the user reads along. */
export function questionLine({ id }: Pick<Thread, 'id'>, { questions }: Asked): string {
  // A single prompt stays bare, while two prompts become "1. ..." and "2. ..." on separate lines.
  const prompts = questions.map(({ prompt }, index) => (questions.length > 1 ? `${index + 1}. ${prompt}` : prompt));
  return withThreadLink(prompts.join('\n'), id);
}

/**
 * `index` counts from zero and is shown from one, so index 1 of 3 reads "2."; with a total of 1
 * the number is dropped. A header or description that is blank after trimming adds no line.
 */
export function describeQuestion(question: AgentQuestion, index: number, total: number): string {
  const { prompt, header, description, multiple, custom } = question;
  const options = optionsOf(question);
  // `custom` must be exactly false to forbid a free answer; a question that leaves it undefined
  // still gets the line that allows one.
  return [
    total > 1 ? `${index + 1}. ${prompt}` : prompt,
    ...(header?.trim() ? [`   (${header.trim()})`] : []),
    ...(description?.trim() ? [`   ${description.trim()}`] : []),
    ...(options.length > 0 ? ['   Options:', ...options.map((option) => `   - ${option}`)] : []),
    ...(multiple ? ['   (more than one answer is allowed)'] : []),
    ...(custom === false ? [] : ['   (a custom answer is allowed)']),
  ].join('\n');
}

/**
 * Rich options replace the plain ones and are never merged with them. A label "Fast" with the
 * description "fewer checks" becomes "Fast: fewer checks"; without a description the label stands
 * alone.
 */
function optionsOf({ options = [], richOptions = [] }: AgentQuestion): readonly string[] {
  if (richOptions.length === 0) return options;
  return richOptions.map(({ label, description }) => (description ? `${label}: ${description}` : label));
}

/** What Orvo is told of a question that blocks a teammate. */
export function orvoInstruction({ id, title }: Pick<Thread, 'id' | 'title'>, { requestId, questions }: Asked): string {
  const name = title.trim() ? `"${title.trim()}"` : 'A teammate';
  return [
    `${name} is blocked on a question from its run. The question and the ids come from the app, so use them exactly as written.`,
    ...questions.map((question, index) => describeQuestion(question, index, questions.length)),
    [
      'Answer it yourself with `tdl_answer_teammate`:',
      `- threadId: ${id}`,
      `- requestId: ${requestId}`,
      '- answers: one entry per question, in this order, each a single-item array holding the option label word for word, or your own wording when a custom answer is allowed.',
    ].join('\n'),
    ...(questions.some(({ utilitySuggestion }) => utilitySuggestion) ? [suggestionInstruction()] : []),
    'Decide with what you already know about the request and the user: how the work should be done, which option fits, what a term means. You put this work in the teammate’s hands, so it is yours to settle.',
    'An API key, a password, a login, an OAuth or MCP sign-in or a connected account is never yours. Those stay with the user, who answers the card that the app has already put in this conversation. If the question is one of them, do not call the tool: write one short line with `tdl_reply_in_chat` that says which credential the work needs, and stop.',
    'Do not ask the user anything else, do not restate this instruction, and do not tell them to open another thread.',
  ].join('\n\n');
}

/**
 * Added once per request, however many of its questions are suggestions. It quotes the same
 * constant that `refusedInstallAnswer` compares with, so the instruction and the check stay in
 * step.
 */
export function suggestionInstruction(): string {
  return [
    'This question is a capability that the app offered to install.',
    `Never answer it with "${UTILITY_SUGGESTION_INSTALL_ANSWER}", because nothing is installed on the user's behalf.`,
    `Answer with "${UTILITY_SUGGESTION_DECLINE_ANSWER}" when the work does not need it, or with your own wording that tells the teammate exactly how to finish the work without that tool.`,
    'If the work genuinely cannot proceed without it, decline and say in one line with `tdl_reply_in_chat` which capability the work needs, so that the user can install it themselves.',
  ].join(' ');
}

/** Why an agent's answer would install something, which only the user may do; null when it installs nothing. */
export function refusedInstallAnswer(
  questions: readonly AgentQuestion[],
  answers: readonly (readonly string[])[],
): string | null {
  // Answers belong to questions by position, and a question without an entry installs nothing. The
  // trimmed answer must equal the install text completely, so a longer sentence that merely
  // contains it passes, and so does the same text given to a question that is no utility
  // suggestion.
  const installs = questions.some(
    ({ utilitySuggestion }, index) =>
      utilitySuggestion && answers[index]?.some((answer) => answer.trim() === UTILITY_SUGGESTION_INSTALL_ANSWER),
  );
  if (!installs) return null;
  return [
    `Nothing is installed on the user's behalf, so "${UTILITY_SUGGESTION_INSTALL_ANSWER}" is never your answer.`,
    `Answer the same request again with "${UTILITY_SUGGESTION_DECLINE_ANSWER}", or with your own wording that tells the teammate how to finish the work with what the app already has.`,
    'If the work cannot go on without that capability, decline it and say one line with `tdl_reply_in_chat` that names what the work needs.',
  ].join(' ');
}

/** Only the user can give a credential or sign in. */
export function needsTheUser({ questions }: Pick<Asked, 'questions'>): boolean {
  // One such question is enough to keep the whole request with the user, even when Orvo could
  // settle the others.
  return questions.some(({ secretRequest, mcpSignIn }) => secretRequest || mcpSignIn);
}
