/*
 * Exposes the life of a scope's worktree to pages: inspecting, creating, adopting, repairing,
 * merging and removing it. Handlers turn untyped arguments into checked ones and leave the work to
 * the worktree service. Merges and removals take two calls: a preflight returns a confirmation
 * token, which the matching confirm channel must be given. Long operations report their steps to
 * the page that asked. Two more channels list and answer the scope changes that agents have
 * requested.
 */
import type { ScopeTarget } from '../../lib/types/scope.ts';
import { SCOPE_LIFECYCLE_ACTIONS, SCOPE_MERGE_MODES } from '../../lib/types/scope-worktree.ts';
import type { WorktreeProgress } from '../../lib/types/scope-worktree.ts';
import { assertEnum, validateBoolean, validateBoundedString, validateEntityId } from '../../lib/validation.ts';
import type { IpcEvent } from '../../shell/index.ts';
import { gitByHand, type GitRecorder } from '../checkpoints/changes-by-hand.ts';
import type { HandlerFunctions } from '../core/handler-context.ts';
import type { ScopeConfirmations } from '../workspaces/scope-confirmations.ts';
import type { ScopeWorktreeService } from '../workspaces/scope-worktree/scope-worktree-service.ts';
import { sendToRenderer } from '../ipc/renderer-delivery.ts';
import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';
import { recordOf } from '../ipc/validation/fields.ts';
import { validateBranchName } from '../ipc/validation/git.ts';
import { validateScopeTarget } from '../ipc/validation/scope.ts';
import {
  validateScopeAdoptInput,
  validateScopeWorktreeCreateInput,
  validateSourcePath,
} from '../ipc/validation/scope-worktree.ts';
import { moveThreadsToDefault } from './scope-handlers.ts';
import type { LeavingThreads } from './scope-handlers.ts';

interface ScopeWorktreeHandlerContext {
  ipc: Pick<TrustedIpcMain, 'handle'>;
  scopeWorktrees: ScopeWorktreeService;
  threadManager: LeavingThreads;
  /** What agents want to do to scopes and the user decides. */
  scopeConfirmations: Pick<ScopeConfirmations, 'open' | 'answer'>;
  checkpointManager: GitRecorder;
  resolveProjectPath: HandlerFunctions['resolveProjectPath'];
}

