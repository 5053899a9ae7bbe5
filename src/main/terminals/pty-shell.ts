/*
 * Settles how a terminal's shell starts: the environment it inherits, the program that runs and
 * the arguments it takes. The chosen shell's path is reduced to its file name to pick arguments,
 * either for an interactive shell or for one script. Nothing is kept between calls.
 */
import { win32 } from 'node:path';
import { isExecutableFile } from '../base/executable-path.ts';
import { buildProcessEnvironmentAsync } from '../base/process-environment.ts';

type Environment = Readonly<Record<string, string | undefined>>;

const LOGIN_ARGUMENTS: Readonly<Record<string, readonly string[]>> = {
  'bash.exe': ['-l'],
  'powershell.exe': ['-NoLogo', '-NoProfile'],
  'pwsh.exe': ['-NoLogo', '-NoProfile'],
  'cmd.exe': ['/d'],
  bash: ['-l'],
  dash: ['-l'],
  fish: ['-l'],
  ksh: ['-l'],
  sh: ['-l'],
  zsh: ['-l'],
};

/** Tell of the terminal or the package script that the app itself was started from. */
const FOREIGN_VARIABLES =
  /^(?:npm_.*|INIT_CWD|TERM_PROGRAM|TERM_PROGRAM_VERSION|TMUX|TMUX_PANE|STY|WINDOW|WINDOWID|TERMCAP|COLUMNS|LINES)$/;

export async function terminalEnvironment(): Promise<Record<string, string>> {
  const environment = Object.entries(await buildProcessEnvironmentAsync()).filter(
    ([name]) => !FOREIGN_VARIABLES.test(name),
  );
  // Spread first, so that these two values win over inherited ones.
  return { ...Object.fromEntries(environment), TERM: 'xterm-256color', COLORTERM: 'truecolor' };
}

interface ShellLookup {
  platform?: NodeJS.Platform;
  isAccessible?: (path: string) => Promise<boolean>;
}

/** The user's own shell, or the first one the system has. */
export async function chooseShell(
  environment: Environment,
  { platform = process.platform, isAccessible = isExecutableFile }: ShellLookup = {},
): Promise<string> {
  const windows = platform === 'win32';
  const system = win32.join(environment['SystemRoot'] || 'C:\\Windows', 'System32');
  const candidates = windows
    ? [environment['CLAUDE_CODE_GIT_BASH_PATH'], win32.join(system, 'WindowsPowerShell\\v1.0\\powershell.exe')]
    : [environment['SHELL'], '/bin/zsh', '/bin/bash'];
  for (const candidate of candidates) {
    // An unset or empty candidate is skipped without a check: with no `SHELL`, the search begins
    // at `/bin/zsh`.
    if (candidate && (await isAccessible(candidate))) return candidate;
  }
  // The fallbacks from here on are returned without an access check.
  if (!windows) return '/bin/sh';
  return environment['ComSpec'] || environment['COMSPEC'] || win32.join(system, 'cmd.exe');
}

export function loginArguments(shell: string): string[] {
  // A copy, so that callers can't change the shared table; an unlisted name gets no arguments.
  return [...(LOGIN_ARGUMENTS[fileName(shell)] ?? [])];
}

export function scriptArguments(shell: string, script: string, platform: NodeJS.Platform = process.platform): string[] {
  const name = fileName(shell).toLowerCase();
  if (platform !== 'win32' || name === 'bash.exe') return ['-lc', script];
  if (name === 'cmd.exe') return ['/d', '/s', '/c', script];
  // PowerShell takes an encoded command as base64 of UTF-16LE text, which spares the script any
  // quoting.
  return [
    ...loginArguments(shell),
    '-NonInteractive',
    '-EncodedCommand',
    Buffer.from(script, 'utf16le').toString('base64'),
  ];
}

/**
 * Splits at both separators on every platform, so `C:\Windows\cmd.exe` gives `cmd.exe`.
 */
function fileName(path: string): string {
  return path.split(/[\\/]/).at(-1) ?? '';
}
