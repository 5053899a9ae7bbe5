import { join } from 'node:path';
import type { Project } from '../../lib/types/project.ts';
import { isManagedScopeRoot, type ScopeBoard, type ScopeWorktreeHealth } from '../../lib/types/scope.ts';
import { hasFolderHere } from '../../lib/workspace/project-folder.ts';
import { Logger } from '../base/logger.ts';
import type { Database } from '../database/database.ts';
import type { PathScopes, PrivilegedIpcValidator } from '../ipc/privileged-ipc-validator.ts';

/** Folders below the configuration root whose files pages show. */
const ARTIFACT_FOLDERS = [
  'chats',
  'chat-artifacts',
  'chats-artifacts',
  'chats-cwd',
  'assistant-cwd',
  'browser-cwd',
  'appearance',
  'skills/replaced',
];

interface PathScopeServices {
  configRoot: string;
  database: Pick<Database, 'queryViaWorker'>;
  /** Hidden containers included. */
  projectManager: { listProjects(): readonly Project[] | Promise<readonly Project[]> };
  scopeManager: { getBoardSnapshot(projectId: string): Promise<ScopeBoard> };
  scopeWorktrees: { health(projectId: string, scopeBucketId: string): Promise<Pick<ScopeWorktreeHealth, 'category'>> };
  getScopeRootPath(projectId: string, directoryName: string): string;
}

/** The folders in which pages may read, preview and reveal files, and the single files that messages came with. */
export function createPathScopes(services: PathScopeServices): PathScopes {
  async function healthyWorktrees(projectId: string): Promise<string[]> {
    const folders: string[] = [];
    try {
      const { buckets } = await services.scopeManager.getBoardSnapshot(projectId);
      await Promise.all(
        buckets.map(async ({ id, root }) => {
          if (!isManagedScopeRoot(root)) return;
          const health = await services.scopeWorktrees.health(projectId, id).catch(() => undefined);
          if (health?.category === 'healthy') folders.push(services.getScopeRootPath(projectId, root.directoryName));
        }),
      );
    } catch (error) {
      // One damaged board must not take file access from every other project.
      Logger.error('Scope board unreadable, its worktrees are left out:', { projectId, error });
    }
    return folders;
  }

  return {
    async projectRoots() {
      const projects = await services.projectManager.listProjects();
      // What lies on another machine opens no folder here that happens to have its name.
      const roots = projects.filter(hasFolderHere).map(({ path }) => path);
      for (const project of projects) roots.push(...(await healthyWorktrees(project.id)));
      return roots;
    },
    async appArtifactRoots() {
      const projects = await services.projectManager.listProjects();
      return [
        ...ARTIFACT_FOLDERS.map((name) => join(services.configRoot, name)),
        ...projects.flatMap(({ id }) => [
          join(services.configRoot, 'projects', id, 'spec-context', 'attachments'),
          join(services.configRoot, 'projects', id, 'threads'),
        ]),
      ];
    },
    async isApprovedFile(path) {
      const { ok, rows } = await services.database.queryViaWorker(
        'SELECT 1 FROM attachment_grants WHERE canonical_path = ?',
        [path],
        1,
      );
      return ok && rows.length > 0;
    },
  };
}

export interface OpenedPath {
  kind: 'directory' | 'file';
  path: string;
}

/** A path that the operating system hands over is as much the user's choice as a pick in a dialog. Works in the background. */
export function grantOpenedPaths(
  validator: Pick<PrivilegedIpcValidator, 'registerUserSelectedFile' | 'registerUserSelectedRoot'>,
  paths: readonly OpenedPath[],
): void {
  void (async () => {
    for (const { kind, path } of paths) {
      try {
        await (kind === 'directory'
          ? validator.registerUserSelectedRoot(path)
          : validator.registerUserSelectedFile(path));
      } catch (error) {
        Logger.error('Opened-path scope grant failed:', error);
      }
    }
  })();
}