/** The worktrees of scopes, as pages make, mend, merge and remove them. */
export function registerScopeWorktreeHandlers({
  ipc,
  scopeWorktrees,
  threadManager,
  scopeConfirmations,
  checkpointManager,
  resolveProjectPath,
}: ScopeWorktreeHandlerContext): void {
  ipc.handle('scope:worktree:sourceInfo', (_event, project) => scopeWorktrees.sourceInfo(projectIdOf(project)));
  // Only an omitted branch is passed on as undefined; null goes to the branch validator like any
  // other value.
  ipc.handle('scope:worktree:hasSubmodules', (_event, project, branch) =>
    scopeWorktrees.hasSubmodules(
      projectIdOf(project),
      branch === undefined ? undefined : validateBranchName(branch, 'Source branch'),
    ),
  );
  ipc.handle('scope:worktree:detectAdoptable', (_event, project, path) =>
    scopeWorktrees.detectAdoptable(projectIdOf(project), validateSourcePath(path)),
  );
  ipc.handle('scope:worktree:create', (event, scope, input) => {
    const target = validateScopeTarget(scope);
    return scopeWorktrees.createManagedWorktree(
      target,
      validateScopeWorktreeCreateInput(input),
      relayTo(event, target),
    );
  });
  ipc.handle('scope:worktree:adopt', (event, scope, input) => {
    const target = validateScopeTarget(scope);
    return scopeWorktrees.adoptWorktree(target, validateScopeAdoptInput(input), relayTo(event, target));
  });
  // Setup runs unless the page says otherwise. Without options the first half of the condition is
  // already true and validation is skipped; { runSetup: false } gives false. An options object
  // without the field fails the boolean check instead of falling back to true.
  ipc.handle('scope:worktree:retrySetup', (event, scope, options) => {
    const target = validateScopeTarget(scope);
    const runSetup =
      options === undefined ||
      validateBoolean(recordOf(options, 'Setup options', ['runSetup'])['runSetup'], 'Run setup');
    return scopeWorktrees.runSetupFromFailure(target, { runSetup }, relayTo(event, target));
  });

  ipc.handle('scope:worktree:health', (_event, scope) => scopeWorktrees.health(validateScopeTarget(scope)));
  ipc.handle('scope:worktree:repair', (_event, scope) => scopeWorktrees.repair(validateScopeTarget(scope)));

  // The action must be one of the listed lifecycle actions. The result carries the confirmationId
  // that a page hands to the confirm channel for that action.
  ipc.handle('scope:worktree:preflight', (_event, action, scope) =>
    scopeWorktrees.preflight(assertEnum(action, SCOPE_LIFECYCLE_ACTIONS, 'scope action'), validateScopeTarget(scope)),
  );
  ipc.handle('scope:worktree:confirmDetach', (_event, scope, token, force) =>
    scopeWorktrees.confirmDetach(validateScopeTarget(scope), tokenOf(token), isForced(force)),
  );
  ipc.handle('scope:worktree:confirmRemove', (_event, scope, token, force) =>
    scopeWorktrees.confirmRemoveWorktree(validateScopeTarget(scope), tokenOf(token), isForced(force)),
  );
  ipc.handle('scope:worktree:confirmDeleteScope', async (_event, scope, token, deleteBranch) => {
    const target = validateScopeTarget(scope);
    // The move is handed over as a callback, so it starts when the service calls settle and not
    // before the token has been passed in. It uses the same helper as scope:delete, so threads end
    // up in the default scope either way.
    const threads = { fate: 'move', settle: () => moveThreadsToDefault(threadManager, target) } as const;
    await scopeWorktrees.confirmDeleteScope(
      target,
      tokenOf(token),
      validateBoolean(deleteBranch, 'Delete branch'),
      threads,
    );
  });
  ipc.handle('scope:worktree:confirmDeleteBranch', (_event, scope, token) =>
    scopeWorktrees.confirmDeleteBranch(validateScopeTarget(scope), tokenOf(token)),
  );
  ipc.handle('scope:worktree:confirmDeleteProject', (_event, project, token) =>
    scopeWorktrees.confirmDeleteProjectWorktrees(projectIdOf(project), tokenOf(token)),
  );

  ipc.handle('scope:worktree:mergePreflight', (_event, scope, mergeTarget, mode) =>
    scopeWorktrees.mergePreflight(validateScopeTarget(scope), validateScopeTarget(mergeTarget), mergeModeOf(mode)),
  );
  ipc.handle('scope:worktree:confirmMerge', async (_event, scope, mergeTarget, mode, token) => {
    // Both ends are checked before anything is resolved. The order matters: source is the scope
    // whose work is merged, into the one that receives it.
    const [source, into] = [validateScopeTarget(scope), validateScopeTarget(mergeTarget)];
    // The folder is that of the receiving scope, because the merge changes files there.
    const folder = await resolveProjectPath(into.projectId, into.scopeBucketId);
    // Running the merge inside gitByHand lets the checkpoint manager note the files it changes as
    // the user's, so a turn working in that folder isn't taken for their author. The mode and
    // token are checked inside the callback, after the folder has been resolved.
    return gitByHand(checkpointManager, into.projectId, folder, () =>
      scopeWorktrees.confirmMerge(source, into, mergeModeOf(mode), tokenOf(token)),
    );
  });

  ipc.handle('scope:getConfirmations', () => scopeConfirmations.open());
  ipc.handle('scope:answerConfirmation', (_event, requestId, approved) =>
    scopeConfirmations.answer(validateEntityId(requestId, 'Request ID'), validateBoolean(approved, 'Approved')),
  );
}

/** The page that asked follows the steps. */
function relayTo({ sender }: IpcEvent, target: ScopeTarget): WorktreeProgress {
  // Progress goes only to the sender, unlike scope:boardChanged, which every window gets. A step {
  // stage: 'done' } arrives as { projectId, scopeBucketId, stage: 'done' }, so a page can tell
  // which scope it belongs to.
  return (progress) => void sendToRenderer(sender, 'scope:worktree:progress', { ...target, ...progress });
}

const projectIdOf = (value: unknown): string => validateEntityId(value, 'Project ID');
/**
 * Checks only that the token is a string of 1 to 64 characters; whether it fits the scope and
 * action is left to the service.
 */
const tokenOf = (value: unknown): string => validateBoundedString(value, 'Confirmation token', 1, 64);
const mergeModeOf = (value: unknown) => assertEnum(value, SCOPE_MERGE_MODES, 'merge mode');
/**
 * Leaving force out means false. Any other value, null included, has to pass the boolean check, so
 * a string such as 'yes' throws and is never taken as consent.
 */
const isForced = (value: unknown): boolean => value !== undefined && validateBoolean(value, 'Force');
