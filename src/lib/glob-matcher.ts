import { toPosixPath } from './path-text.ts';

/** "*" stays within a name, "**" crosses folders, and a pattern ending in "/**" means the folder itself too. */
export function globMatcher(...patterns: readonly string[]): (path: string) => boolean {
  const sources = patterns.map((pattern) =>
    toPosixPath(pattern).replace(
      /\/\*\*$|\*\*\/|\*\*|[*?]|[\\^$.|+()[\]{}]/g,
      (part) => GLOB_PARTS[part] ?? `\\${part}`,
    ),
  );
  const expression = new RegExp(`^(?:${sources.join('|') || '(?!)'})$`, 's');
  return (path) => expression.test(path);
}

const GLOB_PARTS: Readonly<Record<string, string>> = {
  '/**': '(?:/.*)?',
  '**/': '(?:.*/)?',
  '**': '.*',
  '*': '[^/]*',
  '?': '[^/]',
};
