/** A path as such a file has it. */
export const pathValue = (path: string): string => path.replaceAll('\\', String.raw`\\`);

/** The text of a file by which Linux desktops know a program. */
export function desktopEntry({ name, command, takesPaths = false, more = {} }: DesktopEntry): string {
  // Desktops look whether the first word is there before they read "%%" as "%".
  const words = command[0]?.includes('%') ? ['env', ...command] : command;
  // Backslashes count twice: once for the file, once for the command in it.
  const inCommand = words
    .map((part) => `"${part.replace(/["`$\\]/g, String.raw`\$&`).replaceAll('%', '%%')}"`)
    .join(' ');
  const quoted = inCommand.replaceAll('\\', String.raw`\\`);
  const lines = {
    Type: 'Application',
    Name: name,
    Exec: takesPaths ? `${quoted} %F` : quoted,
    Terminal: 'false',
    // Desktops pass over what leads to a program that was deleted.
    TryExec: pathValue(command[0] ?? ''),
    ...more,
  };
  return `[Desktop Entry]\n${Object.entries(lines)
    .map(([key, value]) => `${key}=${value}\n`)
    .join('')}`;
}

interface DesktopEntry {
  /** As people read it. */
  readonly name: string;
  readonly command: readonly string[];
  /** Files and folders that are opened with it stand behind the command. */
  readonly takesPaths?: boolean;
  readonly more?: Readonly<Record<string, string>>;
}
