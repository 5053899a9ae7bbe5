import { basename } from 'node:path';
import { allSegments, type ShellSegment, shellSegments } from '../../../lib/commands/shell-segments.ts';
import { RUNS_LANGUAGE } from './command-patterns.ts';
import { commandWordsOf, givenText, startedFile, writtenBy } from './command-words.ts';

/** They take a text as it is. */
const TAKES_TEXT = /^(?:cat|tee|gh|patch|git (?:commit|tag|notes|apply|am))(?: |$)/;

/** They may run a text, or have a database do so. */
const RUNS_TEXT =
  /\b(?:subprocess|system|popen|eval|execfile|child_process|shelljs|connect|query|execute\w*)\b|(?:exec|spawn|run|call|sh)\w*[(`]|%x/i;
const LITERAL = /"""[^]*?"""|'''[^]*?'''|"(?:\\.|[^"\\\n])*"|'(?:\\.|[^'\\\n])*'|`(?:\\.|[^`\\$])*`/g;
const LONG_TEXT = 200;
const END = 'END OF TEXT';
/** A name may be called, and an address tells which machine is meant. */
const NAME = /^.(?:\w*|https?:.*).$/s;

/**
 * A command without the texts of here documents that it only prints, writes into files or gives to git as a message. In a
 * file that the same command starts, a text counts as if it stood there.
 */
function withoutDocuments(command: string): string {
  const steps = stepsWithInputs(command);
  const started = new Set(steps.map(startedFile));
  const isPiped = steps.some(({ joint }) => joint === '|');
  return withInputs(command, steps, (input, { tokens, text }, next) => {
    if (!TAKES_TEXT.test(commandWordsOf({ tokens }).join(' '))) return input;
    const files = writtenBy({ tokens });
    const isRead = /<<-?\s*[^\s'"-]/.test(text) && /\$\(|`/.test(input);
    const isHandedOn = files.length === 0 ? isPiped : next?.joint === '|' || !files.every(isPlainFile);
    return isRead || isHandedOn || files.some((file) => started.has(basename(file))) ? input : '';
  });
}

/** A command without what the programs in its here documents only handle as text, as when they edit a source file. */
export function withoutLiterals(command: string, isKept = (text: string): boolean => NAME.test(text)): string {
  return withInputs(command, stepsWithInputs(command), (input, step) => {
    if (!RUNS_LANGUAGE.test(commandWordsOf(step)[0] ?? '')) return input;
    const code = input.replace(LITERAL, (text) => (isKept(text) ? text : '""'));
    return RUNS_TEXT.test(code) ? input : code;
  });
}

/** What a command writes into files that it then starts, each as if it were given to its program at once. */
export function startedTexts(command: string): string[] {
  const steps = allSegments(command);
  return steps.flatMap((step) => {
    const files = writtenBy(step).map((file) => basename(file));
    const starter = steps.find((each) => files.includes(startedFile(each) ?? ''));
    const text = starter && givenText(step);
    if (!text) return [];
    const [program = ''] = commandWordsOf(starter);
    return RUNS_LANGUAGE.test(program) ? `${program} <<'${END}'\n${text}\n${END}` : text.replace(/^#!.*\n/, '');
  });
}

/** A command without its long texts, which name no file. */
export const withoutLongTexts = (command: string): string =>
  withoutLiterals(withoutDocuments(command), (text) => text.length < LONG_TEXT);

/** No device or program gets what is written there. */
const isPlainFile = (file: string): boolean => !/^\/(?:dev|proc)\/(?!null$)|[()]/.test(file);

const stepsWithInputs = (command: string): readonly ShellSegment[] =>
  (command.includes('<<') && shellSegments(command, { posix: true })) || [];

/** A command with other texts in its here documents. */
function withInputs(
  command: string,
  steps: readonly ShellSegment[],
  change: (input: string, step: ShellSegment, next: ShellSegment | undefined) => string,
): string {
  let written = '';
  let end = 0;
  for (const [at, step] of steps.entries()) {
    const { input, inputAt } = step;
    if (input === undefined || inputAt === undefined) continue;
    written += command.slice(end, inputAt) + change(input, step, steps[at + 1]);
    end = inputAt + input.length;
  }
  return written + command.slice(end);
}
