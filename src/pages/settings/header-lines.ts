/** One `Name: value` a line. */
export function headerLines(headers: Readonly<Record<string, string>> = {}): string {
  return Object.entries(headers)
    .map(([name, value]) => `${name}: ${value}`)
    .join('\n');
}

/**
 * The reverse of `headerLines`. Blank lines are skipped, and one malformed line throws, so no
 * partial result comes back. When a name is repeated with the same spelling, the last value wins.
 */
export function parseHeaderLines(text: string): Record<string, string> {
  const lines = text.split('\n').filter((line) => line.trim() !== '');
  return Object.fromEntries(
    lines.map((line, index) => {
      // The name cannot contain a colon, so the first one splits the line: `Accept: a:b` gives
      // `Accept` and `a:b`. `trimEnd` also removes a carriage return, which `.` would not match.
      const [, name, value = ''] = /^\s*([\w!#$%&'*+.^`|~-]+)\s*:(.*)$/.exec(line.trimEnd()) ?? [];
      if (!name) throw new Error(`Header ${index + 1} is not written as "Name: value".`);
      return [name, value.trim()];
    }),
  );
}
