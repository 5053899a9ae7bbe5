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

/** What a pattern such as "a.{js,ts}" stands for. Few need many; a hostile one could have billions. */
export function withoutBraces(pattern: string): string[] {
  let patterns = [pattern];
  for (let at = 0; at < patterns.length;) {
    const [braces, inner = ''] = BRACES.exec(patterns[at] ?? '') ?? [];
    if (braces === undefined) at += 1;
    else {
      const parts = inner.split(',').map((part) => patterns[at]!.replace(braces, () => part));
      patterns = patterns.toSpliced(at, 1, ...parts).slice(0, MAX_PATTERNS);
    }
  }
  return patterns;
}

const BRACES = /\{([^{},]*,[^{}]*)\}/;
const MAX_PATTERNS = 64;

const GLOB_PARTS: Readonly<Record<string, string>> = {
  '/**': '(?:/.*)?',
  '**/': '(?:.*/)?',
  '**': '.*',
  '*': '[^/]*',
  '?': '[^/]',
};
