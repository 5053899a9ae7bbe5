/*
 * Serves the channels for remotes, for syncing with other checkouts and for a project's token.
 * Exchanges with a remote or a peer run through `exchange`, which answers their failures as
 * values, while plain queries and edits of the remote list reject. Pulling with options, pushing
 * and syncing first add the stored token in the main process, so a page never has to send it
 * along. The credential channels need only the vault, and file the token under the same
 * `gitCredentialRef` that `installSourceControl` reads it from.
 */
import { gitCredentialRef } from '../../lib/secrets/secret-refs.ts';
import type { GitCredentialStatus } from '../../lib/types/source-control/git.ts';
import { gitInvocation } from '../git/engine/git-failures.ts';
import {
  validateBranchName,
  validatePullIntegrateOptions,
  validatePushOptions,
  validateRemoteName,
  validateRemoteUrl,
  validateSyncWithOptions,
} from '../ipc/validation/git.ts';
import type { SecretsService } from '../secrets/secrets-service.ts';
import { checkoutResolver, type GitHandlerContext, validateProjectId } from './git-handler-context.ts';

/**
 * Counted as JavaScript counts a string's length, in UTF-16 units, not in bytes.
 */
const MAX_TOKEN_LENGTH = 16_384;

/** Remotes and the other checkouts. What fails on the way to them is answered as a value. */
export function registerGitRemoteOperations(context: GitHandlerContext): void {
  const { ipc, gitService: git, syncPeers, resolveGitToken } = context;
  const checkout = checkoutResolver(context);
  // The folder is resolved before `gitInvocation` begins, so a bad project or scope rejects. Only
  // what happens inside `operation`, including argument checks written there, becomes an `ok:
  // false` answer.
  const exchange = async <Value>(project: unknown, scope: unknown, operation: (path: string) => Promise<Value>) => {
    const path = await checkout(project, scope);
    return gitInvocation(() => operation(path));
  };
  // The stored token comes after the spread and so replaces a `token` in the options. It is
  // undefined when the project has none.
  const withToken = async <Options>(project: unknown, options: Options) => ({
    ...options,
    token: await resolveGitToken(validateProjectId(project)),
  });

  ipc.handle('git:remotes', async (_, project, scope) => git.listRemotes(await checkout(project, scope)));
  ipc.handle('git:addRemote', async (_, project, name, url, scope) =>
    git.addRemote(await checkout(project, scope), validateRemoteName(name), validateRemoteUrl(url)),
  );
  ipc.handle('git:setRemoteUrl', async (_, project, name, url, scope) =>
    git.setRemoteUrl(await checkout(project, scope), validateRemoteName(name), validateRemoteUrl(url)),
  );
  ipc.handle('git:removeRemote', async (_, project, name, scope) =>
    git.removeRemote(await checkout(project, scope), validateRemoteName(name)),
  );

  // Only the value true makes a fetch automatic. Anything else, such as 1 or a missing argument,
  // counts as false and is not refused.
  ipc.handle('git:fetch', (_, project, scope, automatic) =>
    exchange(project, scope, (path) => git.fetch(path, { automatic: automatic === true })),
  );
  ipc.handle('git:fetchBranch', (_, project, remote, branch, scope) =>
    exchange(project, scope, (path) => git.fetchBranch(path, validateRemoteName(remote), validateBranchName(branch))),
  );
  // The method is handed over bare and called without its object, so `pull` must not rely on how
  // it is called to find `this`.
  ipc.handle('git:pull', (_, project, scope) => exchange(project, scope, git.pull));
  ipc.handle('git:pullIntegrate', async (_, project, options, scope) => {
    // Checked and completed ahead of `exchange`, so bad options or an unreadable token reject the
    // call instead of being answered as a value.
    const pull = await withToken(project, validatePullIntegrateOptions(options));
    return exchange(project, scope, (path) => git.pullIntegrate(path, pull));
  });
  ipc.handle('git:push', async (_, project, options, scope) => {
    const push = await withToken(project, validatePushOptions(options));
    return exchange(project, scope, (path) => git.push(path, push));
  });
  ipc.handle('git:soleCommits', async (_, project, remote, name, scope) =>
    git.soleCommits(await checkout(project, scope), validateRemoteName(remote), validateBranchName(name)),
  );
  ipc.handle('git:deleteRemoteBranch', (_, project, remote, name, scope) =>
    exchange(project, scope, (path) =>
      git.deleteRemoteBranch(path, validateRemoteName(remote), validateBranchName(name)),
    ),
  );

  ipc.handle('git:syncPeers', async (_, project, scope) =>
    syncPeers.options(validateProjectId(project), await checkout(project, scope)),
  );
  ipc.handle('git:syncWith', async (_, project, options, scope) => {
    const sync = await withToken(project, validateSyncWithOptions(options));
    // The page names a peer, and the lookup within this project decides what it stands for. The
    // resolved target then overwrites `peer`, so git never gets the page's own value. A peer that
    // can't be resolved rejects.
    const { target } = await syncPeers.resolve(validateProjectId(project), sync.peer);
    return exchange(project, scope, (path) => git.syncWith(path, { ...sync, peer: target }));
  });
}

/** A project's token goes into the vault and never comes back to a page. */
export function registerGitCredentialHandlers(
  ipc: GitHandlerContext['ipc'],
  vault: Pick<SecretsService, 'exists' | 'save' | 'remove' | 'isAvailable'>,
): void {
  // Each credential channel passes through here, so the project id is checked before it becomes
  // part of a vault key: 'p' gives 'git_pat_p'.
  const refOf = (project: unknown): string => gitCredentialRef(validateProjectId(project));
  const statusOf = async (project: unknown): Promise<GitCredentialStatus> => ({
    configured: await vault.exists(refOf(project)),
    secureStorageAvailable: vault.isAvailable(),
  });
  ipc.handle('git:getCredentialStatus', (_, project) => statusOf(project));
  ipc.handle('git:setCredential', async (_, project, token) => {
    // A token of exactly 16,384 characters passes. One message covers all the refusals, and it
    // doesn't repeat the token. The check runs before the vault is touched, so a refused token
    // leaves the stored one in place.
    if (typeof token !== 'string' || token === '' || token.length > MAX_TOKEN_LENGTH || token.includes('\0')) {
      throw new TypeError(`Provider token must be a string of at most ${MAX_TOKEN_LENGTH} characters`);
    }
    await vault.save(token, refOf(project));
    return statusOf(project);
  });
  // The status is read from the vault after the removal, so `configured` tells what is really
  // stored now.
  ipc.handle('git:removeCredential', async (_, project) => {
    await vault.remove(refOf(project));
    return statusOf(project);
  });
}
