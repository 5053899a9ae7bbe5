import { normalize } from 'node:path/posix';
import { toPosixPath } from '../../lib/path-text.ts';
import type { TdlCleanupCategory } from '../../lib/types/app-config.ts';
import type { AuthoredWorkKind } from '../../lib/types/thread.ts';

export const TDL_FOLDER = '.tdl';

/** The folders of a category, relative to the workspace. */
export function tdlCleanupCategoryPaths(
  category: TdlCleanupCategory,
  roots: Record<AuthoredWorkKind, string[]>,
): string[] {
  switch (category) {
    case 'scratch':
      return ['.tdl/tmp'];
    case 'work':
      return ['.tdl/work'];
    case 'specs':
      return ['.tdl/specs'];
    case 'git':
      return ['.tdl/git'];
    case 'utilities':
      return ['.tdl/utilities'];
    case 'designs':
      return roots.design;
    case 'videos':
      return roots.video;
  }
}

/**
 * What no setting gives up: messages point at attached files, of a secret's file there may be no other copy, and the list has
 * git ignore all that stays.
 */
export const ALWAYS_KEPT = /^(\.gitignore|secrets|tmp\/(threads\/[^/]+\/)?attachments)$/;

/** The path below `.tdl` that a path of the workspace names; empty for `.tdl` itself, nothing for a path outside. */
export function tdlRelativePath(workspacePath: string): string | undefined {
  // Elsewhere a file's name may hold a backslash, as have many that were unpacked.
  const path = normalize(process.platform === 'win32' ? toPosixPath(workspacePath) : workspacePath).replace(/\/$/, '');
  if (path === TDL_FOLDER) return '';
  return path.startsWith(`${TDL_FOLDER}/`) ? path.slice(TDL_FOLDER.length + 1) : undefined;
}

/** Whether the path is the excluded one or lies beneath it; the empty path stands for all of `.tdl`. */
export function isCoveredBy(excluded: string, path: string): boolean {
  return excluded === '' || path === excluded || path.startsWith(`${excluded}/`);
}
