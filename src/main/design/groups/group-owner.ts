import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { toPosixPath } from '../../../lib/path-text.ts';
import type { AuthoredWorkScope } from '../roots/work-places.ts';
import type { WorkGroupRepo } from './work-group-repo.ts';

/** Whose groups they are: a project's, or those of one conversation, which goes by the path of its own folder. */
export function groupOwnerOf(repo: WorkGroupRepo, projectId: string, { appOwned, path }: AuthoredWorkScope): string {
  if (!appOwned) return projectId;
  const owner = toPosixPath(path);
  repo.adopt(owner, projectId, (directory) => existsSync(join(path, directory)));
  return owner;
}
