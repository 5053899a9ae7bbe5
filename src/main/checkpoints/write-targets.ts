import { createHash } from 'node:crypto';
import { realpathSync } from 'node:fs';
import { basename, dirname, isAbsolute, join, normalize, relative, resolve, sep } from 'node:path';
import type { ToolPart } from '../../lib/types/agent-message.ts';
import type { ToolSource } from '../../lib/types/checkpoint.ts';
import { shellSteps } from '../../lib/commands/shell-steps.ts';
import { isTheVoid, resolveTarget } from '../../lib/commands/shell-targets.ts';
import { normalizedToolName } from '../../lib/conversation/tool-names.ts';
import { isRecord } from '../../lib/validation.ts';
import { patchPaths } from './patch-paths.ts';
import { shellWrites } from './shell-write-paths.ts';
import { UNBOUNDED_MUTATING_TOOLS } from '../../lib/conversation/tool-names.ts';

/** What is read of a tool call. */
export type ReadToolPart = Pick<ToolPart, 'id' | 'messageID' | 'callID' | 'tool'> & {
  state: Pick<ToolPart['state'], 'status' | 'input'>;
};

/** Tools whose input names the files they change. */
const MUTATING_FILE_TOOLS: ReadonlySet<string> = new Set([
  'write',
  'writefile',
  'writetofile',
  'create',
  'createfile',
  'newfile',
  'addfile',
  'edit',
  'editor',
  'editfile',
  'multiedit',
  'update',
  'updatefile',
  'appendfile',
  'insert',
  'replace',
  'replaceinfile',
  'replacefilecontent',
  'multireplacefilecontent',
  'searchreplace',
  'strreplace',
  'strreplacefile',
  'strreplaceeditor',
  'strreplacebasededittool',
  'notebookedit',
  'fswrite',
  'filechange',
  'applypatch',
  'applydiff',
  'patch',
  'delete',
  'deletefile',
  'removefile',
  'move',
  'movefile',
  'rename',
  'renamefile',
]);
const MUTATING_FILE_PATH_KEYS: ReadonlySet<string> = new Set([
  'path',
  'filepath',
  'absolutepath',
  'relativepath',
  'targetfile',
  'targetpath',
  'notebookpath',
  'filename',
  'file',
  'oldpath',
  'newpath',
  'movepath',
  'sourcepath',
  'source',
  'destinationpath',
  'destination',
]);
const PATCH_KEYS = ['patch', 'patchText', 'diff', 'input'];
const SHELL_COMMAND_INPUT_KEYS = ['command', 'cmd', 'commandLine', 'script'];
const SHELL_WORKING_DIRECTORY_INPUT_KEYS = [
  'workdir',
  'cwd',
  'working_directory',
  'workingDirectory',
  'directory',
  'dir',
];
const MAX_STORED_COMMAND = 4_096;

/** The path in the project with `/`; nothing for the project itself and all outside it. */
export function projectRelativePath(projectPath: string, candidate: string): string | undefined {
  const text = candidate.trim();
  if (text === '' || text.includes('\0')) return undefined;
  if (!isAbsolute(text)) return pathWithin(projectPath, resolve(projectPath, text));
  return pathWithin(projectPath, text) ?? pathWithin(projectPath, withoutLinks(text));
}

function pathWithin(projectPath: string, absolute: string): string | undefined {
  const path = relative(normalize(projectPath), normalize(absolute)).split(sep).join('/');
  return path === '' || path === '..' || path.startsWith('../') || isAbsolute(path) ? undefined : path;
}

/** The project may be known by a link to its folder, too. */
function withoutLinks(path: string): string {
  try {
    return join(realpathSync(dirname(path)), basename(path));
  } catch {
    return path;
  }
}

/** The project's file that a tool reads or writes by a path, with all links followed. */
export function projectFileOf(projectPath: string, candidate: string): string | undefined {
  const path = projectRelativePath(projectPath, candidate);
  return path && (behindLinks(projectPath, path) ?? path);
}

/** A tool that writes a link changes the file to which that leads. */
function behindLinks(projectPath: string, path: string): string | undefined {
  try {
    return pathWithin(realpathSync(projectPath), realpathSync(join(projectPath, path)));
  } catch {
    return undefined;
  }
}

/**
 * The project's files that a call's input names as written. Evidence for a change that is seen, never a change by itself. Patterns
 * stand for those of the given files, which were there before the call.
 */
