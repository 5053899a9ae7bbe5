import { basename } from 'node:path';
import type { ShellSegment } from '../../../lib/commands/shell-segments.ts';
import type { StepEffect } from '../../../lib/commands/shell-steps.ts';
import { printedText } from '../../../lib/commands/shell-words.ts';
import { commandWordsOf, startedFile, writtenBy } from './command-words.ts';
import { isScratchDatabase } from './lost-data.ts';

const GIT_READS = /^(?:grep|log|diff|show|blame|ls-files|status)$/;
/** Of `sed`, without the letter that runs the result. */
const REPLACEMENT = /^s([/|#,@])(?:\\.|(?!\1)[^\\\n])*\1(?:\\.|(?!\1)[^\\\n])*\1[gIip\d]*$/;
/** Into the void or an ordinary file. */
const OUTPUT = /\d?(?:>\s?&\d|>>?\s?(?:\/dev\/null|(?!\/(?:dev|proc)\/)[\w\x80-\uffff.~/-]+))(?=[\s;&|)]|$)/g;

/** The message of a commit or a request, as agents write it. */
const MESSAGE =
  /(?<=\s(?:-(?!c)\w?m|--(?:message|body|title|notes|description)|(?<=\bgh\s[^;&|\n]{0,400}\s)-[bnt])[ =]"?)\$\(cat <<-?\s*(['"])(\w+)\1\n(?:(?!\t*\2\b)[^\n]*\n)*\2\s*\)/g;
/** A plain text in quotes as the message, or else what must be read over to know where quotes begin. */
const QUOTED_MESSAGE =
  /(?<=(?:^|[;&|(\n])\s{0,9})((?:git\s+(?:commit|tag)|gh\s+(?:pr|issue|release))\s(?:[^;&|\n"'`$()\\]{0,400}\s)?(?:-\w?m|-[btn]|--(?:message|body|title|notes|description))[ =])(?:"(?:[^"$`\\]|\\.)*"|'[^']*'(?:\\''[^']*')*)|\\.|'[^']*'|"(?:[^"\\]|\\.)*"/gs;

/** Behind it, as in `"$(echo "it's")"`, nothing tells which quotes begin a text. */
const OPENS_COMMAND = /^".*(?:\$\(|`)/s;

/** They do nothing else once they are asked for help, wherever that word stands. */
const HELP =
  /(?<=(?:^|[;&|(\n])\s{0,9})(?:kubectl|oc|helm|terraform|tofu|pulumi|docker|docker-compose|podman|gcloud|az|gh|heroku|fly|flyctl|doctl|vercel|netlify|wrangler|firebase|supabase|cdk)(?:\s{1,9}(?!(?:run|exec|ssh|create)\s)[a-z][\w:-]{0,40}){0,4}[ \t]{1,9}(?:--?help|-h)(?=\s{0,9}(?:$|[;&|)\n]|2>&1))/g;

/** An installation writes it anew. */
const LOCK_RESTORED =
  /(?<=(?:^|[;&|(\n])\s{0,9})git\s{1,9}(?:checkout|restore)\s{1,9}(?:(?:[\w/][\w./-]{0,99}\s{1,9})?--\s{1,9})?(?:[\w-][\w./-]{0,200}\/)?(?:package-lock\.json|pnpm-lock\.yaml|[\w-]{1,40}\.lock)(?=\s{0,9}(?:$|[;&|)\n]|2>&1))/g;

/** It shows when a certificate ends and whose it is, and never a key. */
const SHOWN_CERTIFICATE =
  /(?<=(?:^|[;&|(\n])\s{0,9})openssl\s{1,9}x509(?:\s{1,9}-(?:in\s{1,9}[\w./~-]{1,200}|noout|text|dates|enddate|startdate|subject|issuer|fingerprint|ext\s{1,9}\w{1,40})){1,9}(?=\s{0,9}(?:$|[;&|)\n]|2>&1))/g;

/** A command without the steps that harm nothing, though their words are those of others that do. */
export const withoutHarmless = (command: string): string =>
  withoutMessages(command).replace(HELP, 'true').replace(LOCK_RESTORED, 'true').replace(SHOWN_CERTIFICATE, 'true');

/** What of a command may run: not what it only looks for, shows or replaces. */
export function runningPart(
  command: string,
  steps: readonly ShellSegment[],
  kinds: readonly (StepEffect['kind'] | undefined)[],
): { text: string; steps: readonly ShellSegment[] } {
  // What is looked for, shown or replaced is no command, unless it goes on to a program that may run it.
  const started = new Set(steps.map(startedFile));
  const isStarted =
    steps.some((step) => writtenBy(step).some((file) => started.has(basename(file)))) ||
    steps.some((step, at) => step.joint === '|' && kinds[at] !== 'reads' && !handlesText(step));
  const staysText = !isStarted && !/<<|[$<=]\(|[`>]|\$'[^']*\\'/.test(command.replace(OUTPUT, ''));
  const run = staysText
    ? steps.filter((step) => !handlesText(step) && !isScratchDatabase(commandWordsOf(step)))
    : steps;
  return run.length < steps.length
    ? { text: run.map((step) => `${step.joint} ${step.text}`).join('\n'), steps: run }
    : // As `printf` writes it.
      { text: isStarted ? printedText(command) : command, steps };
}

/** A command without the texts for people that it hands on. */
export function withoutMessages(written: string): string {
  const command = written.replace(MESSAGE, 'text');
  // Here a quote may stand alone.
  if (/<<|#|\$'/.test(command)) return command;
  const withoutFirst = (text: string): string => {
    let isSure = true;
    return text.replace(QUOTED_MESSAGE, (found: string, start?: string) => {
      isSure &&= !OPENS_COMMAND.test(found.replace(/\$\([^()]*\)|`[^`]*`/g, ''));
      return start && isSure ? `${start}text` : found;
    });
  };
  // A title and what is said below it.
  return withoutFirst(withoutFirst(command));
}

/** It searches, shows or replaces its words, and runs none of them. */
function handlesText(step: ShellSegment): boolean {
  const [name = '', ...rest] = commandWordsOf(step);
  if (/^(?:echo|printf|uniq)$/.test(name)) return true;
  if (name === 'sed') return rest.some((token) => REPLACEMENT.test(token)) && rest.every(isReplacementOrFile);
  const given = name === 'git' ? rest.slice(1) : rest;
  const isSearch = name.endsWith('grep') || name === 'rg' || (name === 'git' && GIT_READS.test(rest[0] ?? ''));
  return isSearch && !given.some((token) => /^(?:--pre\b|-O|--o[pu]|--ext)/.test(token));
}

const isReplacementOrFile = (token: string): boolean =>
  REPLACEMENT.test(token) || /^(?:-[Einr]*e?|-i\.\w+|[\w\x80-\uffff@./*-]*\.\w+)$/.test(token);
