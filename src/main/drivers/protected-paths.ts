import { relative } from 'node:path';
import { toPosixPath } from '../../lib/path-text.ts';
import { DEFAULT_BUNDLED_PI_FILE_PATTERNS } from '../../lib/types/app-config.ts';

/** Files that stay protected inside a project. */
export const DEFAULT_PROTECTED_PATTERNS = DEFAULT_BUNDLED_PI_FILE_PATTERNS;

/** "*" stays within a name, "**" crosses folders, and a pattern ending in "/**" means the folder itself too. */
export function globMatcher(pattern: string): (path: string) => boolean {
  const source = toPosixPath(pattern).replace(
    /\/\*\*$|\*\*\/|\*\*|[*?]|[\\^$.|+()[\]{}]/g,
    (part) => GLOB_PARTS[part] ?? `\\${part}`,
  );
  const expression = new RegExp(`^${source}$`, 's');
  return (path) => expression.test(path);
}

const GLOB_PARTS: Readonly<Record<string, string>> = {
  '/**': '(?:/.*)?',
  '**/': '(?:.*/)?',
  '**': '.*',
  '*': '[^/]*',
  '?': '[^/]',
};

/** Matches the way from the project, or the name of the file or of any folder on that way. */
export function protectedPathMatcher(projectRoot: string, patterns: readonly string[]): (resolved: string) => boolean {
  const matchers = patterns.map((pattern) => globMatcher(pattern.toLowerCase()));
  return (resolved) => {
    const way = toPosixPath(relative(projectRoot, resolved)).toLowerCase();
    return [way, ...way.split('/')].some((part) => matchers.some((matches) => matches(part)));
  };
}
