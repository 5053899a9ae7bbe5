import {
  hasTraversal,
  isAbsolutePath,
  isWindowsPath,
  normalizeNativePath,
  resolvePath,
  toPosixPath,
} from '../path-text.ts';
import { outputFiles } from './output-files.ts';
import { segmentFolders } from './shell-folders.ts';
import { segmentOperands, segmentReferences, shellSegments } from './shell-segments.ts';
import { isRecord } from '../validation.ts';
import { textOf } from '../wire-readers.ts';
import { normalizeInteractionName } from '../conversation/tool-names.ts';

/**
 * Which paths a command line or a tool call is about to make or remove. Nothing here guesses: a creation that can't be
 * read is left out, and a deletion that hides anything gives no answer at all.
 */

export const MAX_READ_COMMAND_LENGTH = 8_192;

/** `all`: every operand is made; `last`: only the destination. */
const CREATION_COMMANDS: ReadonlyMap<string, 'all' | 'last'> = new Map([
  ['touch', 'all'],
  ['mkdir', 'all'],
  ['md', 'all'],
  ['tee', 'all'],
  ['cp', 'last'],
]);
/** An archive may come to be all that is left of what is in it. */
const PACKERS: ReadonlySet<string> = new Set(['tar', 'zip']);
const DELETE_COMMANDS: ReadonlySet<string> = new Set([
  'rm',
  'rmdir',
  'unlink',
  'rimraf',
  'del-cli',
  'del',
  'erase',
  'rd',
  'remove-item',
]);
const DESTRUCTIVE_SEGMENTS = DELETE_COMMANDS;
/** Their switches are a slash and a letter, which elsewhere is a folder. */
const SWITCHED_COMMANDS: ReadonlySet<string> = new Set(['del', 'erase', 'rd']);
const RESTRICTED_DELETE_TERMS: ReadonlySet<string> = new Set(['delete', 'remove', 'unlink']);

const CREATION_TOOLS: ReadonlySet<string> = new Set([
  'write',
  'writefile',
  'writetofile',
  'create',
  'createfile',
  'newfile',
  'edit',
  'editfile',
  'multiedit',
  'replace',
  'replaceinfile',
  'strreplace',
  'strreplacefile',
  'strreplaceeditor',
  'strreplacebasededittool',
  'notebookedit',
  'fswrite',
]);
const PATCH_TOOLS: ReadonlySet<string> = new Set(['applypatch', 'patch', 'filechange']);
const PATCH_FIELDS = ['input', 'patchText', 'patch'];
const SHELL_TOOLS: ReadonlySet<string> = new Set([
  'bash',
  'shell',
  'localshell',
  'exec',
  'execcommand',
  'shellexec',
  'execute',
  'executecommand',
  'executebash',
  'runcommand',
  'runshellcommand',
  'runterminalcmd',
  'runinterminal',
  'commandexecution',
  'terminal',
]);
const PATH_FIELDS = [
  'file_path',
  'filePath',
  'path',
  'absolute_path',
  'absolutePath',
  'target_file',
  'targetFile',
  'notebook_path',
  'filename',
  'file',
];
const COMMAND_FIELDS = ['command', 'cmd', 'commandLine', 'script'];

/** Options of `find` that only choose or print. */
const FIND_TESTS =
  /^-(?:P|a|and|o|or|not|i?name|i?path|i?regex|regextype|x?type|size|empty|newer\w*|[acm](?:time|min)|perm|user|group|(?:min|max)depth|depth|xdev|mount|prune|print0?|ls|quit|true|false|delete)$/;
/** Programs with the name of a command may lie anywhere; these folders hold the system's own. */
const SYSTEM_FOLDERS = /^(?:\/usr(?:\/local)?)?\/bin\/(?=[^/]+$)|^c:[\\/]windows[\\/]system32[\\/](?=[^\\/]+$)/i;

/** Behind `git clean`, when it only tells what it would remove. */
export const CLEAN_PREVIEW = String.raw`(?:\s+-[dfxq]+){0,8}\s+(?:-[dfxq]*n[dfxq]*|--dry-run)(?=[\s;&|)]|$)(?![^;&|\n]{0,1000}\s--no)`;
const PREVIEWS = new RegExp(`^${CLEAN_PREVIEW}`, 'i');

/** What a command removes: these operands, entries of the folder it runs in, or what can't be told. */
export type SegmentRemoval = readonly string[] | 'working-directory' | 'unknown' | undefined;

