import { validateEntityId } from '../../lib/validation.ts';
import type { GitService } from '../git/engine/git-service.ts';
import type { SyncPeerService } from '../git/engine/sync-peer-service.ts';
import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';

/** All that the git channels need. Their handlers read nothing from the event and run without the desktop too. */
export interface GitHandlerContext {
  ipc: Pick<TrustedIpcMain, 'handle'>;
  gitService: GitService;
  syncPeers: SyncPeerService;
  resolveProjectPath: (projectId: string, scopeBucketId?: string) => Promise<string>;
  /** The project's stored token; it never reaches a page. */
  resolveGitToken: (projectId: string) => Promise<string | undefined>;
  /** A checkout of the project may be on another branch now. */
  refreshThreadBranches: (projectId: string) => Promise<void>;
}

export function validateProjectId(projectId: unknown): string {
  return validateEntityId(projectId, 'Project ID');
}

/** Answers the folder that a call's first and last arguments name. */
export function checkoutResolver({ resolveProjectPath }: GitHandlerContext) {
  return (projectId: unknown, scopeBucketId: unknown): Promise<string> =>
    resolveProjectPath(
      validateProjectId(projectId),
      ifGiven(scopeBucketId, (id) => validateEntityId(id, 'Scope bucket ID')),
    );
}

export function ifGiven<Value>(value: unknown, check: (value: unknown) => Value): Value | undefined {
  return value === undefined || value === null ? undefined : check(value);
}