export function toolWriteTargets(
  projectPath: string,
  { tool, state: { input } }: ReadToolPart,
  files: readonly string[] = [],
): string[] {
  const name = normalizedToolName(tool);
  const within = (candidates: readonly string[]) =>
    candidates.flatMap((candidate) => projectRelativePath(projectPath, candidate) ?? []);
  if (UNBOUNDED_MUTATING_TOOLS.has(name)) return [...new Set(within(commandTargets(projectPath, input, files)))];
  const paths = MUTATING_FILE_TOOLS.has(name) ? within(namedTargets(input)) : [];
  return [...new Set(paths.flatMap((path) => [path, behindLinks(projectPath, path) ?? path]))];
}

/** All that a call may write, as far as its input proves it; nothing for a command that may write anything. */
export function boundsOfCall(projectPath: string, part: ReadToolPart): string[] | undefined {
  if (!UNBOUNDED_MUTATING_TOOLS.has(normalizedToolName(part.tool))) return toolWriteTargets(projectPath, part);
  const command = shellCommand(part.state.input);
  const steps = command === undefined ? undefined : shellSteps(command, projectPath, resolveTarget);
  const onlyReads = steps?.every(
    ({ effect, redirectTargets }) =>
      (effect.kind === 'reads' || effect.kind === 'enters') && redirectTargets.every(isTheVoid),
  );
  return onlyReads ? [] : undefined;
}

export function switchesBranch({ state: { input } }: ReadToolPart): boolean {
  return /\bgit\b[^;&|\n]*\s(?:checkout|switch)\b/.test(shellCommand(input) ?? '');
}

export function changedPathsFromTool(projectPath: string, part: ReadToolPart, files: readonly string[] = []): string[] {
  return isSettled(part) ? toolWriteTargets(projectPath, part, files) : [];
}

/** The record of a call that may have written; nothing while it still runs. */
export function fileChangeSource(part: ReadToolPart): ToolSource | undefined {
  const {
    id,
    messageID,
    callID,
    tool,
    state: { status, input },
  } = part;
  if (!isSettled(part)) return undefined;
  const command = UNBOUNDED_MUTATING_TOOLS.has(normalizedToolName(tool)) ? shellCommand(input) : undefined;
  return {
    tool,
    toolPartId: id,
    messageId: messageID,
    callId: callID,
    status: status === 'completed' ? status : 'error',
    ...(command !== undefined && {
      command: command.slice(0, MAX_STORED_COMMAND),
      commandTruncated: command.length > MAX_STORED_COMMAND,
      commandHash: createHash('sha256').update(command).digest('hex'),
    }),
    verification: 'tool-target-and-content',
  };
}

/** One that was cut off may have written, too. */
function isSettled({ state: { status } }: ReadToolPart): boolean {
  return status !== 'pending' && status !== 'running';
}

function commandTargets(
  projectPath: string,
  input: Readonly<Record<string, unknown>>,
  files: readonly string[],
): string[] {
  const command = shellCommand(input);
  if (command === undefined) return [];
  const folder = SHELL_WORKING_DIRECTORY_INPUT_KEYS.map((key) => input[key]).find((value) => typeof value === 'string');
  const place = folder === undefined ? undefined : projectRelativePath(projectPath, folder);
  const existing = files.map((path) => resolve(projectPath, path));
  return shellWrites(command, resolve(projectPath, place ?? ''), existing);
}

/** Some harnesses give the words of a command instead of its line. */
function shellCommand(input: Readonly<Record<string, unknown>>): string | undefined {
  for (const key of SHELL_COMMAND_INPUT_KEYS) {
    const value = input[key];
    if (typeof value === 'string') return value;
    if (Array.isArray(value) && value.every((word) => typeof word === 'string')) {
      return value
        .map((word) => (/^[\w./=:@%+,-]+$/.test(word) ? word : `'${word.replaceAll("'", String.raw`'\''`)}'`))
        .join(' ');
    }
  }
  return undefined;
}

function namedTargets(input: Readonly<Record<string, unknown>>): string[] {
  // One editor tool also shows files.
  if (input['command'] === 'view') return [];
  const { changes } = input;
  const listed = Array.isArray(changes) ? changes.filter(isRecord) : [];
  return [
    ...pathFields(input),
    ...listed.flatMap(pathFields),
    ...(isRecord(changes) ? Object.keys(changes) : []),
    ...PATCH_KEYS.map((key) => input[key])
      .filter((value) => typeof value === 'string')
      .flatMap(patchPaths),
  ];
}

function pathFields(record: Readonly<Record<string, unknown>>): string[] {
  return Object.entries(record).flatMap(([key, value]) =>
    typeof value === 'string' && MUTATING_FILE_PATH_KEYS.has(normalizedToolName(key)) ? [value] : [],
  );
}
