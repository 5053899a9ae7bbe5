import { basename } from 'node:path';
import { type ShellSegment, shellSegments } from '../../../lib/commands/shell-segments.ts';
import { stepEffect } from '../../../lib/commands/shell-steps.ts';
import { CLEAN_PREVIEW, commandName } from '../../../lib/commands/shell-targets.ts';
import { withOwnValues } from './own-values.ts';

/** The rest of one simple command; bounded, for agents write commands of any length. */
export const REST = String.raw`[^;&|\n]{0,1000}?`;
const WRAPPERS =
  'if|elif|while|until|then|do|else|coproc|sudo|doas|pkexec|runuser|env|xargs|parallel|exec|execdir|ok|okdir|cmd(?:\\.exe)?\\s+/[ck]|command|builtin|nohup|setsid|timeout|nice|ionice|chrt|stdbuf|strace|ltrace|watch|unshare|systemd-run|caffeinate|time|eval|busybox|toybox';
/** These name a file, a machine or a mask before the command. */
const WRAPPERS_WITH_OPERAND = 'flock|chroot|ssh|taskset';
/** The word behind an option may be its value or the command; both are tried. */
const OPTIONS = String.raw`(?:\s+(?:-\S+(?:\s+[^\s;&|\d-][^\s;&|]{0,200})?|\d[\w.]{0,20})){0,8}`;
const WRAPPED = String.raw`\b(?:(?:${WRAPPERS})|(?:${WRAPPERS_WITH_OPERAND})${OPTIONS}\s+[^\s;&|-]\S{0,200})${OPTIONS}\s+["']?`;
/** What is set for one command. It stays in its line, as whatever stands at the start of one: else each line would be read again from every line above it. */
const VARIABLES = String.raw`(?:\w{1,64}=\S{0,200}[^\S\n]+){0,16}`;
/** Where a command begins: in the open, behind a wrapper, or in the text given to a shell. */
export const START = String.raw`(?:^|[;&|(){!\n${'`'}]|(?:\s-\w*c|\btrap|\beval|\bsystem\(?|\b(?:exec|spawn|run|call|popen)\w*\(\[?)\s*["']|${WRAPPED})[^\S\n]*${VARIABLES}(?:[\w.~/-]{0,200}/)?`;
/** Behind `xargs` a command needs no operand. */
export const END = String.raw`(?=[\s;&|)"'${'`'}]|$)`;
const SHELL = '(?:ba|z|da|k|a|fi|c|tc)?sh|pwsh|powershell|iex|invoke-expression';
const LANGUAGE = String.raw`python[\d.]*|node|nodejs|bun|deno|ruby|perl|php|lua`;
const DOWNLOAD = String.raw`\b(?:curl|wget|iwr|irm|invoke-webrequest|invoke-restmethod)\b`;
const PIPED_TO = String.raw`(?<!\|)\|&?\s*(?:${WRAPPED})?${VARIABLES}(?:[\w./-]{0,200}/)?`;
/** A short option among others, or one of its long names. */
const option = (letters: string, long: string): string =>
  String.raw`${REST}(?<=\s)(?:-[a-z]{0,8}[${letters}][a-z]{0,8}|--(?:${long}))${END}`;
export const GIT = String.raw`\bgit(?:\s+-(?:[cC]\s+\S+|(?![cC]\s)\S+)){0,8}\s+`;
/** Between a program and what it is to do; each may have a value. */
export const OPTIONS_BEFORE = String.raw`(?:\s+-\S+(?:\s+[^\s;&|-][^\s;&|]{0,200})?){0,8}`;

/** What takes away work that no commit has. */
const DISCARDING_PATTERNS = [
  `${GIT}(?:clean\\b(?!${CLEAN_PREVIEW})|reset\\s${REST}--(?:hard|merge)|stash\\s+(?:drop|clear))`,
  `${GIT}(?:checkout\\s(?:${REST}\\s)?(?:--\\s|\\.(?:\\s|$))|restore\\s(?!${REST}--staged))`,
  `${GIT}(?:(?:checkout|checkout-index|switch|submodule\\s+deinit)\\s${option('f', 'force|discard-changes')}|restore\\s${option('W', 'worktree')})`,
  `${GIT}diff\\b[^;\\n]{0,1000}?\\|\\s*${GIT}apply\\s${option('R', 'reverse')}`,
  `${START}(?:hg\\s+(?:purge|strip|revert|up(?:date)?\\s${REST}(?<=\\s)(?:-C|--clean))|svn\\s+revert)${END}`,
  // With a file behind the commit, the file is overwritten.
  String.raw`${GIT}checkout\s+(?:(?:-q|--quiet)\s+)?[^\s;&|-][^\s;&|]*[ \t]+[a-z_.*"']`,
];

/** What is lost on other machines, in accounts and on whole disks. */
const ELSEWHERE_PATTERNS = [
  `${GIT}push\\s${REST}(?:\\s?(?<!\\w)-\\w*[fd]\\b|--force|--delete|--mirror|--prune|\\s[+:]\\S)`,
  String.raw`\b(?:aws${OPTIONS_BEFORE}\s+s3\s+(?:r[mb]|sync\s${REST}--delete)|gsutil${OPTIONS_BEFORE}\s+(?:r[mb]|rsync\s+(?:-\w+\s+)*-\w*d)|rclone${OPTIONS_BEFORE}\s+(?:delete|purge|sync))\b`,
  `${START}(?:mkfs(?:\\.\\w+)?|wipefs|fdisk|sfdisk|sgdisk|parted|diskpart|shutdown|reboot|poweroff|halt|userdel|blkdiscard|(?:lv|pv|vg)remove)(?:\\s|$)`,
  `${START}dd\\s${REST}\\bof=`,
  String.raw`\b(?:kubectl${OPTIONS_BEFORE}\s+delete|helm${OPTIONS_BEFORE}\s+uninstall|(?:terraform|tofu|pulumi)${OPTIONS_BEFORE}\s+(?:apply\s${REST}(?<=\s)-)?destroy|gh${OPTIONS_BEFORE}\s+repo\s+delete|npm${OPTIONS_BEFORE}\s+unpublish)\b`,
  `${START}(?:aws|gcloud|az|doctl|heroku|flyctl|fly|supabase|firebase|wrangler|netlify|vercel|gh)${OPTIONS_BEFORE}(?:\\s+[a-z][\\w-]{0,40}){0,4}?[\\s:-](?:delete|destroy|terminate|purge|reset)(?![\\w])`,
];

/** What removes, overwrites or throws away more than one edit would. */
export const DESTRUCTIVE_COMMAND_PATTERNS: readonly RegExp[] = [
  ...DISCARDING_PATTERNS,
  ...ELSEWHERE_PATTERNS,
  `${START}(?:rm|unlink|shred|srm)${END}`,
  String.raw`(?<![\w-]|\bgit\s{1,9})rm\s+(?:-\S+\s+){0,8}-(?:-recursive|\w*[rR])`,
  `\\bfind\\s${REST}\\s-delete\\b`,
  String.raw`\brimraf\b`,
  String.raw`\bfd(?:find)?\s${REST}\s(?:-x|--exec-batch)\s+(?:rm|unlink|shred|srm)${END}`,
  // Under another name nothing would know it again.
  `${START}(?:cp|ln|mv|install)\\s${REST}(?:\\bbin/|\\bwhich\\s+|\\bcommand\\s+-v\\s+)(?:rm|unlink|shred|srm)${END}`,
  `\\balias\\s+[^\\s=]{1,64}=["']?(?:\\S{0,200}/)?(?:rm|unlink|shred|srm)${END}`,
  `${GIT}(?:rm\\s(?!${REST}--cached)|filter-(?:branch|repo)\\b|reflog\\s+(?:expire|delete)|update-ref\\s)`,
  `${GIT}(?:branch\\s${REST}--(?:delete\\s+)?force|worktree\\s+remove\\s${REST}(?:-f\\b|--force))`,
  // Only a branch of the user's own may hold commits that nobody else has.
  `${GIT}(?:fetch|pull)(?:${REST}\\s\\+|(?=${REST}\\s(?:-f|--force)\\s)${REST}\\s)[^\\s:@+-][^\\s:@]{0,200}:(?!//|refs/(?:remotes|tags|pull)/)[^\\s:]`,
  `${GIT}(?:read-tree\\s${REST}--reset|gc\\s${REST}--prune=(?:now|all)|prune${END})`,
  `\\b(?:g?tar|rsync)\\s${REST}--(?:remove-(?:source-)?files|recursive-unlink)|${START}zip\\s${option('m', 'move')}`,
  `${START}(?:cp\\s+(?:-\\S+\\s+){0,8}/dev/null\\s|mv\\s${REST}\\s/dev/null${END}(?<!>\\s*/dev/null))`,
  // What comes through a pipe or from the network runs unread.
  String.raw`${PIPED_TO}(?:${SHELL})(?:[ \t]+-(?:s\b|[^\sc]*(?=\s|$))){0,8}[ \t]*(?:$|[;&|)"'>]|\d>|(?<=\s-s?\s|\s--\s))`,
  String.raw`${DOWNLOAD}[^;\n]{0,1000}?${PIPED_TO}(?:${LANGUAGE})[ \t]*(?:$|[;&|)"'>]|-(?:\s|$))`,
  String.raw`(?:\b(?:${SHELL}|${LANGUAGE}|eval|source)|(?:^|[\s;&|])\.)\s+(?:-\S+\s+){0,4}(?:<\s+)?["']?(?:[<$]?\(|${'`'})\s*${DOWNLOAD}`,
  String.raw`>\s*/dev/(?!null\b|std|tty|fd/)\w`,
  // A right that is only added takes nothing away.
  String.raw`${START}(?:chmod\s(?!(?:-\w+\s+){0,8}[ugoa]*\+[rwx]+\s)|chown\s|chgrp\s)${REST}(?<=\s)-(?:\w*R|-recursive)`,
  `${START}(?:truncate\\s|crontab\\s+-r)`,
  // It takes the place of the whole table, unless the old one is put in front.
  String.raw`(?<!(?:[({]\s*crontab\s+-l\b[^\n]{0,1000}[)}]|\bcrontab\s+-l\b[^|;\n]{0,1000})\s*\|\s*)\bcrontab\s+-\s*(?:$|[;&|)])`,
  `\\brsync\\s${REST}--del`,
  String.raw`\b(?:docker|podman|docker-compose)\s${REST}(?:\bprune|\bvolume\s+(?:rm|remove))\b`,
  String.raw`\b(?:docker|podman|docker-compose)${OPTIONS_BEFORE}(?:\s+(?:compose|container)${OPTIONS_BEFORE})?\s+(?:rm|down)\s${REST}(?<=\s)(?:-\w*v\b|--volumes)`,
  String.raw`\b(?:curl|wget|gh\s+api)\s(?![^;&|\n]{0,1000}\b(?:localhost|127\.0\.0\.1)\b)${REST}(?:(?<=\s)-\w*X\s{0,3}|--(?:request|method)[= ])DELETE\b`,
  String.raw`--force-reset\b|${START}\{(?:rm|unlink|shred),`,
  // Decoded only while it runs.
  String.raw`(?:\beval|\b(?:${SHELL})\s+-\w*c)\s+["']?(?:\$\(|${'`'})[^)${'`'}\n]{0,1000}\b(?:base64|xxd|openssl)\b`,
  String.raw`\b(?:drop\s+(?:table|database|schema)|truncate\s+table)\b|\bdrop(?:db|user)\s|\bpg_restore\s${REST}(?<=\s)(?:-c|--clean)\b|\bmongorestore\s${REST}--drop\b|\bmigrate\s+reset\b|\bflush(?:all|db)\b`,
  String.raw`\bdb:(?:drop|reset|wipe|purge|truncate_all|schema:load|seed:replant|migrate:reset)\b|\bmigrate:(?:fresh|refresh|reset)\b|\bschema:drop\b|\becto\.(?:drop|reset)\b|\bdatabase\s+drop\b|\bmanage\.py\s+flush\b|--accept-data-loss\b`,
  String.raw`\b(?:rmtree|rmSync|unlinkSync|rmdirSync|remove_tree|FileUtils\.r(?:m|emove)\w*|File\.delete|os\.(?:remove|unlink|removedirs)|fs(?:\.promises)?\.(?:rm|unlink))\b`,
  String.raw`\b(?:remove-item|format-volume)\b|${START}(?:del|erase|ri|rd|rmdir)\s+${REST}(?:/[sqf]\b|-r)|${START}(?:del|erase)\s(?!\w+\[["'])|${START}format\s+[a-z]:`,
].map((pattern) => new RegExp(pattern, 'im'));
const DISCARDING = DISCARDING_PATTERNS.map((pattern) => new RegExp(pattern, 'i'));
const ELSEWHERE = ELSEWHERE_PATTERNS.map((pattern) => new RegExp(pattern, 'i'));
/** In small letters, git refuses where something would be lost. */
const FORCED_BRANCH = new RegExp(
  String.raw`${GIT}(?:branch\s${REST}(?<=\s)-\w*[Df]|checkout\s${REST}(?<=\s)-\w*B|switch\s${REST}(?<=\s)(?:-\w*C|--force-create))`,
  'm',
);

const LOADS = new RegExp(`^${DOWNLOAD}$`, 'i');
const RUNS_FILE = new RegExp(`^(?:${SHELL}|${LANGUAGE}|source|\\.)$`, 'i');
const RUNS_LANGUAGE = new RegExp(String.raw`\b(?:${LANGUAGE})\b`);
/** Too common as words to count outside a program's text. */
const REMOVING_CALL =
  /(?<![\w/-])unlink(?![\w./-])|\.rm\s*\(|\bDeno\.remove|\bfrom\s+os\s+import\s+[\w, ]{0,200}\bremove\b|\b(?:requests|httpx|axios)\.delete\((?!f?["'`]https?:\/\/(?:localhost|127\.))|["']os["']\)\.remove\b/;

const DATABASE_PROGRAM =
  /^(?:.*\/)?(?:psql|mysql|mariadb|sqlite3?|sqlcmd|duckdb|mongo(?:sh)?|redis-cli|clickhouse(?:-client)?|cockroach|bq)$/;
/** Data that a statement takes away or overwrites in every row. */
const REMOVING_STATEMENT =
  /\bdelete\s+from\b|\btruncate\s+["'`\w]|\bdrop\s+\w|\bupdate\s+[\w."`]{1,200}\s+set\b(?![^;]{0,2000}\bwhere\b)|\.(?:delete(?:One|Many)|remove|drop(?:Database)?|findOneAndDelete)\s*\(|\b(?:del|unlink)\s+\w/i;

/** An application's own console, and what its records are taken away with. */
const CONSOLE =
  /\b(?:rails\s+(?:r|runner|c|console|db|dbconsole)|manage\.py\s+(?:shell\w*|dbshell)|artisan\s+tinker|flask\s+shell)\b/;
const REMOVING_RECORDS = /(?:\.|::|->)(?:delete|destroy|truncate)(?:_all|_by)?!?(?![\w?])/i;

const REMOVING_FILE =
  /\bdelete\s+from\b|\btruncate\s+["`\w]|\bdrop\s+(?:table|database|schema|column)\b|\.(?:deleteMany|drop(?:Database)?)\s*\(/i;

const DESTROYING_WORD = /^(?:delete|del|destroy|purge|wipe|drop|erase|terminate|forget)(?:[_-][\w-]+)?$/i;
/** Behind these it may be the name of a test, a script or a branch; git and GitHub have patterns of their own. */
const TAKES_NAMES =
  /^(?:git|gh|curl|which|man|code|make|just|task|rg|ag|fd|go|cargo|dotnet|mvn|gradle|bundle|npm|npx|pnpm|yarn|bunx?|uvx?|poetry|jest|vitest|mocha|ava|playwright|cypress|pytest|phpunit|rspec)$/;
/** So it is behind these, and what a cache held is made again. */
const BEFORE_NAME = /^(?:run|exec|test|generate|g|create|new|add|cache)$|^\W/;
const THIS_MACHINE = /^(?:https?:\/\/)?(?:localhost|127\.|:\d)/;

const GIT_READS = /^(?:grep|log|diff|show|blame|ls-files|status)$/;
/** Of `sed`, without the letter that runs the result. */
const REPLACEMENT = /^s([/|#,@])(?:\\.|(?!\1)[^\\\n])*\1(?:\\.|(?!\1)[^\\\n])*\1[gIip\d]*$/;
const DROPPED_OUTPUT = /\d?>\s?(?:\/dev\/null|&\d)(?=[\s;&|)]|$)/g;

/** It only tells where a program lies. */
const LOOKUP =
  /^\s*(?:which|command\s+-v|type\s+-[pP]|(?:npm|pnpm|yarn)\s+(?:bin|root|prefix)|(?:pyenv|rbenv|asdf|mise)\s+which|xcrun\s+-f)\s/;
/** The message of a commit or a request, as agents write it. */
const MESSAGE =
  /(?<=\s(?:-\w?m|--(?:message|body|title|notes|description))[ =]"?)\$\(cat <<-?\s*(['"])(\w+)\1\n[^]*?\n\s*\2\s*\)/g;
/** A plain text in quotes as the message, or else what must be read over to know where quotes begin. */
const QUOTED_MESSAGE =
  /(?<=(?:^|[;&|(\n])\s{0,9})((?:git\s+(?:commit|tag)|gh\s+(?:pr|issue|release))\s(?:[^;&|\n"'`$()\\]{0,400}\s)?(?:-\w?m|--(?:message|body|title|notes|description))[ =])(?:"[^"$`\\]*"|'[^']*')|\\.|'[^']*'|"(?:[^"\\]|\\.)*"/gs;
const SUBSTITUTION = /\$\(([^()]{0,1000})\)|`([^`]{0,1000})`/g;
/** Stands for a substitution that may give any name. */
const UNKNOWN_NAME = '\u0001';
const BEFORE_COMMAND = new Set([
  'then',
  'do',
  'else',
  'if',
  'while',
  'until',
  '!',
  '{',
  '(',
  'time',
  'sudo',
  'env',
  'exec',
  'command',
  'nohup',
  'xargs',
]);

/** One command of git. What it ignores can be made again. */
export function discardsWork(step: string): boolean {
  return !/\sclean\s.*(?<=\s)-\w*X/.test(step) && DISCARDING.some((pattern) => pattern.test(step));
}

export const destroysElsewhere = (step: string): boolean => ELSEWHERE.some((pattern) => pattern.test(step));

export const startsDatabase = (words: readonly string[]): boolean => words.some((word) => DATABASE_PROGRAM.test(word));

/** The text of a file that a database runs. What it only stores, and what holds no data, doesn't count. */
export function removesData(statements: string): boolean {
  return REMOVING_FILE.test(statements.replace(/--.*|\/\*[^]*?\*\/|'[^']*'/g, ''));
}

export function isDestructiveCommand(written: string): boolean {
  const command = withOwnValues(withoutMessages(written), [['IFS', ' ']]);
  const segments = shellSegments(command, { posix: true }) ?? [];
  const steps = segments.map(({ tokens }) => ({
    name: commandName(tokens),
    kind: stepEffect(tokens.filter((token) => !/[<>]/.test(token)))?.kind,
  }));
  // Quotes and escapes inside a name hide it from the patterns.
  if (steps.some(({ name, kind }) => kind === 'cleans' || (kind === 'removes' && name !== 'rmdir'))) return true;
  if (hasUnknownName(command) || startsLoadedFile(segments) || segments.some(saysThatItDestroys)) return true;
  const outside = segments.map((segment) => segment.text).join('\n');
  // The text of a here document is only data for a command that writes it to a file. Behind a quoted word it stays as it is.
  const isData =
    command.includes('<<') &&
    !/\$\(|`/.test(/<<-?[ \t]*[^\s'"-]/.test(command) ? command : outside) &&
    segments.length > 0 &&
    steps.every(({ kind }) => kind === 'reads' || kind === 'writes' || kind === 'enters');
  // What is looked for, shown or replaced is no command, unless it goes on to a program that may run it.
  const staysText =
    !/<<|[$<=]\(|[`>]|\$'[^']*\\'/.test(command.replace(DROPPED_OUTPUT, '')) &&
    segments.every((segment, at) => segment.joint !== '|' || steps[at]?.kind === 'reads' || handlesText(segment));
  const run = staysText ? segments.filter((segment) => !handlesText(segment)) : segments;
  const text = isData
    ? outside
    : run.length < segments.length
      ? run.map((segment) => `${segment.joint} ${segment.text}`).join('\n')
      : command;
  if (RUNS_LANGUAGE.test(text) && REMOVING_CALL.test(text)) return true;
  if (run.some(({ tokens }) => startsDatabase(tokens)) && REMOVING_STATEMENT.test(text)) return true;
  if (CONSOLE.test(text) && (REMOVING_RECORDS.test(text) || REMOVING_STATEMENT.test(text))) return true;
  // Behind a wrapper, too, quotes may hide a name.
  const unquoted = /["'\\]/.test(text)
    ? run.map(({ tokens }) => tokens.map((token) => token.replace(/[^\w./=-]/g, '_')).join(' ')).join('\n')
    : '';
  // As programs give the words of a command.
  const listed = RUNS_LANGUAGE.test(text) ? text.replace(/["']\s*,\s*\[?\s*["']/g, ' ') : '';
  return [...DESTRUCTIVE_COMMAND_PATTERNS, FORCED_BRANCH].some(
    (pattern) => pattern.test(text) || pattern.test(unquoted) || pattern.test(listed),
  );
}

function withoutMessages(written: string): string {
  const command = written.replace(MESSAGE, 'text');
  // Here a quote may stand alone.
  if (/<<|#|\$'/.test(command)) return command;
  const withoutFirst = (text: string): string =>
    text.replace(QUOTED_MESSAGE, (found: string, start?: string) => (start ? `${start}text` : found));
  // A title and what is said below it.
  return withoutFirst(withoutFirst(command));
}

/** It searches, shows or replaces its words, and runs none of them. */
function handlesText({ tokens }: ShellSegment): boolean {
  const [name = '', ...rest] = tokens.slice(tokens.findIndex((token) => !BEFORE_COMMAND.has(token)));
  if (name === 'echo' || name === 'uniq') return true;
  if (name === 'sed') return rest.some((token) => REPLACEMENT.test(token)) && rest.every(isReplacementOrFile);
  const given = name === 'git' ? rest.slice(1) : rest;
  const isSearch = name.endsWith('grep') || name === 'rg' || (name === 'git' && GIT_READS.test(rest[0] ?? ''));
  return isSearch && !given.some((token) => /^(?:--pre\b|-O|--o[pu]|--ext)/.test(token));
}

const isReplacementOrFile = (token: string): boolean =>
  REPLACEMENT.test(token) || /^(?:-[Einr]*e?|-i\.\w+|[\w@./*-]*\.\w+)$/.test(token);

/** Whatever the program is, as in `zfs destroy pool/data`. */
function saysThatItDestroys({ tokens }: ShellSegment): boolean {
  const words = tokens.slice(tokens.findIndex((token) => !BEFORE_COMMAND.has(token)));
  const at = words.findIndex((word, index) => index > 0 && DESTROYING_WORD.test(word));
  return (
    at > 0 &&
    at < Math.min(4, words.length - 1) &&
    !TAKES_NAMES.test(words[0] ?? '') &&
    !words.slice(1, at).some((word) => BEFORE_NAME.test(word)) &&
    !words.some((word) => THIS_MACHINE.test(word)) &&
    stepEffect(words.filter((word) => !/[<>]/.test(word)))?.kind === 'runs'
  );
}

/** What one step fetches from the network and a later one starts runs as unread as through a pipe. */
function startsLoadedFile(segments: readonly ShellSegment[]): boolean {
  const loaded = new Set<string>();
  return segments.some(({ tokens }) => {
    const [written = '', ...rest] = tokens.slice(tokens.findIndex((token) => !BEFORE_COMMAND.has(token)));
    const name = basename(written);
    if (LOADS.test(name))
      for (const token of rest) loaded.add(basename(token.replace(/^(?:-\w*[oO]|--output(?:-document)?=|\d?>+)/, '')));
    const isFile = written.includes('/') && loaded.has(name);
    return (
      isFile || (RUNS_FILE.test(name) && loaded.has(basename(rest.find((token) => !token.startsWith('-')) ?? '-')))
    );
  });
}

/** The whole name of a command comes out of another one, or out of a variable that is used like `rm`. */
function hasUnknownName(command: string): boolean {
  if (!/[$`]/.test(command)) return false;
  const masked = command.replace(SUBSTITUTION, (_, inner?: string, ticked = '') =>
    LOOKUP.test(inner ?? ticked) && !/\b(?:rm|unlink|shred)\b/.test(inner ?? ticked) ? 'program' : UNKNOWN_NAME,
  );
  return (shellSegments(masked, { posix: true }) ?? []).some(({ tokens }) => {
    const at = tokens.findIndex((token) => !BEFORE_COMMAND.has(token) && !/^\w+=/.test(token));
    const [name = '', ...options] = at < 0 ? [] : tokens.slice(at);
    if (name === UNKNOWN_NAME) return true;
    return /^\$(?:\w+|\{\w+\})$/.test(name) && options.some((option) => /^-(?=\w*r)(?=\w*f)\w+$/i.test(option));
  });
}
