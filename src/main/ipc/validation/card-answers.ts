/*
 * Checks what a user returns through a question or permission card and puts it into the form the
 * agent gets. Answers and secrets are matched against the questions that were asked, and the
 * results follow the order of those questions. If the turn ended before the answer came, the
 * answers become a new prompt with a text to show in its place. Separately, the commands in a
 * permission request are gathered by walking its nested records. The functions keep no state
 * between calls, and invalid answers or secrets throw a TypeError.
 */
import { NOBODY_ANSWERED } from '../../../lib/conversation/unanswered-questions.ts';
import type { QuestionResolution } from '../../../lib/types/agent-event.ts';
import type { AgentQuestion, UserPresentation } from '../../../lib/types/agent-message.ts';
import { isRecord, validateBoundedString } from '../../../lib/validation.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';

/** What a user sends back to an agent through a card. */

const MAX_ANSWER_LENGTH = 10_000;
/**
 * Counted from 0 for the outermost record, so five levels are read. It also puts an end to the
 * recursion for deeply nested metadata.
 */
const MAX_METADATA_DEPTH = 4;
/**
 * Keys are matched exactly, including case.
 */
const COMMAND_FIELDS: ReadonlySet<string> = new Set(['command', 'cmd', 'script']);

/** One list of chosen or typed texts for each question, in their order. */
export function validateQuestionAnswers(answers: unknown, questions: readonly AgentQuestion[]): string[][] {
  // The lengths must agree before the mapping below, which pairs answers and questions by index
  // alone. Selections for a question therefore cannot be left out, not even at the end.
  if (!Array.isArray(answers) || answers.length !== questions.length) {
    throw new TypeError(
      `Question answers must contain exactly ${questions.length} ordered entr${questions.length === 1 ? 'y' : 'ies'}`,
    );
  }
  return questions.map(({ multiple }, index) => {
    const label = `Question answer ${index + 1}`;
    const selections: unknown = answers[index];
    if (!Array.isArray(selections) || selections.length === 0) throw new TypeError(`${label} must not be empty`);
    // A missing multiple flag counts as a single choice.
    if (!multiple && selections.length > 1) throw new TypeError(`${label} allows exactly one selection`);
    return selections.map((selection) => validateBoundedString(selection, label, 1, MAX_ANSWER_LENGTH));
  });
}

/** A secret as it was typed, or the instruction to use one that this device has already. */
export type SecretSubmission = { secretId: string } & ({ value: string } | { alternative: string });

/** In the order of the questions. No message ever holds a value. */
export function validateSecretSubmissions(
  submissions: unknown,
  questions: readonly AgentQuestion[],
): SecretSubmission[] {
  // The ids that must be answered. Ordinary questions in the same request, and those without an
  // id, are passed over; if nothing remains, the request is refused.
  const expected = questions.flatMap(({ secretRequest, secretId }) => (secretRequest && secretId ? [secretId] : []));
  if (expected.length === 0) throw new TypeError('This request is not a secret request');
  if (!Array.isArray(submissions)) throw new TypeError('Secret submissions must be an array');
  // Keyed by id, so that a second submission for the same secret is noticed and the result can be
  // put in question order afterwards.
  const answered = new Map<string, SecretSubmission>();
  for (const submission of submissions) {
    if (!isRecord(submission)) throw new TypeError('Secret submission must be an object');
    const { secretId } = submission;
    if (typeof secretId !== 'string' || !expected.includes(secretId)) {
      throw new TypeError(`Secret submission names an unknown secret: ${String(secretId)}`);
    }
    if (answered.has(secretId)) throw new TypeError(`Duplicate secret submission: ${secretId}`);
    answered.set(secretId, secretSubmission(secretId, submission));
  }
  // Walking the expected ids does two things at once: it restores the order of the questions and
  // finds the first secret without a submission. For A and B with only A sent, it throws for B.
  return expected.map((secretId) => {
    const submission = answered.get(secretId);
    if (!submission) throw new TypeError(`Secret answer missing for: ${secretId}`);
    return submission;
  });
}

/**
 * Just the empty text counts as absent. A value of one space is a value and is kept untrimmed,
 * since spaces can belong to a secret. Both fields filled, or neither, is refused, and the message
 * repeats no content.
 */
