/*
 * Connects the IPC channels for working tree changes to the Git service. A handler turns the
 * project and scope into a checkout, validates the other arguments, which arrive as unknown input,
 * and returns what the service answers. Since a call evaluates its arguments from left to right,
 * most handlers resolve the checkout before they look at the rest, and the service is not called
 * if either step throws. Two local helpers hold the rules that several channels share, for stash
 * IDs and for conflict texts.
 */
import { assertEnum, validateBoolean, validateBoundedString, validateEntityId } from '../../lib/validation.ts';
import { GitRefusal } from '../git/engine/git-failures.ts';
import {
  sortGitPaths,
  validateCommitMessage,
  validateConflictResolutionContent,
  validateGitIdentity,
  validateGitPaths,
  validateGitRelativePath,
  validateStashId,
} from '../ipc/validation/git.ts';
import { checkoutResolver, type GitHandlerContext, ifGiven } from './git-handler-context.ts';

/** The working tree: its changes, commits of them, stashes and conflicts. */
export function registerGitChangeHandlers(context: GitHandlerContext): void {
  const { ipc, gitService: git } = context;
  // The one resolver serves all channels below, so none of them works with a path that the caller
  // names as the checkout.
  const checkout = checkoutResolver(context);

  ipc.handle('git:initialize', async (_, project, scope) => git.initialize(await checkout(project, scope)));
  ipc.handle('git:getIdentity', async (_, project, scope) => git.getIdentity(await checkout(project, scope)));
  ipc.handle('git:setIdentity', async (_, project, identity, scope) => {
    // Taken apart before the call because the service wants name and email as separate arguments.
    // A bad identity therefore fails before the checkout is resolved.
    const { name, email } = validateGitIdentity(identity);
    return git.setIdentity(await checkout(project, scope), name, email);
  });

  ipc.handle('git:status', async (_, project, scope) => git.getStatus(await checkout(project, scope)));
  ipc.handle('git:lineCounts', async (_, project, scope) => git.lineCounts(await checkout(project, scope)));
  ipc.handle('git:diff', async (_, project, path, staged, scope) =>
    git.getDiff(await checkout(project, scope), validateGitRelativePath(path), validateBoolean(staged, 'Staged')),
  );
  // Stages what it can before it refuses the rest. With "a.txt" and a name that holds a line
  // break, "a.txt" is staged first, and then the error names the other. A caller that gets this
  // refusal must therefore expect a changed index, and has no status from this call.
  ipc.handle('git:stage', async (_, project, chosen, scope) => {
    const { paths, unusual } = sortGitPaths(chosen);
    const status = await git.stage(await checkout(project, scope), paths);
    if (unusual.length === 0) return status;
    // JSON.stringify writes a line break in a name as an escape, so the message stays on one line
    // and shows where the name ends.
    throw new GitRefusal(
      `Only a terminal can stage ${unusual.map((path) => JSON.stringify(path)).join(', ')}, for such a name has a line break or another sign that is no text`,
    );
  });
  ipc.handle('git:unstage', async (_, project, paths, scope) =>
    git.unstage(await checkout(project, scope), validateGitPaths(paths)),
  );
  ipc.handle('git:ignore', async (_, project, paths, scope) =>
    git.ignore(await checkout(project, scope), validateGitPaths(paths)),
  );
  ipc.handle('git:discard', async (_, project, paths, scope) =>
    git.discard(await checkout(project, scope), validateGitPaths(paths)),
  );
  // The source must not be empty, and the target has to be named outright: there is no default
  // that would choose between the index and the working tree.
  ipc.handle('git:restoreFiles', async (_, project, source, paths, target, scope) =>
    git.restoreFiles(
      await checkout(project, scope),
      validateBoundedString(source, 'Restore source', 1, 256),
      validateGitPaths(paths),
      assertEnum(target, ['staged', 'worktree'], 'restore target'),
    ),
  );
  ipc.handle('git:commit', async (_, project, message, scope) =>
    git.commit(await checkout(project, scope), validateCommitMessage(message)),
  );
  ipc.handle('git:amend', async (_, project, message, hash, scope) =>
    git.amend(await checkout(project, scope), validateCommitMessage(message), validateEntityId(hash, 'Commit hash')),
  );

  // The message and the paths are both optional. A message that is given may be empty, and the
  // limit is 512.
  ipc.handle('git:stash', async (_, project, message, paths, scope) =>
    git.stash(
      await checkout(project, scope),
      ifGiven(message, (text) => validateBoundedString(text, 'Stash message', 0, 512)),
      ifGiven(paths, validateGitPaths),
    ),
  );
  ipc.handle('git:listStashes', async (_, project, scope) => git.listStashes(await checkout(project, scope)));
  // Unlike a pop, a diff has no stash to fall back on. A stash is known by its commit, too, whatever its number is by now.
  const stashId = (id: unknown): string =>
    typeof id === 'string' && /^[\da-f]{40,64}$/.test(id) ? id : (validateStashId(id ?? '') ?? '');
  // A missing ID stays missing here, so the choice of the stash is left to the service. A given
  // one passes unchanged if it is 40 to 64 lowercase hex digits, the form of a commit hash, and
  // goes through validateStashId otherwise.
  ipc.handle('git:popStash', async (_, project, id, scope) =>
    git.popStash(await checkout(project, scope), ifGiven(id, stashId)),
  );
  // Stash numbers shift when another stash is added or dropped, so a commit hash is the steadier
  // way to name the one to drop.
  ipc.handle('git:dropStash', async (_, project, id, scope) =>
    git.dropStash(await checkout(project, scope), ifGiven(id, stashId)),
  );
  // Calls stashId without ifGiven, so the service gets a string even when no ID came.
  ipc.handle('git:stashDiff', async (_, project, id, scope) =>
    git.stashDiff(await checkout(project, scope), stashId(id)),
  );
  ipc.handle('git:stashFileDiff', async (_, project, id, path, scope) =>
    git.stashFileDiff(await checkout(project, scope), stashId(id), validateGitRelativePath(path)),
  );

  // The size limit is asked of the service for each text, so the check here follows the limit that
  // the service works with.
  const conflictText = async (text: unknown): Promise<string> =>
    validateConflictResolutionContent(text, await git.conflictFileBytes());
  ipc.handle('git:analyzeConflict', async (_, project, path, scope) =>
    git.analyzeConflict(await checkout(project, scope), validateGitRelativePath(path)),
  );
  ipc.handle('git:prepareConflictWorkFile', async (_, project, path, scope) =>
    git.prepareConflictWorkFile(await checkout(project, scope), validateGitRelativePath(path)),
  );
  // The content and the state are each held to the limit on their own, not as a sum. Both must
  // pass before the service is called, so a state that is refused leaves no half of a draft.
  ipc.handle('git:saveConflictDraft', async (_, project, path, content, state, scope) =>
    git.saveConflictDraft(
      await checkout(project, scope),
      validateGitRelativePath(path),
      await conflictText(content),
      await conflictText(state),
    ),
  );
  ipc.handle('git:saveConflictResolution', async (_, project, path, content, scope) =>
    git.saveConflictResolution(
      await checkout(project, scope),
      validateGitRelativePath(path),
      await conflictText(content),
    ),
  );
  // Only the path arrives, unlike in saveConflictResolution, so there is no text to hold to the
  // limit.
  ipc.handle('git:resolveConflicted', async (_, project, path, scope) =>
    git.resolveConflicted(await checkout(project, scope), validateGitRelativePath(path)),
  );
  // Without onlyPath the request names no single file. The side is required and has to be one of
  // the two words.
  ipc.handle('git:acceptConflictSide', async (_, project, side, onlyPath, scope) =>
    git.acceptConflictSide(
      await checkout(project, scope),
      assertEnum(side, ['incoming', 'current'], 'conflict side'),
      ifGiven(onlyPath, validateGitRelativePath),
    ),
  );
}
