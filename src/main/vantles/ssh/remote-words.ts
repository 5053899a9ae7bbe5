import { windowsArgument } from '../service/machine/windows-launch.ts';

const PLAIN_WORD = /^[\w@+:,./-]+$/;
const VARIABLE_NAME = /^[A-Za-z_]\w*$/;

/** One word for a POSIX shell, which passes it on unchanged. */
export function sshQuote(text: string): string {
  if (text.includes('\0')) throw new TypeError('Invalid remote command.');
  return PLAIN_WORD.test(text) ? text : `'${text.replaceAll("'", "'\\''")}'`;
}

export function posixWords(words: readonly string[]): string {
  return words.map(sshQuote).join(' ');
}

/** A command line for `cmd.exe`, with nothing left that it would read itself. */
export function cmdLine(words: readonly string[]): string {
  return words.map((word) => windowsArgument(word).replace(/[()%!^"<>&|]/g, '^$&')).join(' ');
}

export function requireVariableName(name: string): string {
  if (!VARIABLE_NAME.test(name)) throw new TypeError('Invalid remote environment assignment.');
  return name;
}

export function posixAssignments(environment: Readonly<Record<string, string>>): string[] {
  return Object.entries(environment).map(([name, value]) => `${requireVariableName(name)}=${sshQuote(value)}`);
}