function secretSubmission(secretId: string, { value, alternative }: UnknownRecord): SecretSubmission {
  const hasValue = typeof value === 'string' && value !== '';
  const hasAlternative = typeof alternative === 'string' && alternative !== '';
  if (hasValue && !hasAlternative) return { secretId, value };
  if (hasAlternative && !hasValue) return { secretId, alternative };
  throw new TypeError('Secret submission must carry exactly one non-empty value or alternative instruction');
}

/** What goes on with a turn that ended while its question was open. */
interface InactiveQuestionDecision {
  prompt: string;
  /** Shown in place of the prompt. */
  presentation: UserPresentation;
}

/**
 * Distinguishes four cases: dismissed, timed out without answers, timed out with answers given in
 * the user's place, and answered by the user. The early returns handle the first two; the last two
 * share one form and differ in their wording and the isUnattended mark.
 */
export function inactiveQuestionDecision(
  questions: readonly AgentQuestion[],
  resolution: QuestionResolution,
  answers: readonly (readonly string[])[] = [],
): InactiveQuestionDecision {
  const opening = 'Your previous turn ended while waiting for the user to answer a question.';
  if (resolution === 'dismissed') {
    return {
      prompt: `${opening}\n\nThe user dismissed that question. Continue the original task without an answer, using the persisted conversation context. Do not ask the same question again unless continuing is genuinely impossible.`,
      presentation: { action: 'Dismissed agent question' },
    };
  }
  const isUnattended = resolution === 'timed_out';
  // The default empty list leads here when a timeout comes without answers. With at least one
  // entry the timeout goes on to the common form below.
  if (isUnattended && answers.length === 0) {
    return {
      prompt: `${opening}\n\n${NOBODY_ANSWERED} Continue the original task without an answer, using the persisted conversation context.`,
      presentation: { action: 'Nobody answered', isUnattended },
    };
  }
  // Pairs by index; a question without an entry keeps its place with an empty list, so later
  // answers do not shift.
  const decisions = questions.map(({ prompt }, index) => ({ question: prompt, answers: answers[index] ?? [] }));
  return {
    prompt: [
      opening,
      isUnattended
        ? "Nobody answered. Continue the original task using the persisted conversation context and the answers below, which were given in the user's place."
        : 'Continue the original task using the persisted conversation context and the user decisions below.',
      JSON.stringify(decisions),
    ].join('\n\n'),
    presentation: {
      action: isUnattended ? 'Answered for you' : 'Answered agent question',
      body: decisions.map((decision) => `${decision.question}: ${decision.answers.join(', ')}`).join('\n'),
      ...(isUnattended && { isUnattended }),
    },
  };
}

/** The commands a permission request names, wherever its harness puts them; each once, in the order found. */
export function permissionCommands(metadata: UnknownRecord): string[] {
  // A Set keeps the order of first insertion, so removing repeats does not reorder the commands.
  return [...new Set(commandsOf(metadata, 0))];
}

/**
 * Goes depth first in key order. A command field that holds a record yields no text itself but is
 * still searched, so { command: { cmd: "ls" } } gives "ls".
 */
function commandsOf(record: UnknownRecord, depth: number): string[] {
  return Object.entries(record).flatMap(([key, value]) => {
    const named = COMMAND_FIELDS.has(key) ? commandTexts(value) : [];
    return isRecord(value) && depth < MAX_METADATA_DEPTH ? [...named, ...commandsOf(value, depth + 1)] : named;
  });
}

/** The words of a command each count as one too: a list may also hold several commands. */
function commandTexts(value: unknown): string[] {
  if (typeof value === 'string') return value.trim() === '' ? [] : [value.trim()];
  if (!Array.isArray(value)) return [];
  // Items that are not texts, or are blank, are dropped before joining. ["git", "status"] gives
  // "git status", "git" and "status"; a list with nothing usable gives no command, not an empty
  // one.
  const texts = value.filter((item): item is string => typeof item === 'string' && item.trim() !== '');
  return texts.length === 0 ? [] : [texts.join(' ').trim(), ...texts.map((text) => text.trim())];
}
