/** The text of a file by which Linux desktops know a program. */
export function desktopEntry({ name, command, more = {} }: DesktopEntry): string {
  // Backslashes count twice: once for the file, once for the command in it.
  const quoted = command
    .map((part) => `"${part.replace(/["`$\\]/g, String.raw`\\$&`).replaceAll('%', '%%')}"`)
    .join(' ');
  const lines = { Type: 'Application', Name: name, Exec: quoted, Terminal: 'false', ...more };
  return `[Desktop Entry]\n${Object.entries(lines)
    .map(([key, value]) => `${key}=${value}\n`)
    .join('')}`;
}

interface DesktopEntry {
  /** As people read it. */
  readonly name: string;
  readonly command: readonly string[];
  readonly more?: Readonly<Record<string, string>>;
}