/** The absolute path of an operand with "/" separators; nothing for what a shell would still replace. */
export function resolveTarget(base: string, operand: string): string | undefined {
  const path = operand.trim();
  if (path === '' || /^[~=-]|[$`\0]/.test(path)) return undefined;
  if (!isWindowsPath(base) && path.includes('\\')) return undefined;
  // The folder could be a link, and ".." then leads out of its target.
  if (/(?:^|[\\/])(?!\.\.?[\\/])[^\\/]+[\\/](?:\.?[\\/])*\.\.(?:[\\/]|$)/.test(path)) return undefined;
  return toPosixPath(resolvePath(base, path));
}

/** The name a segment's command goes by; empty for a program outside the system's folders. */
export function commandName(tokens: readonly string[]): string {
  const name = (tokens[0] ?? '').replace(SYSTEM_FOLDERS, '');
  return /[\\/]/.test(name) ? '' : name.toLowerCase().replace(/\.(?:exe|cmd|bat|ps1)$/, '');
}

export function destructiveSegmentRemovals(tokens: readonly string[]): SegmentRemoval {
  const name = commandName(tokens);
  if (DESTRUCTIVE_SEGMENTS.has(name)) {
    return segmentOperands(tokens).filter((token) => !SWITCHED_COMMANDS.has(name) || !/^\/[a-z]$/i.test(token));
  }
  if (name === 'find') return findRemovals(tokens);
  if (name === 'git' && (tokens[1] === 'clean' || (tokens[1]?.startsWith('-') && tokens.includes('clean'))))
    return gitCleanRemovals(tokens);
  return undefined;
}

/** The folders a plain `ls` lists, in the system's own form; nothing for any other command. */
export function scratchListingPaths(command: string, cwd: string): string[] | undefined {
  if (command.length > MAX_READ_COMMAND_LENGTH || /[\\$`\n\r;&|<>*?[\]{}()]/.test(command)) return undefined;
  const tokens: readonly string[] = command.match(/"[^"]*"|'[^']*'|[^\s"']+/g) ?? [];
  // Quotes that touch other text join it, and a lone one spans what follows.
  if (!/^\s*(?:(?:"[^"]*"|'[^']*'|[^\s"']+)(?:\s+|$))+$/.test(command) || tokens[0] !== 'ls') return undefined;
  const end = tokens.includes('--') ? tokens.indexOf('--') : tokens.length;
  const options = tokens.slice(1, end).filter((token) => token.startsWith('-'));
  if (!options.every((option) => /^-[alhdFprtS1n]+$/.test(option))) return undefined;
  const targets = [...tokens.slice(1, end).filter((token) => !token.startsWith('-')), ...tokens.slice(end + 1)].map(
    (token) => token.replace(/^(["'])(.*)\1$/, '$2'),
  );
  if (targets.some((target) => target === '' || target.startsWith('~') || hasTraversal(target))) return undefined;
  return targets.length === 0 ? [normalizeNativePath(cwd)] : targets.map((target) => resolvePath(cwd, target));
}

/** The files and folders a command line makes or writes, as far as they can be read. */
export function shellCreationTargets(command: string, cwd: string): string[] {
  if (command.length > MAX_READ_COMMAND_LENGTH) return [];
  const segments = shellSegments(command, { posix: !isWindowsPath(cwd) }) ?? [];
  const folders = segmentFolders(segments, cwd, resolveTarget);
  return unique(
    segments.flatMap(({ tokens }, index) => {
      const created = [...writtenFiles(tokens), ...createdOperands(tokens)];
      const [folder, ...others] = folders[index] ?? [];
      // After a `cd` that may have failed only an absolute path says where the file is.
      const certain = folder !== undefined && others.length === 0 ? created : created.filter(isAbsolutePath);
      return certain.map((operand) => resolveTarget(folder ?? cwd, operand));
    }),
  );
}

/** What a command line removes, when it does nothing else. */
export function shellDeletionTargets(command: string, cwd: string): string[] | undefined {
  if (command.length > MAX_READ_COMMAND_LENGTH || /[$`*?[\]{}()]/.test(command)) return undefined;
  if (!isWindowsPath(cwd) && command.includes('\\')) return undefined;
  const segments = shellSegments(command);
  if (segments === undefined || segments.length === 0) return undefined;
  const removed = segments.map(({ tokens }) => {
    const references = segmentReferences(tokens);
    if (references === undefined || !references.redirectTargets.every(isTheVoid)) return undefined;
    const removal = destructiveSegmentRemovals(references.tokens);
    return typeof removal === 'object' && removal.length > 0 ? removal : undefined;
  });
  return allReadable(
    removed.flatMap((operands) => operands?.map((operand) => resolveTarget(cwd, operand)) ?? [undefined]),
  );
}

/** The files and folders a tool call makes or writes. Whether they exist already is for the caller to find out. */
export function agentCreationTargets(
  toolName: string,
  input: Readonly<Record<string, unknown>>,
  cwd: string,
): string[] {
  const tool = normalizeInteractionName(toolName);
  if (CREATION_TOOLS.has(tool)) {
    const path = firstText(input, PATH_FIELDS);
    return path === undefined ? [] : unique([resolveTarget(cwd, path)]);
  }
  if (PATCH_TOOLS.has(tool)) {
    const added = firstText(input, PATCH_FIELDS)?.matchAll(/^\*\*\* Add File: (.+)$/gm) ?? [];
    const changes = Array.isArray(input['changes']) ? input['changes'].filter(isRecord) : [];
    const paths = [
      ...Array.from(added, ([, path = '']) => path),
      ...changes.flatMap((each) => textOf(each, 'path') ?? []),
    ];
    return unique(paths.map((path) => resolveTarget(cwd, path)));
  }
  const command = SHELL_TOOLS.has(tool) ? firstText(input, COMMAND_FIELDS) : undefined;
  return command === undefined ? [] : shellCreationTargets(command, cwd);
}

/** What a request removes, when it does nothing else. */
export function deletionTargets(
  permission: string,
  paths: readonly string[],
  commands: readonly string[],
  cwd: string,
): string[] | undefined {
  if (commands.length > 0) {
    const removed = commands.map((command) => shellDeletionTargets(command, cwd));
    return allReadable(removed.flatMap((targets) => targets ?? [undefined]));
  }
  if (!permission.split('-').some((term) => RESTRICTED_DELETE_TERMS.has(term))) return undefined;
  return allReadable(paths.map((path) => resolveTarget(cwd, path)));
}

/** Output sent there is gone. */
export function isTheVoid(target: string): boolean {
  return target === '/dev/null' || /^(?:nul|\$null)$/i.test(target);
}

/** With `-exec rm -rf {} +` as the `-delete` that it stands for. */
function withPlainRemoval(tokens: readonly string[]): readonly string[] {
  const at = tokens.findIndex((token, index) => /^-exec(?:dir)?$/.test(token) && tokens[index + 1] === 'rm');
  const end = at < 0 ? -1 : tokens.findIndex((token, index) => index > at && /^[;+]$/.test(token));
  const isPlain = tokens.slice(at + 2, end).every((token) => /^(?:-[rRfv]+|\{\})$/.test(token));
  return end > at && isPlain ? [...tokens.slice(0, at), '-delete', ...tokens.slice(end + 1)] : tokens;
}

function findRemovals(written: readonly string[]): SegmentRemoval {
  const tokens = withPlainRemoval(written);
  const options = tokens.filter((token) => token.startsWith('-'));
  if (!options.every((option) => FIND_TESTS.test(option))) return 'unknown';
  const end = tokens.indexOf('-delete');
  return end < 0 ? undefined : tokens.slice(1, end).filter((token) => !token.startsWith('-'));
}

function gitCleanRemovals(tokens: readonly string[]): SegmentRemoval {
  if (PREVIEWS.test(` ${tokens.slice(tokens.indexOf('clean') + 1).join(' ')}`)) return undefined;
  // Options before the word can name another folder; ":/" names the whole repository.
  const elsewhere =
    tokens[1] !== 'clean' ||
    segmentOperands(tokens.slice(1)).some((path) => path.startsWith(':') || isAbsolutePath(path) || hasTraversal(path));
  return elsewhere ? 'unknown' : 'working-directory';
}

/** What its output goes to; without `appends`, only what is written over. */
export function writtenFiles(tokens: readonly string[], { appends = true } = {}): string[] {
  return tokens.flatMap((token, index) => {
    const [, added, inline] = /^(?:\d*|&)>(>?)([^>]*)$/s.exec(token) ?? [];
    const next = tokens[index + 1] ?? '';
    if (inline === undefined || inline.startsWith('&') || (added && !appends)) return [];
    if (inline === '' && /[<>]/.test(next)) return [];
    // The bracket of a subshell ends there with it.
    return [(inline || next).replace(/^([^()]+)\)+$/, '$1')];
  });
}

function createdOperands(tokens: readonly string[]): string[] {
  const operands = segmentOperands(tokens);
  const name = commandName(tokens);
  const rule = CREATION_COMMANDS.get(name);
  if (rule === 'all') return operands;
  if (rule === undefined) return PACKERS.has(name) ? [] : outputFiles(name, tokens.slice(1));
  return operands.length > 1 ? operands.slice(-1) : [];
}

function firstText(input: Readonly<Record<string, unknown>>, keys: readonly string[]): string | undefined {
  return keys.map((key) => input[key]).find((value) => typeof value === 'string');
}

function allReadable(targets: readonly (string | undefined)[]): string[] | undefined {
  return targets.length === 0 || targets.includes(undefined) ? undefined : unique(targets);
}

function unique(targets: readonly (string | undefined)[]): string[] {
  return [...new Set(targets.filter((target) => target !== undefined))];
}
