import { toPosixPath } from './path-text.ts';

/** "*" stays within a name, "**" crosses folders, and a pattern ending in "/**" means the folder itself too. */
export function globMatcher(...patterns: readonly string[]): (path: string) => boolean {
  let groups = 0;
  const sources = patterns.map((pattern) =>
    toPosixPath(pattern)
      .split(UP_TO_STAR)
      // In front of another "*" the first place is as good as any, and only a group keeps from trying them all.
      .map((part, at) => (at % 2 === 0 ? sourceOf(part) : `(?=([^/]*?${sourceOf(part.slice(1))}))\\${++groups}`))
      .join(''),
  );
  const expression = new RegExp(`^(?:${sources.join('|') || '(?!)'})$`, 's');
  return (path) => expression.test(path);
}

/** What a pattern such as "a.{js,ts}" stands for. One from outside could have billions, and needs a limit. */
export function withoutBraces(pattern: string, limit = Infinity): string[] {
  let patterns = [pattern];
  for (let at = 0; at < patterns.length;) {
    const [braces, inner = ''] = BRACES.exec(patterns[at] ?? '') ?? [];
    if (braces === undefined) at += 1;
    else {
      const parts = inner.split(',').map((part) => patterns[at]!.replace(braces, () => part));
      patterns = patterns.toSpliced(at, 1, ...parts).slice(0, limit);
    }
  }
  return patterns;
}

const UP_TO_STAR = /(?<!\*)(\*[^*/]+)(?=\*(?!\*\/))/;

const sourceOf = (pattern: string): string =>
  pattern.replace(/\/\*\*$|\*\*\/|\*\*|[*?]|[\\^$.|+()[\]{}]/g, (part) => GLOB_PARTS[part] ?? `\\${part}`);

const BRACES = /\{([^{},]*,[^{}]*)\}/;

const GLOB_PARTS: Readonly<Record<string, string>> = {
  '/**': '(?:/.*)?',
  '**/': '(?:.*/)?',
  '**': '.*',
  '*': '[^/]*',
  '?': '[^/]',
};
