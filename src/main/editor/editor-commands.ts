import { basename } from 'node:path';
import { posixWord } from '../../lib/commands/shell-words.ts';
import type { EditorDefinition } from './editor-table.ts';

/** Runs vim on a file. */
const vimArguments = (file: string): string[] => ['vim', '--', file];
export const vimCommand = (file: string): string => `vim -- ${posixWord(file)}`;

/** A folder or a file, as the program of the editor wants it. */
export function cliArguments(id: string, target: string): string[] {
  switch (id) {
    case 'terminal':
      return [];
    case 'kitty':
      return [`--directory=${target}`];
    case 'alacritty':
      return ['--working-directory', target];
    case 'ghostty':
      return [`--working-directory=${target}`];
    default:
      return [target];
  }
}

/** For macOS's `open`. */
export function macFolderArguments(id: string, app: string, target: string): string[] {
  switch (id) {
    case 'kitty':
      return ['-a', app, '-n', '--args', `--directory=${target}`];
    case 'alacritty':
      return ['-a', app, '-n', '--args', '--working-directory', target];
    default:
      return ['-a', app, target];
  }
}

/** For macOS's `open`: a file in vim, in a new window of the terminal. */
export function macTerminalArguments(id: string, app: string, folder: string, file: string): string[] {
  const open = ['-na', app, '--args'];
  switch (id) {
    case 'ghostty':
      return [...open, `--working-directory=${folder}`, `--initial-command=shell:${vimCommand(file)}`];
    case 'kitty':
      return [...open, `--directory=${folder}`, ...vimArguments(file)];
    default:
      return [...open, '--working-directory', folder, '-e', ...vimArguments(file)];
  }
}

/** What stands before the command to run, for terminals that take only a single word behind `-e`. */
const BEFORE_COMMAND: Readonly<Record<string, string>> = {
  'gnome-terminal': '--',
  'xfce4-terminal': '-x',
  'mate-terminal': '-x',
};

/** For the terminal's own program, started in the file's folder. */
export function terminalFileArguments(id: string, program: string, file: string, platform: NodeJS.Platform): string[] {
  if (id === 'kitty') return vimArguments(file);
  if (platform === 'win32' && id !== 'ghostty' && id !== 'alacritty') return ['vim', file];
  return [BEFORE_COMMAND[basename(program)] ?? '-e', ...vimArguments(file)];
}

/** The paths travel as arguments, never inside the script's text. */
export function appleScriptArguments(id: 'terminal' | 'iterm2', folder: string, file: string): string[] {
  const command = '"cd " & quoted form of item 1 of argv & " && exec vim " & quoted form of item 2 of argv';
  const [app, run] =
    id === 'iterm2'
      ? ['iTerm', `create window with default profile command (${command})`]
      : ['Terminal', `do script (${command})`];
  const lines = ['on run argv', `tell application "${app}"`, 'activate', run, 'end tell', 'end run'];
  return [...lines.flatMap((line) => ['-e', line]), folder, file];
}

export const macAppName = ({ name, macApps }: EditorDefinition): string => macApps?.[0] ?? name;
