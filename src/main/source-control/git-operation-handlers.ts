/*
 * Serves the channels for branches, history, merges, rebases and pull request resolving. A handler
 * turns the project and scope into a folder, checks the other arguments and hands them to the git
 * service. Operations that can change the current branch go through `moving` or `switching`, which
 * then bring the project's threads up to date. The two differ in how a failure arrives: `moving`
 * lets it reject, `switching` answers it as a value.
 */
import type { GitInvocation, GitStatus } from '../../lib/types/source-control/git.ts';
import {
  assertEnum,
  validateBoolean,
  validateBoundedInteger,
  validateBoundedString,
  validateEntityId,
} from '../../lib/validation.ts';
import { gitInvocation } from '../git/engine/git-failures.ts';
import {
  validateBranchName,
  validateGitPaths,
  validateGitRelativePath,
  validateRemoteName,
  validateResetMode,
} from '../ipc/validation/git.ts';
import { validatePrResolveOptions } from '../ipc/validation/pull-request.ts';
import { checkoutResolver, type GitHandlerContext, ifGiven, validateProjectId } from './git-handler-context.ts';

/** Branches and history. */
export function registerGitOperations(context: GitHandlerContext): void {
  const { ipc, gitService: git, resolveGitToken, refreshThreadBranches } = context;
  const checkout = checkoutResolver(context);
  const commitHash = (hash: unknown): string => validateEntityId(hash, 'Commit hash');

  /** For an operation that may leave the checkout on another branch. */
  const moving = async <Answer>(project: unknown, operation: Promise<Answer>): Promise<Answer> => {
    // The operation is already running when it gets here. If it rejects, the refresh is skipped
    // and the caller sees the error. The refresh is awaited, so the page has its answer only once
    // the threads are right, and a failing refresh rejects the call although git has done its
    // work.
    const answer = await operation;
    await refreshThreadBranches(validateProjectId(project));
    return answer;
  };
  // Takes a function, not a promise, so that argument checks written inside it run within
  // `gitInvocation` and come back as `ok: false` rather than as a rejection.
  const switching = async (
    project: unknown,
    scope: unknown,
    operation: (path: string) => Promise<GitStatus>,
  ): Promise<GitInvocation<GitStatus>> => {
    // This stays outside `gitInvocation`: a bad project id or a folder that can't be resolved
    // rejects the call.
    const path = await checkout(project, scope);
    const outcome = await gitInvocation(() => operation(path));
    if (outcome.ok) await refreshThreadBranches(validateProjectId(project));
    return outcome;
  };

  ipc.handle('git:branches', async (_, project, scope) => git.listBranches(await checkout(project, scope)));
  ipc.handle('git:defaultBranch', async (_, project, scope) => git.getDefaultBranch(await checkout(project, scope)));
  // Takes no scope, so the folder is resolved from the project alone.
  ipc.handle('git:heldAlone', async (_, project) => git.heldAlone(await checkout(project, undefined)));
  ipc.handle('git:remoteUpdates', async (_, project, scope) => git.remoteUpdates(await checkout(project, scope)));
  ipc.handle('git:checkout', (_, project, branch, scope) =>
    switching(project, scope, (path) => git.checkout(path, validateBranchName(branch))),
  );
  ipc.handle('git:createBranch', (_, project, name, scope) =>
    switching(project, scope, (path) => git.createBranch(path, validateBranchName(name))),
  );
  ipc.handle('git:createTrackingBranch', (_, project, remote, branch, name, scope) =>
    switching(project, scope, (path) =>
      git.createTrackingBranch(
        path,
        validateRemoteName(remote),
        validateBranchName(branch, 'Remote branch'),
        validateBranchName(name, 'Local branch'),
      ),
    ),
  );
  ipc.handle('git:deleteBranch', async (_, project, name, force, scope) => {
    const path = await checkout(project, scope);
    // A missing or null `force` counts as false; any other value has to pass the boolean check.
    return gitInvocation(() =>
      git.deleteBranch(path, validateBranchName(name), validateBoolean(force ?? false, 'Force')),
    );
  });

  // Without arguments this answers the first 50 commits. A limit of 200 passes and 201 rejects.
  // `ifGiven` skips only undefined and null, so an empty query still reaches the check, whose
  // minimum length is 1.
  ipc.handle('git:log', async (_, project, limit, offset, query, scope) =>
    git.log(
      await checkout(project, scope),
      validateBoundedInteger(limit ?? 50, 'Log limit', 1, 200),
      validateBoundedInteger(offset ?? 0, 'Log offset', 0, 100_000),
      ifGiven(query, (words) => validateBoundedString(words, 'Commit search query', 1, 256)),
    ),
  );
  ipc.handle('git:commitDiff', async (_, project, hash, scope) =>
    git.commitDiff(await checkout(project, scope), commitHash(hash)),
  );
  ipc.handle('git:commitFileDiff', async (_, project, hash, path, scope) =>
    git.commitFileDiff(await checkout(project, scope), commitHash(hash), validateGitRelativePath(path)),
  );
  // The arguments are evaluated first, so a bad mode or target rejects before git starts and
  // before `moving` is entered. Without a target the service gets undefined.
  ipc.handle('git:reset', async (_, project, mode, target, scope) =>
    moving(
      project,
      git.reset(
        await checkout(project, scope),
        validateResetMode(mode),
        ifGiven(target, (name) => validateEntityId(name, 'Reset target')),
      ),
    ),
  );
  // Unlike the reset, a bad target or a failing git command is answered as a value here.
  ipc.handle('git:deleteCommit', (_, project, target, scope) =>
    switching(project, scope, (path) => git.deleteCommit(path, validateEntityId(target, 'Delete commit target'))),
  );
  ipc.handle('git:removeCommitChanges', async (_, project, hash, paths, scope) =>
    git.removeCommitChanges(await checkout(project, scope), commitHash(hash), validateGitPaths(paths)),
  );

  ipc.handle('git:merge', async (_, project, target, scope) =>
    git.merge(await checkout(project, scope), validateBranchName(target, 'Merge target')),
  );
  ipc.handle('git:pushedBeyond', async (_, project, target, scope) =>
    git.pushedBeyond(await checkout(project, scope), validateBranchName(target, 'Rebase target')),
  );
  ipc.handle('git:rebase', async (_, project, target, scope) =>
    git.rebase(await checkout(project, scope), validateBranchName(target, 'Rebase target')),
  );
  ipc.handle('git:abortMerge', async (_, project, scope) => git.abortMerge(await checkout(project, scope)));
  // Git detaches HEAD during a rebase and returns to the branch when it is aborted, so the threads
  // have to be looked at again.
  ipc.handle('git:abortRebase', async (_, project, scope) =>
    moving(project, git.abortRebase(await checkout(project, scope))),
  );
  // Continuing or skipping may finish the rebase and so put the checkout back on its branch.
  // Aborting has its own channel and is not accepted as an action.
  ipc.handle('git:rebaseAction', async (_, project, action, scope) =>
    moving(
      project,
      git.rebaseAction(await checkout(project, scope), assertEnum(action, ['continue', 'skip'], 'rebase action')),
    ),
  );

  ipc.handle('git:preparePrResolve', async (_, project, options, scope) =>
    moving(project, git.preparePrResolve(await checkout(project, scope), validatePrResolveOptions(options))),
  );
  ipc.handle('git:finishPrResolve', async (_, project, options, scope) => {
    // The token is spread in last, so it wins over a field of that name in the options. It is
    // fetched before git is started; when that fails, the checkout is untouched.
    const resolve = { ...validatePrResolveOptions(options), token: await resolveGitToken(validateProjectId(project)) };
    return moving(project, git.finishPrResolve(await checkout(project, scope), resolve));
  });
}
