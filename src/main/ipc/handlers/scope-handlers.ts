import { isManagedScopeRoot } from '../../../lib/types/scope.ts';
import type { ScopeBoard, ThreadCapacity } from '../../../lib/types/scope.ts';
import { validateBoolean, validateEntityId, validateStringList } from '../../../lib/validation.ts';
import type { Shell } from '../../../shell/index.ts';
import type { ScopeManager } from '../../engines/scope-manager.ts';
import { sendToRenderer } from '../renderer-delivery.ts';
import type { TrustedIpcMain } from '../trusted-ipc-main.ts';
import { validateScopeAppearancePatch, validateScopeCollapsePatch, validateScopeCreateInput, validateWorktreeDefaults } from '../validation/scope.ts';

export interface ScopeHandlerContext {
  ipc: Pick<TrustedIpcMain, 'handle'>;
  shell: Pick<Shell, 'windows'>;
  scopeManager: ScopeManager;
  threadManager: { getThreadCapacity(projectId: string): Promise<ThreadCapacity> };
}

/** A project's scope board, as pages show and arrange it. */
export function registerScopeHandlers({ ipc, shell, scopeManager, threadManager }: ScopeHandlerContext): void {
  /** Other windows show the same board. */
  const changed = <Result>(result: Result, projectId: string, scopeBucketId?: string): Result => {
    for (const window of shell.windows.all()) sendToRenderer(window.contents, 'scope:boardChanged', projectId, scopeBucketId);
    return result;
  };
  const change = (project: unknown, scope: unknown, apply: (projectId: string, scopeBucketId: string) => ScopeBoard): ScopeBoard => {
    const ids = [validateEntityId(project, 'Project ID'), validateEntityId(scope, 'Scope bucket ID')] as const;
    return changed(apply(...ids), ...ids);
  };

  ipc.handle('scope:getBoard', (_event, project) => scopeManager.getBoardViaWorker(validateEntityId(project, 'Project ID')));
  ipc.handle('scope:getThreadCapacity', (_event, project) => threadManager.getThreadCapacity(validateEntityId(project, 'Project ID')));
  ipc.handle('scope:create', (_event, project, input) => {
    const projectId = validateEntityId(project, 'Project ID');
    const created = scopeManager.createBucket(projectId, validateScopeCreateInput(input));
    return changed(created, projectId, created.bucket.id);
  });
  ipc.handle('scope:updateLayout', (_event, project, ids) => {
    const projectId = validateEntityId(project, 'Project ID');
    return changed(scopeManager.updateLayout(projectId, validateStringList(ids, 'Scope order')), projectId);
  });
  ipc.handle('scope:updateAppearance', (_event, project, scope, patch) =>
    change(project, scope, (...ids) => scopeManager.updateAppearance(...ids, validateScopeAppearancePatch(patch))));
  ipc.handle('scope:updateCollapse', (_event, project, scope, patch) =>
    change(project, scope, (...ids) => scopeManager.updateCollapse(...ids, validateScopeCollapsePatch(patch))));
  ipc.handle('scope:setArchive', (_event, project, scope, archived) =>
    change(project, scope, (...ids) => scopeManager.setArchive(...ids, validateBoolean(archived, 'Archived'))));
  ipc.handle('scope:setPinned', (_event, project, scope, pinned) =>
    change(project, scope, (...ids) => scopeManager.setPinned(...ids, validateBoolean(pinned, 'Pinned'))));
  ipc.handle('scope:delete', (_event, project, scope) => change(project, scope, (projectId, scopeBucketId) => {
    const bucket = scopeManager.getBoard(projectId).buckets.find(({ id }) => id === scopeBucketId);
    // Its checkout, with work that may be nowhere else, would stay behind without a scope.
    if (bucket && isManagedScopeRoot(bucket.root)) throw new Error('Remove the work tree of this scope first');
    return scopeManager.deleteBucket(projectId, scopeBucketId);
  }));
  ipc.handle('scope:setWorktreeDefaults', (_event, project, defaults) => {
    const projectId = validateEntityId(project, 'Project ID');
    return changed(scopeManager.setWorktreeDefaults(projectId, validateWorktreeDefaults(defaults)), projectId);
  });
}
