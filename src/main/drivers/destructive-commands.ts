import { shellSegments } from '../../lib/commands/shell-segments.ts';
import { stepEffect } from '../../lib/commands/shell-steps.ts';
import { commandName } from '../../lib/commands/shell-targets.ts';

/** The rest of one simple command; bounded, for agents write commands of any length. */
const REST = String.raw`[^;&|\n]{0,1000}?`;
/** Where a command begins: in the open, behind a wrapper, or in the text given to a shell. */
const WRAPPERS =
  'then|do|else|sudo|doas|env|xargs|exec|execdir|command|builtin|nohup|setsid|timeout|nice|ionice|stdbuf|time|eval|busybox';
const START = String.raw`(?:^|[;&|({!\n${'`'}]|(?:\s-\w*c|\btrap|\beval)\s+["']|\b(?:${WRAPPERS})(?:\s+(?:-\S+|[\d.]+[smhd]?)){0,8}\s)\s*(?:\w{1,64}=\S{0,200}\s+)*(?:[\w.~/-]{0,200}/)?`;
const GIT = String.raw`\bgit(?:\s+-(?:[cC]\s+\S+|(?![cC]\s)\S+)){0,8}\s+`;

/** What removes, overwrites or throws away more than one edit would. */
export const DESTRUCTIVE_COMMAND_PATTERNS: readonly RegExp[] = [
  `${START}(?:rm|unlink|shred|srm)\\s`,
  String.raw`(?<![\w-])rm\s+(?:-\S+\s+){0,8}-(?:-recursive|\w*[rR])`,
  `\\bfind\\s${REST}\\s-delete\\b`,
  String.raw`\brimraf\b`,
  `${GIT}(?:clean\\b|reset\\s${REST}--hard|filter-(?:branch|repo)\\b|reflog\\s+(?:expire|delete)|stash\\s+(?:drop|clear)|update-ref\\s+-d)`,
  `${GIT}(?:branch\\s${REST}(?:-D\\b|--delete\\s+--force)|worktree\\s+remove\\s${REST}(?:-f\\b|--force))`,
  `${GIT}push\\s${REST}(?:\\s?(?<!\\w)-\\w*[fd]\\b|--force|--delete|--mirror|\\s[+:]\\S)`,
  `${GIT}(?:checkout\\s(?:${REST}\\s)?(?:--\\s|\\.(?:\\s|$))|restore\\s(?!${REST}--staged))`,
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

export function isDestructiveCommand(command: string): boolean {
  const segments = shellSegments(command, { posix: true }) ?? [];
  const steps = segments.map(({ tokens }) => ({
    name: commandName(tokens),
    kind: stepEffect(tokens.filter((token) => !/[<>]/.test(token)))?.kind,
  }));
  // Quotes and escapes inside a name hide it from the patterns.
  if (steps.some(({ name, kind }) => kind === 'cleans' || (kind === 'removes' && name !== 'rmdir'))) return true;
  // The text of a here document is only data for a command that writes it to a file.
  const isData =
    command.includes('<<') &&
    !/\$\(|`/.test(command) &&
    segments.length > 0 &&
    steps.every(({ kind }) => kind === 'reads' || kind === 'writes' || kind === 'enters');
  const text = isData ? segments.map((segment) => segment.text).join('\n') : command;
  return DESTRUCTIVE_COMMAND_PATTERNS.some((pattern) => pattern.test(text));
}
