import { basename } from 'node:path';
import type { ShellSegment } from '../../../lib/commands/shell-segments.ts';
import type { StepEffect } from '../../../lib/commands/shell-steps.ts';
import { commandWordsOf, startedFile } from './command-words.ts';

const GIT_READS = /^(?:grep|log|diff|show|blame|ls-files|status)$/;
/** Of `sed`, without the letter that runs the result. */
const REPLACEMENT = /^s([/|#,@])(?:\\.|(?!\1)[^\\\n])*\1(?:\\.|(?!\1)[^\\\n])*\1[gIip\d]*$/;
const DROPPED_OUTPUT = /\d?>\s?(?:\/dev\/null|&\d)(?=[\s;&|)]|$)/g;

/** The message of a commit or a request, as agents write it. */
const MESSAGE =
  /(?<=\s(?:-\w?m|--(?:message|body|title|notes|description))[ =]"?)\$\(cat <<-?\s*(['"])(\w+)\1\n[^]*?\n\s*\2\s*\)/g;
/** A plain text in quotes as the message, or else what must be read over to know where quotes begin. */
const QUOTED_MESSAGE =
  /(?<=(?:^|[;&|(\n])\s{0,9})((?:git\s+(?:commit|tag)|gh\s+(?:pr|issue|release))\s(?:[^;&|\n"'`$()\\]{0,400}\s)?(?:-\w?m|--(?:message|body|title|notes|description))[ =])(?:"[^"$`\\]*"|'[^']*')|\\.|'[^']*'|"(?:[^"\\]|\\.)*"/gs;

/** What is read, or run in a place of its own: an image, a test with the files that it has made. */
const DOCUMENT =
  /(?:^|\/)(?:Dockerfile[\w.-]*|[\w.-]+\.(?:mdx?|txt|html|css)|[\w.-]+[._](?:test|spec)\.(?:[cm]?[jt]sx?|go|rb|php)|test_\w+\.py)$/;

/** What of a command may run: not what it only writes to a file, looks for, shows or replaces. */
export function runningPart(
  command: string,
  steps: readonly ShellSegment[],
  kinds: readonly (StepEffect['kind'] | undefined)[],
): { text: string; steps: readonly ShellSegment[] } {
  const outside = steps.map((step) => step.text).join('\n');
  // The text of a here document is only data for a command that writes it to a file. Behind a quoted word it stays as it is.
  const isData =
    command.includes('<<') &&
    !/\$\(|`/.test(/<<-?[ \t]*[^\s'"-]/.test(command) ? command : outside) &&
    steps.length > 0 &&
    kinds.every((kind) => kind === 'reads' || kind === 'writes' || kind === 'enters');
  if (isData) return { text: outside, steps };
  const started = new Set(steps.map(startedFile));
  const documents = steps.filter((step, at) => {
    const name = kinds[at] === 'reads' ? writtenDocument(step) : undefined;
    return name !== undefined && !started.has(name);
  });
  if (documents.length > 0) {
    const text = steps.map(
      (step) => `${step.joint} ${step.text}\n${documents.includes(step) ? '' : (step.input ?? '')}`,
    );
    return { text: text.join('\n'), steps };
  }
  // What is looked for, shown or replaced is no command, unless it goes on to a program that may run it.
  const staysText =
    !/<<|[$<=]\(|[`>]|\$'[^']*\\'/.test(command.replace(DROPPED_OUTPUT, '')) &&
    steps.every((step, at) => step.joint !== '|' || kinds[at] === 'reads' || handlesText(step));
  const run = staysText ? steps.filter((step) => !handlesText(step)) : steps;
  return run.length < steps.length
    ? { text: run.map((step) => `${step.joint} ${step.text}`).join('\n'), steps: run }
    : { text: command, steps };
}

function writtenDocument({ tokens, text, input }: ShellSegment): string | undefined {
  if (input === undefined || (/<<-?\s*[^\s'"-]/.test(text) && /\$\(|`/.test(input))) return undefined;
  const at = tokens.findIndex((token) => token.startsWith('>'));
  const file = at < 0 ? '' : tokens[at]?.replace(/^>+/, '') || (tokens[at + 1] ?? '');
  return DOCUMENT.test(file) ? basename(file) : undefined;
}

/** A command without the texts for people that it hands on. */
export function withoutMessages(written: string): string {
  const command = written.replace(MESSAGE, 'text');
  // Here a quote may stand alone.
  if (/<<|#|\$'/.test(command)) return command;
  const withoutFirst = (text: string): string =>
    text.replace(QUOTED_MESSAGE, (found: string, start?: string) => (start ? `${start}text` : found));
  // A title and what is said below it.
  return withoutFirst(withoutFirst(command));
}

/** It searches, shows or replaces its words, and runs none of them. */
function handlesText(step: ShellSegment): boolean {
  const [name = '', ...rest] = commandWordsOf(step);
  if (name === 'echo' || name === 'uniq') return true;
  if (name === 'sed') return rest.some((token) => REPLACEMENT.test(token)) && rest.every(isReplacementOrFile);
  const given = name === 'git' ? rest.slice(1) : rest;
  const isSearch = name.endsWith('grep') || name === 'rg' || (name === 'git' && GIT_READS.test(rest[0] ?? ''));
  return isSearch && !given.some((token) => /^(?:--pre\b|-O|--o[pu]|--ext)/.test(token));
}

const isReplacementOrFile = (token: string): boolean =>
  REPLACEMENT.test(token) || /^(?:-[Einr]*e?|-i\.\w+|[\w@./*-]*\.\w+)$/.test(token);
