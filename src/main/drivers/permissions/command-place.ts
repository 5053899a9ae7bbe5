import { join, relative, resolve } from 'node:path';
import { posixWord } from '../../../lib/commands/shell-words.ts';
import { isWindowsPath } from '../../../lib/path-text.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import { textOf } from '../../../lib/wire-readers.ts';
import { policyFiles } from './policy-files.ts';
import { followed } from './protected-paths.ts';

/**
 * A command as it would be written in the project's own folder. By that it is shown and judged, wherever it would run: a name in
 * it may mean another file there.
 */
export function fromProject(command: string, folder: string | undefined, projectPath: string): string {
  // A shell in the Linux of a Windows machine names places that can't be seen from here.
  if (folder === undefined || (folder.startsWith('/') && isWindowsPath(projectPath))) return command;
  const place = resolve(projectPath, folder);
  const root = followed(projectPath, policyFiles);
  const way = relative(root, followed(place, policyFiles));
  if (way === '') return command;
  // A shell tells where it stands without the links that led there.
  const isInside = !/^\.\.(?:[\\/]|$)/.test(way) && resolve(root, way) !== way;
  return `cd ${posixWord(isInside ? join(projectPath, way) : place)} && ${command}`;
}

/** The same for the input of a call that names its folder. */
export function callFromProject(input: UnknownRecord, projectPath: string): UnknownRecord {
  const command = textOf(input, 'command');
  return command ? { ...input, command: fromProject(command, textOf(input, 'cwd'), projectPath) } : input;
}
