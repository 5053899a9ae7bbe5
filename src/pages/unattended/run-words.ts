/*
 * Puts into words what came of things nobody watched: runs that ended, runs that were missed and
 * cards that ran out. Only `describeRun` and its helper `outcomeOf` ask the app; the other
 * functions work from the record or text they are given.
 */
import { APP_NAME } from '../../lib/brand.ts';
import { assistantResultText } from '../../lib/conversation/assistant-result.ts';
import { NOBODY_ANSWERED } from '../../lib/conversation/unanswered-questions.ts';
import { failureInWords } from '../../lib/failure-words.ts';
import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { BackgroundRun, MissedRun } from '../../lib/types/assistant.ts';
import type { AutoAnswer } from '../../lib/types/auto-answer.ts';
import { ASSISTANT_SPACE_ID } from '../../lib/types/thread.ts';
import { undoneBy } from '../../lib/workspace/thread-needs.ts';
import { plainWords } from '../state/plain-words.ts';

export interface RunWords {
  /** What it was to do, unless that was deleted. */
  task: string | undefined;
  /** What came of it, in a line. */
  outcome: string;
  /** It ended well, and left something undone. */
  isShort: boolean;
}

export async function describeRun(api: PageApi, run: BackgroundRun): Promise<RunWords> {
  // All three are asked for at once. A failed `thread:get` fails the whole description, while
  // messages that cannot be loaded do not, since `outcomeOf` catches that.
  const [task, thread, outcome] = await Promise.all([
    api.invoke('thread:get', ASSISTANT_SPACE_ID, run.taskId),
    api.invoke('thread:get', ASSISTANT_SPACE_ID, run.runThreadId),
    outcomeOf(api, run),
  ]);
  const undone = thread ? undoneBy(thread) : undefined;
  return {
    task: task?.title,
    outcome: undone ? `${undone}. ${outcome}` : outcome,
    isShort: undone !== undefined,
  };
}

async function outcomeOf(api: PageApi, { outcome, errorSummary, runThreadId }: BackgroundRun): Promise<string> {
  // A run that did not complete loads no messages. Its summary is put in plain words if there are
  // some for it, else shown as it stands, and a missing or empty one gives the fixed sentence.
  if (outcome !== 'completed')
    return errorSummary ? (failureInWords(errorSummary) ?? errorSummary) : 'The run did not finish.';
  const messages = await api.invoke('agent:loadMessages', ASSISTANT_SPACE_ID, runThreadId, 1).catch(() => []);
  const said = messages.flatMap(({ role, parts }) =>
    role === 'assistant' ? parts.flatMap((part) => (part.type === 'text' ? [part.text] : [])) : [],
  );
  // `firstLine` gives an empty string when nothing was said, hence `||` and not `??`. Messages
  // that failed to load end here as `Finished`, too.
  return firstLine(assistantResultText(said.join('\n'))) || 'Finished';
}

/** The first words of an answer, without the signs of Markdown. */
export function firstLine(text: string): string {
  const lines = plainWords(text).split('\n');
  // A line needs a letter or a digit in any script to count: of the lines `---` and ` Done. ` the
  // second is taken, as `Done.`.
  return lines.find((each) => /[\p{L}\p{N}]/u.test(each))?.trim() ?? '';
}

export function missedWords({ reason }: MissedRun): string {
  if (reason === 'app-closed') return `Missed: ${APP_NAME} was closed`;
  if (reason === 'not-started') return 'Missed: the run could not be started';
  // Any reason not named above gets the last sentence.
  return reason === 'at-work' ? 'Missed: the run before was not done yet' : 'Missed: the computer was asleep or busy';
}

/** All that a card asked which ran out. */
export const questionOf = ({ entries }: AutoAnswer): string =>
  entries.map(({ prompt }) => prompt).join(' ') || 'A question';

/** What became of a card that ran out. */
export function decisionOf({ outcome, kind, entries }: AutoAnswer): string {
  // `NOBODY_ANSWERED` stands among the picks as a marker, so it is taken out of the list and
  // remembered in `isPart`. An entry without picks adds nothing.
  const answers = entries.flatMap(({ picked }) => picked ?? []);
  const picked = answers.filter((answer) => answer !== NOBODY_ANSWERED).join(', ');
  const isPart = answers.includes(NOBODY_ANSWERED);
  // Must come before the look at `outcome`: an auto-answered card with only markers would
  // otherwise read `Answered with: ` and then nothing but the rest.
  if (!picked && isPart) return NOBODY_ANSWERED;
  if (outcome === 'auto-answered') return `Answered with: ${picked}${isPart ? '. Nobody answered the rest' : ''}`;
  // For secrets the picks only decide between the two sentences and are not repeated in them.
  if (kind === 'secret') return picked ? 'Nobody finished the secrets in time' : 'Nobody gave the secret in time';
  return picked ? `No answer in time: ${picked}` : 'No answer in time';
}
