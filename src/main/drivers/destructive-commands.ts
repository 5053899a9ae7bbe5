import { shellSegments } from '../../lib/commands/shell-segments.ts';
import { stepEffect } from '../../lib/commands/shell-steps.ts';
import { commandName } from '../../lib/commands/shell-targets.ts';

/** The rest of one simple command; bounded, for agents write commands of any length. */
const REST = String.raw`[^;&|\n]{0,1000}?`;
const WRAPPERS =
  'if|elif|while|until|then|do|else|coproc|sudo|doas|pkexec|runuser|env|xargs|parallel|exec|execdir|ok|okdir|command|builtin|nohup|setsid|timeout|nice|ionice|chrt|stdbuf|strace|ltrace|watch|unshare|systemd-run|caffeinate|time|eval|busybox|toybox';
/** These name a file, a machine or a mask before the command. */
const WRAPPERS_WITH_OPERAND = 'flock|chroot|ssh|taskset';
/** The word behind an option may be its value or the command; both are tried. */
const OPTIONS = String.raw`(?:\s+(?:-\S+(?:\s+[^\s;&|\d-][^\s;&|]{0,200})?|\d[\w.]{0,20})){0,8}`;
const WRAPPED = String.raw`\b(?:(?:${WRAPPERS})|(?:${WRAPPERS_WITH_OPERAND})${OPTIONS}\s+[^\s;&|-]\S{0,200})${OPTIONS}\s+["']?`;
/** Where a command begins: in the open, behind a wrapper, or in the text given to a shell. */
const START = String.raw`(?:^|[;&|(){!\n${'`'}]|(?:\s-\w*c|\btrap|\beval|\bsystem\(?|\b(?:exec|spawn|run|call|popen)\w*\(\[?)\s*["']|${WRAPPED})\s*(?:\w{1,64}=\S{0,200}\s+)*(?:[\w.~/-]{0,200}/)?`;
/** Behind `xargs` a command needs no operand. */
const END = String.raw`(?=[\s;&|)"'${'`'}]|$)`;
const SHELL = '(?:ba|z|da|k|a|fi|c|tc)?sh|pwsh|powershell|iex|invoke-expression';
const LANGUAGE = String.raw`python[\d.]*|node|nodejs|bun|deno|ruby|perl|php|lua`;
const DOWNLOAD = String.raw`\b(?:curl|wget|iwr|irm|invoke-webrequest|invoke-restmethod)\b`;
const PIPED_TO = String.raw`(?<!\|)\|&?\s*(?:${WRAPPED})?(?:\w{1,64}=\S{0,200}\s+)*(?:[\w./-]{0,200}/)?`;
/** A short option among others, or one of its long names. */
const option = (letters: string, long: string): string =>
  String.raw`${REST}(?<=\s)(?:-[a-z]{0,8}[${letters}][a-z]{0,8}|--(?:${long}))${END}`;
const GIT = String.raw`\bgit(?:\s+-(?:[cC]\s+\S+|(?![cC]\s)\S+)){0,8}\s+`;

/** What removes, overwrites or throws away more than one edit would. */
export const DESTRUCTIVE_COMMAND_PATTERNS: readonly RegExp[] = [
  `${START}(?:rm|unlink|shred|srm)${END}`,
  String.raw`(?<![\w-])rm\s+(?:-\S+\s+){0,8}-(?:-recursive|\w*[rR])`,
  `\\bfind\\s${REST}\\s-delete\\b`,
  String.raw`\brimraf\b`,
  `${GIT}(?:clean\\b|reset\\s${REST}--hard|filter-(?:branch|repo)\\b|reflog\\s+(?:expire|delete)|stash\\s+(?:drop|clear)|update-ref\\s+-d)`,
  `${GIT}(?:branch\\s${REST}(?:-D\\b|--delete\\s+--force)|worktree\\s+remove\\s${REST}(?:-f\\b|--force))`,
  `${GIT}push\\s${REST}(?:\\s?(?<!\\w)-\\w*[fd]\\b|--force|--delete|--mirror|\\s[+:]\\S)`,
  `${GIT}(?:checkout\\s(?:${REST}\\s)?(?:--\\s|\\.(?:\\s|$))|restore\\s(?!${REST}--staged))`,
  `${GIT}(?:(?:checkout|checkout-index|switch|rm|submodule\\s+deinit)\\s${option('f', 'force|discard-changes')}|restore\\s${option('W', 'worktree')})`,
  // With a file behind the commit, the file is overwritten.
  String.raw`${GIT}checkout\s+[^\s;&|-][^\s;&|]*[ \t]+[a-z_.*"']`,
  `${GIT}(?:read-tree\\s${REST}--reset|gc\\s${REST}--prune=(?:now|all)|prune${END})`,
  `\\b(?:g?tar|rsync)\\s${REST}--(?:remove-(?:source-)?files|recursive-unlink)|${START}zip\\s${option('m', 'move')}`,
  `${START}(?:cp\\s+(?:-\\S+\\s+){0,8}/dev/null\\s|mv\\s${REST}\\s/dev/null${END}(?<!>\\s*/dev/null))`,
  String.raw`\b(?:aws\s+s3\s+r[mb]|gsutil\s+(?:-m\s+)?r[mb]|rclone\s+(?:delete|purge))\b`,
  // What comes through a pipe or from the network runs unread.
  String.raw`${PIPED_TO}(?:${SHELL})(?:[ \t]+-(?:s\b|[^\sc]*(?=\s|$))){0,8}[ \t]*(?:$|[;&|)"'>]|\d>|(?<=\s-s?\s|\s--\s))`,
  String.raw`${DOWNLOAD}[^;\n]{0,1000}?${PIPED_TO}(?:${LANGUAGE})[ \t]*(?:$|[;&|)"'>]|-(?:\s|$))`,
  String.raw`(?:\b(?:${SHELL}|${LANGUAGE}|eval|source)|(?:^|[\s;&|])\.)\s+(?:-\S+\s+){0,4}(?:<\s+)?["']?(?:[<$]?\(|${'`'})\s*${DOWNLOAD}`,
  `${START}(?:mkfs(?:\\.\\w+)?|wipefs|fdisk|sfdisk|sgdisk|parted|diskpart|shutdown|reboot|poweroff|halt|userdel)(?:\\s|$)`,
  `${START}dd\\s${REST}\\bof=`,
  String.raw`>\s*/dev/(?!null\b|std|tty|fd/)\w`,
  `${START}(?:chmod|chown|chgrp)\\s${REST}(?<=\\s)-(?:\\w*R|-recursive)`,
  `${START}(?:truncate\\s|crontab\\s+-r)`,
  `\\brsync\\s${REST}--del`,
  `\\b(?:docker|podman|docker-compose)\\s${REST}(?:\\bprune\\b|\\bvolume\\s+rm\\b|\\bdown\\s${REST}(?:(?<=\\s)-v\\b|--volumes))`,
  String.raw`\b(?:kubectl\s+delete|helm\s+uninstall|(?:terraform|tofu|pulumi)\s+destroy|gh\s+repo\s+delete|npm\s+unpublish)\b`,
  String.raw`\b(?:drop\s+(?:table|database|schema)|truncate\s+table)\b|\bdropdb\s|\bmigrate\s+reset\b|\bdb:(?:drop|reset)\b|\bflush(?:all|db)\b`,
  String.raw`\b(?:rmtree|rmSync|unlinkSync|rmdirSync|remove_tree|FileUtils\.rm\w*|File\.delete|os\.(?:remove|unlink|removedirs)|fs(?:\.promises)?\.(?:rm|unlink))\b`,
  String.raw`\b(?:remove-item|format-volume)\b|${START}(?:del|erase|ri|rd|rmdir)\s+${REST}(?:/[sqf]\b|-r)|${START}(?:del|erase)\s|${START}format\s+[a-z]:`,
].map((pattern) => new RegExp(pattern, 'im'));

const RUNS_LANGUAGE = new RegExp(String.raw`\b(?:${LANGUAGE})\b`);
/** Too common as words to count outside a program's text. */
const REMOVING_CALL =
  /(?<![\w/-])unlink(?![\w./-])|\.rm\s*\(|\bDeno\.remove|\bfrom\s+os\s+import\s+[\w, ]{0,200}\bremove\b|["']os["']\)\.remove\b/;

export function isDestructiveCommand(command: string): boolean {
  const segments = shellSegments(command, { posix: true }) ?? [];
  const steps = segments.map(({ tokens }) => ({
    name: commandName(tokens),
    kind: stepEffect(tokens.filter((token) => !/[<>]/.test(token)))?.kind,
  }));
  // Quotes and escapes inside a name hide it from the patterns.
  if (steps.some(({ name, kind }) => kind === 'cleans' || (kind === 'removes' && name !== 'rmdir'))) return true;
  // What a search looks for is no command.
  const isSearch = steps.some(({ name }) => name.endsWith('grep')) && steps.every(({ kind }) => kind === 'reads');
  if (isSearch && !/[$<=]\(|[`>]/.test(command)) return false;
  // The text of a here document is only data for a command that writes it to a file.
  const isData =
    command.includes('<<') &&
    !/\$\(|`/.test(command) &&
    segments.length > 0 &&
    steps.every(({ kind }) => kind === 'reads' || kind === 'writes' || kind === 'enters');
  const text = isData ? segments.map((segment) => segment.text).join('\n') : command;
  if (RUNS_LANGUAGE.test(text) && REMOVING_CALL.test(text)) return true;
  // Behind a wrapper, too, quotes may hide a name.
  const unquoted = /["'\\]/.test(text)
    ? segments.map(({ tokens }) => tokens.map((token) => token.replace(/[^\w./=-]/g, '_')).join(' ')).join('\n')
    : '';
  return DESTRUCTIVE_COMMAND_PATTERNS.some((pattern) => pattern.test(text) || pattern.test(unquoted));
}
