import { VALUED_GIT_OPTION } from '../../../lib/commands/git-options.ts';
import { PACKAGE_RUNNER_NAMES, WRAPPER_NAMES } from '../../../lib/commands/wrapped-command.ts';

/** What patterns for commands are put together from. All of it is bounded, for agents write commands of any length. */

/** The rest of one simple command. */
export const REST = String.raw`[^;&|\n]{0,1000}?`;
const WRAPPERS = [
  ...WRAPPER_NAMES,
  ...PACKAGE_RUNNER_NAMES.map((name) => name.replace(' ', String.raw`\s+`)),
  'if|elif|while|until|then|do|else|coproc|eval|execdir|ok|okdir',
  String.raw`cmd(?:\.exe)?\s+/[ck]|(?:pnpm|yarn)\s+(?:exec|dlx)`,
].join('|');
/** These name a file, a machine or a mask before the command. */
const WRAPPERS_WITH_OPERAND = 'flock|chroot|ssh|taskset';
/** The word behind an option may be its value or the command; both are tried. */
const OPTIONS = String.raw`(?:\s+(?:-\S+(?:\s+[^\s;&|\d-][^\s;&|]{0,200})?|\d[\w.]{0,20})){0,5}`;
export const WRAPPED = String.raw`\b(?:(?:${WRAPPERS})|(?:${WRAPPERS_WITH_OPERAND})${OPTIONS}\s+[^\s;&|-]\S{0,200})${OPTIONS}\s+["']?`;
/** What is set for one command. It stays in its line, as whatever stands at the start of one: else each line would be read again from every line above it. */
const VARIABLES = String.raw`(?:\w{1,64}=\S{0,200}[^\S\n]+){0,16}`;
/** Where a command begins: in the open, behind a wrapper, or in the text given to a shell. */
export const START = String.raw`(?:^|[;&|(){!\n${'`'}]|(?:\s-\w*c|\btrap|\beval|\bsystem\(?|\b(?:exec|spawn|run|call|popen)\w*\(\[?)\s*["']|${WRAPPED})[^\S\n]*${VARIABLES}(?:[\w\x80-\uffff.~/-]{0,200}/)?`;
/** Any of these commands. Where one may begin takes longer to find than which it is. */
export const begins = (...commands: readonly string[]): string => `${START}(?:${commands.join('|')})`;
/** Behind `xargs` a command needs no operand. */
export const END = String.raw`(?=[\s;&|)"'${'`'}]|$)`;
export const SHELL = '(?:ba|z|da|k|a|fi|c|tc)?sh|pwsh|powershell|iex|invoke-expression';
export const LANGUAGE = String.raw`i?python[\d.]*|pypy[\d.]*|node|nodejs|nodemon|tsx|ts-node|ts-node-dev|bun|deno|ruby|perl|php|lua|[rR]script|julia|groovy|elixir|osascript|emacs`;
export const RUNS_LANGUAGE = new RegExp(`^(?:${LANGUAGE})$`);
export const DOWNLOAD = String.raw`\b(?:curl|wget|iwr|irm|invoke-webrequest|invoke-restmethod)\b`;
/** Nobody has read what comes out. */
export const DECODER = String.raw`\b(?:base64\s+(?:-\w*d|--decode)|xxd\s+(?:-\w+\s+)*-\w*r|openssl\s+\w+\s)`;
export const PIPED_TO = String.raw`(?<!\|)\|&?\s*(?:${WRAPPED})?${VARIABLES}(?:[\w\x80-\uffff.~/-]{0,200}/)?`;
/** Where databases and their like take requests, mostly on this machine: what is deleted there is data, and no test's item. */
export const DATABASE_PORTS = '2375|2379|5984|6333|7700|8086|8108|8200|8500|8983|9200|15672';
/** A short option among others, or one of its long names. */
export const option = (letters: string, long: string): string =>
  String.raw`${REST}(?<=\s)(?:-[a-z]{0,8}[${letters}][a-z]{0,8}|--(?:${long}))${END}`;
export const GIT = String.raw`\bgit(?:\s+(?:${VALUED_GIT_OPTION}\s+\S+|-(?![cC]\s)\S+)){0,8}\s+`;
/** Between a program and what it is to do; each may have a value. */
export const OPTIONS_BEFORE = String.raw`(?:\s+-\S+(?:\s+[^\s;&|-][^\s;&|]{0,200})?){0,8}`;
