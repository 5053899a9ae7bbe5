import { isAbsolutePath } from '../path-text.ts';
import { commandWords, type ShellSegment } from './shell-segments.ts';

/** Finds where an operand lies; nothing when that can't be told. */
export type ResolveOperand = (folder: string, operand: string) => string | undefined;

/** Folders a command may run in; `undefined` among them means anywhere. */
export type PossibleFolders = readonly (string | undefined)[];

const GLOB = /[*?[\]]/;
/** With more of them, it may be anywhere. */
const MAX_FOLDERS = 16;

/** Whether the shell passes an operand on as it stands. */
export function isReadableTarget(operand: string): boolean {
  // One shell puts a program's path in the place of "=name".
  return operand !== '' && !/^[~=]/.test(operand) && !GLOB.test(operand);
}

/** Where each command of a chain may run. A folder is only sure to be entered for what "&&" ties to it. */
export function segmentFolders(
  segments: readonly ShellSegment[],
  cwd: string,
  resolve: ResolveOperand,
): PossibleFolders[] {
  let here: PossibleFolders = [cwd];
  let seen: PossibleFolders = here;
  let skippable = false;
  return segments.map(({ tokens, joint }, index) => {
    if (joint !== '&&' && joint !== '|') {
      here = seen;
      skippable = joint === '||';
    }
    const folders = here;
    const { words, variables } = commandWords(tokens);
    if (!entersFolder(words)) return folders;
    // A variable can name other places to look for the folder.
    const entered = folders.map((folder) => (variables.length > 0 ? undefined : enteredFolder(words, folder, resolve)));
    seen = unique([...seen, ...entered]);
    const next = segments[index + 1]?.joint;
    // A member of a pipeline changes only its own folder.
    here = next === '&&' && joint !== '|' && !skippable ? entered : seen;
    return folders;
  });
}

export function entersFolder([command = '']: readonly string[]): boolean {
  return command === 'cd' || command === 'pushd';
}

function enteredFolder(
  words: readonly string[],
  folder: string | undefined,
  resolve: ResolveOperand,
): string | undefined {
  const [target = '', ...others] = words.slice(1).filter((word) => !word.startsWith('-'));
  // `pushd +1` turns the stack of folders.
  if (others.length > 0 || !isReadableTarget(target) || target.startsWith('+')) return undefined;
  if (folder !== undefined) return resolve(folder, target);
  return isAbsolutePath(target) ? resolve(target, target) : undefined;
}

function unique(folders: PossibleFolders): PossibleFolders {
  const all = [...new Set(folders)];
  return all.length > MAX_FOLDERS ? [undefined] : all;
}
