import { basename } from 'node:path';
import { segmentOperands, type ShellSegment } from '../../../lib/commands/shell-segments.ts';
import { writtenFiles } from '../../../lib/commands/shell-targets.ts';
import { printedText } from '../../../lib/commands/shell-words.ts';
import { behindWrapper } from '../../../lib/commands/wrapped-command.ts';
import { LANGUAGE, SHELL } from './command-patterns.ts';

/** Signs and words of the shell, and variables. */
const BEFORE_COMMAND = /^(?:then|do|else|if|while|until|coproc|!|\{|\(|[\w-]+\(\)|[\w*|"'-]+\)|\w+=.*)$/s;
const RUNS_FILE = new RegExp(`^(?:${SHELL}|${LANGUAGE}|source|\\.)$`, 'i');
const COPIES = /^(?:cp|mv|install|rsync)$/;
/** They print what they read, or a part of it, maybe in other words. */
const PASSES_ON = /^(?:cat|head|tail|sed|g?awk|tr|grep|envsubst)$/;
const INPUT = /(?:^|\s)<\s?([^\s<(]\S*)/;
/** When a line of a timetable runs. */
const TIMES = /^\s*(?:@\w+|(?:[\w*/,-]+\s+){5})/gm;
const SUBSTITUTED = /(?<!\\)\$\(([^()]{1,1000})(?:\)|$)|(?<!\\)`([^`]{1,1000})`/g;
/** As `wipe() {` and `function wipe`. */
const FUNCTION = /^(?:function\s+([\w-]+)|([\w-]+)\s*\(\s*\))[\s()]*/;

/** The words of the command that a step runs, wherever it stands. */
export function commandWordsOf({ tokens }: Pick<ShellSegment, 'tokens'>): string[] {
  let words = tokens.map((token, at) => (at === 0 ? token.replace(/^\(+(?=.)/, '') : token));
  for (let start = 1; start > 0; words = words.slice(start))
    start = BEFORE_COMMAND.test(words[0] ?? '')
      ? 1
      : words[0] === 'case'
        ? words.indexOf('in') + 1
        : behindWrapper(words);
  return words.map(withoutShellEnd);
}

/** Without the brackets that end a group of commands. Those of a name stay, as in `photos (2)`. */
function withoutShellEnd(word: string): string {
  const own = word.split('(').length - 1;
  const [ending = ''] = /(?<=[^()])\)+$/.exec(word) ?? [];
  const surplus = Math.min(ending.length, word.split(')').length - 1 - own);
  return surplus > 0 ? word.slice(0, -surplus) : word;
}

/** The name of the file that a step runs, as in `./a.sh` and `python3 tools/a.py`. */
export function startedFile(step: Pick<ShellSegment, 'tokens'>): string | undefined {
  const [program = '', ...rest] = commandWordsOf(step);
  const file = RUNS_FILE.test(basename(program))
    ? rest.map((word) => word.replace(/^</, '')).find((word) => /^[^-]/.test(word))
    : undefined;
  return file === undefined ? (program.includes('/') ? basename(program) : undefined) : basename(file);
}

/** The files that a step writes, by redirection or with `tee`. */
export function writtenBy(step: Pick<ShellSegment, 'tokens'>): string[] {
  const [program, ...words] = commandWordsOf(step);
  const named = program === 'tee' ? words.filter((word) => !/^-|[<>]/.test(word)) : [];
  return [...writtenFiles(step.tokens), ...named];
}

/** The files whose texts a step writes into another. A folder gets them under their own names. */
export function copiedBy(step: Pick<ShellSegment, 'tokens'>): { from: readonly string[]; to: string }[] {
  const given = commandWordsOf(step);
  const words = given[0] === 'git' && given[1] === 'mv' ? given.slice(1) : given;
  const operands = segmentOperands(words);
  if (COPIES.test(words[0] ?? '')) {
    const [to = '', ...from] = operands.toReversed();
    return [{ from: from.slice(0, 1), to }, ...from.map((name) => ({ from: [name], to: `${to}/${basename(name)}` }))];
  }
  const from = PASSES_ON.test(words[0] ?? '') ? [...operands, inputOf(words) ?? ''] : [];
  return from.length > 0 ? writtenBy(step).map((to) => ({ from, to })) : [];
}

/** As in `sh < a.sh`. */
export const inputOf = (words: readonly string[]): string | undefined => INPUT.exec(words.join(' '))?.[1];

/** What a step writes, if the command tells. */
export function givenText(step: ShellSegment): string | undefined {
  const [program = '', ...words] = commandWordsOf(step);
  return step.input ?? (/^(?:echo|printf)$/.test(program) ? printedText(words.join(' ')) : undefined);
}

/** The text that a step hands to a shell, a timetable or another language, in a here document or through a pipe. */
export function handedText(step: ShellSegment, next: ShellSegment | undefined): string | undefined {
  if ([step, next].some((each) => each && commandWordsOf(each).join(' ') === 'crontab -'))
    return givenText(step)?.replace(TIMES, '');
  const runs = (each: ShellSegment): boolean => RUNS_FILE.test(basename(commandWordsOf(each)[0] ?? ''));
  return runs(step) || (next?.joint === '|' && runs(next)) ? givenText(step) : undefined;
}

/** The commands whose output stands in a text, as in `$(cat a.txt)`. One with brackets of its own counts to the first. */
export const substitutedIn = (text: string): string[] =>
  Array.from(text.matchAll(SUBSTITUTED), ([, inner, ticked = '']) => inner ?? ticked);

/** Without quotes around it, a pipe in brackets goes on in the next steps. */
export const pipeWithin = ({ text }: ShellSegment, later: readonly ShellSegment[]): readonly ShellSegment[] =>
  /\$\([^)]*$/.test(text) ? givenTo(later) : [];

/** The same of a step, with the commands that have filled the variables in it. */
export function outputsIn(
  step: ShellSegment,
  later: readonly ShellSegment[],
  held: ReadonlyMap<string, readonly string[]>,
): string[] {
  const text = [step, ...pipeWithin(step, later)].map((each) => each.text).join(' | ');
  const variables = held.size > 0 ? Array.from(text.matchAll(/\$\{?(\w{1,64})/g), ([, name = '']) => name) : [];
  return [...new Set([...substitutedIn(text), ...variables.flatMap((name) => held.get(name) ?? [])])];
}

/** The steps that get what one before them prints, with all of a loop that reads it. */
export function givenTo(later: readonly ShellSegment[]): readonly ShellSegment[] {
  const end = later.findIndex(({ joint }) => joint !== '|');
  const piped = later.slice(0, end < 0 ? later.length : end);
  if (!piped.some(({ tokens }) => /^(?:while|for)$/.test(tokens[0] ?? ''))) return piped;
  const done = later.findIndex(({ tokens }) => tokens[0] === 'done') + 1;
  return done > 0 ? [...later.slice(0, done), ...givenTo(later.slice(done))] : later;
}

/** The functions that a text defines, with what each of them runs. */
export function functionsIn(steps: readonly ShellSegment[]): ReadonlyMap<string, string> {
  const functions = new Map<string, string[]>();
  let body: string[] | undefined;
  let depth = 0;
  for (const { tokens, text, joint } of steps) {
    const [opening = '', ...names] = FUNCTION.exec(text) ?? [];
    const name = names.find(Boolean);
    if (name !== undefined) {
      functions.set(name, (body = []));
      depth = 0;
    }
    body?.push(name === undefined ? `${joint} ${text}` : text.slice(opening.length));
    depth += tokens.filter((token) => token === '{').length - (tokens[0] === '}' ? 1 : 0);
    if (tokens[0] === '}' && depth <= 0) body = undefined;
  }
  return new Map(Array.from(functions, ([name, lines]) => [name, lines.join(' ')]));
}
