/*
 * Serves the channels through which pages read and change a project's scope board. Reads are
 * passed straight on; changes validate their input, call the scope manager and then announce the
 * new board to every window. Deleting a scope first moves its threads to the default scope,
 * through a helper that the worktree handlers use as well.
 */
import { DEFAULT_SCOPE_BUCKET_ID, isManagedScopeRoot } from '../../lib/types/scope.ts';
import type { ScopeBoard, ScopeTarget, ThreadCapacity } from '../../lib/types/scope.ts';
import { validateBoolean, validateEntityId, validateStringList } from '../../lib/validation.ts';
import type { Shell } from '../../shell/index.ts';
import type { ScopeManager } from '../threads/scope-manager.ts';
import { Logger } from '../base/logger.ts';
import { sendToRenderer } from '../ipc/renderer-delivery.ts';
import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';
import {
  validateScopeAppearancePatch,
  validateScopeCollapsePatch,
  validateScopeCreateInput,
  validateWorktreeDefaultsPatch,
} from '../ipc/validation/scope.ts';

/** The threads of a scope that goes. */
export interface LeavingThreads {
  scopeThreads: { scopeOwnedThreads(projectId: string, scopeBucketId: string): Promise<readonly { id: string }[]> };
  updateThread(
    projectId: string,
    threadId: string,
    patch: { scopeBucketId: string },
    options: { duringTurn: boolean },
  ): Promise<unknown>;
}

interface ScopeHandlerContext {
  ipc: Pick<TrustedIpcMain, 'handle'>;
  shell: Pick<Shell, 'windows'>;
  scopeManager: ScopeManager;
  threadManager: LeavingThreads & { getThreadCapacity(projectId: string): Promise<ThreadCapacity> };
}

/** A project's scope board, as pages show and arrange it. */
export function registerScopeHandlers({ ipc, shell, scopeManager, threadManager }: ScopeHandlerContext): void {
  /** Other windows show the same board. */
  const changed = <Result>(result: Result, projectId: string, scopeBucketId?: string): Result => {
    // The result arrives already computed, so a change that threw never gets here and nothing is
    // announced. The window that asked is told too. Changes to the board as a whole, such as its
    // layout, send no scope ID.
    for (const window of shell.windows.all())
      sendToRenderer(window.contents, 'scope:boardChanged', projectId, scopeBucketId);
    return result;
  };
  // Shared path of the changes that concern one existing scope and return the board. Both IDs are
  // checked before apply runs, and the same pair then serves the manager call and the
  // announcement. Patches are validated inside apply, as arguments of the manager's method, so a
  // bad patch also throws before anything is changed.
  const change = (
    project: unknown,
    scope: unknown,
    apply: (projectId: string, scopeBucketId: string) => ScopeBoard,
  ): ScopeBoard => {
    const ids = [validateEntityId(project, 'Project ID'), validateEntityId(scope, 'Scope bucket ID')] as const;
    return changed(apply(...ids), ...ids);
  };

  ipc.handle('scope:getBoard', (_event, project) =>
    scopeManager.getBoardViaWorker(validateEntityId(project, 'Project ID')),
  );
  ipc.handle('scope:getThreadCapacity', (_event, project) =>
    threadManager.getThreadCapacity(validateEntityId(project, 'Project ID')),
  );
  ipc.handle('scope:create', (_event, project, input) => {
    const projectId = validateEntityId(project, 'Project ID');
    const created = scopeManager.createBucket(projectId, validateScopeCreateInput(input));
    // The new scope's ID exists only once the bucket is made, which is why this handler can't go
    // through change.
    return changed(created, projectId, created.bucket.id);
  });
  ipc.handle('scope:updateLayout', (_event, project, ids) => {
    const projectId = validateEntityId(project, 'Project ID');
    return changed(scopeManager.updateLayout(projectId, validateStringList(ids, 'Scope order')), projectId);
  });
  ipc.handle('scope:updateAppearance', (_event, project, scope, patch) =>
    change(project, scope, (...ids) => scopeManager.updateAppearance(...ids, validateScopeAppearancePatch(patch))),
  );
  ipc.handle('scope:updateCollapse', (_event, project, scope, patch) =>
    change(project, scope, (...ids) => scopeManager.updateCollapse(...ids, validateScopeCollapsePatch(patch))),
  );
  ipc.handle('scope:setArchive', (_event, project, scope, archived) =>
    change(project, scope, (...ids) => scopeManager.setArchive(...ids, validateBoolean(archived, 'Archived'))),
  );
  ipc.handle('scope:setPinned', (_event, project, scope, pinned) =>
    change(project, scope, (...ids) => scopeManager.setPinned(...ids, validateBoolean(pinned, 'Pinned'))),
  );
  ipc.handle('scope:delete', async (_event, project, scope) => {
    const target = {
      projectId: validateEntityId(project, 'Project ID'),
      scopeBucketId: validateEntityId(scope, 'Scope bucket ID'),
    };
    const { projectId, scopeBucketId } = target;
    // Looked up before any thread moves, so a refusal leaves the scope and its threads as they
    // were. An unknown ID finds no bucket and passes on to deleteBucket.
    const bucket = scopeManager.getBoard(projectId).buckets.find(({ id }) => id === scopeBucketId);
    // Its checkout, with work that may be nowhere else, would stay behind without a scope.
    if (bucket && isManagedScopeRoot(bucket.root)) throw new Error('Remove the work tree of this scope first');
    // Threads have to leave while their scope still exists, hence the await before deleteBucket.
    // For the default scope the move is skipped, since its threads would only move to where they
    // already are.
    if (scopeBucketId !== DEFAULT_SCOPE_BUCKET_ID) await moveThreadsToDefault(threadManager, target);
    return changed(scopeManager.deleteBucket(projectId, scopeBucketId), projectId, scopeBucketId);
  });
  ipc.handle('scope:setWorktreeDefaults', (_event, project, patch) => {
    const projectId = validateEntityId(project, 'Project ID');
    return changed(scopeManager.setWorktreeDefaults(projectId, validateWorktreeDefaultsPatch(patch)), projectId);
  });
}

/** One by one, so that every window hears of each. The board takes in whoever can't move now. */
export async function moveThreadsToDefault(
  threads: LeavingThreads,
  { projectId, scopeBucketId }: ScopeTarget,
): Promise<void> {
  // The list is fetched once, before the first move. If fetching it fails, the error reaches the
  // caller, and scope:delete then stops before deleting the bucket.
  for (const { id } of await threads.scopeThreads.scopeOwnedThreads(projectId, scopeBucketId)) {
    // Each update has its own catch, so a thread that fails to move is logged and the next one
    // still gets its turn. With three threads and a failure on the second, the first and third are
    // moved and the function resolves normally.
    await threads
      .updateThread(projectId, id, { scopeBucketId: DEFAULT_SCOPE_BUCKET_ID }, { duringTurn: true })
      .catch((error: unknown) => Logger.info('A thread stayed behind in a deleted scope', error));
  }
}
