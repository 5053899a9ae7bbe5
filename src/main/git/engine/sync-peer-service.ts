/*
 * Lists what a checkout can sync with, and turns a chosen peer into a target: a path for a
 * checkout, a name for a branch. `options` sends each checkout through `resolve`, the same step
 * that a single choice takes, and then adds the local branches that are free. Checkouts and
 * branches are matched by path, so both sides must take their keys from `worktreePathKey`. Nothing
 * is remembered between calls: the readers are asked anew each time.
 */
import { realpath } from 'node:fs/promises';
import type { GitBranch, SyncPeer, SyncPeerOption } from '../../../lib/types/source-control/git.ts';
import { DEFAULT_SCOPE_BUCKET_ID } from '../../../lib/types/scope.ts';
import { checkoutClient } from './git-service-core.ts';
import type { SyncPeerTarget } from './peer-sync.ts';

interface SyncPeerReaders {
  /** The scopes that have a checkout of their own. */
  worktreeScopes(projectId: string): Promise<{ id: string; name: string }[]>;
  /** Fails for a checkout that can't be used. */
  resolveRoot(projectId: string, scopeBucketId: string): Promise<string>;
  listBranches(path: string): Promise<GitBranch[]>;
}

const ROOT_LABEL = 'the project root';

/** What a checkout can sync with: the project's other checkouts, and the local branches that none holds. */
export class SyncPeerService {
  readonly #readers: SyncPeerReaders;

  constructor(readers: SyncPeerReaders) {
    this.#readers = readers;
  }

  async options(projectId: string, runningPath: string): Promise<SyncPeerOption[]> {
    const [scopes, branches, runningKey] = await Promise.all([
      this.#readers.worktreeScopes(projectId),
      this.#readers.listBranches(runningPath),
      worktreePathKey(runningPath),
    ]);
    const branchAt = await branchByCheckoutPath(branches, runningKey);
    const peers: SyncPeer[] = [
      { kind: 'root' },
      ...scopes.map(({ id }): SyncPeer => ({ kind: 'worktree', scopeBucketId: id })),
    ];
    const checkouts: SyncPeerOption[] = [];
    for (const peer of peers) {
      // A checkout that can't be used, or whose scope has gone since the list was read, drops out
      // here. Who calls `resolve` directly gets the error instead.
      const target = await this.resolve(projectId, peer).then(
        (found) => found.target,
        () => undefined,
      );
      if (!target || !('path' in target)) continue;
      const key = await worktreePathKey(target.path);
      // A checkout whose key belongs to no branch is still offered, with null as its branch.
      checkouts.push({
        peer,
        label: target.label,
        branch: branchAt.get(key) ?? null,
        checkout: true,
        self: key === runningKey,
        path: target.path,
      });
    }
    return [...checkouts, ...branchOptions(branches)];
  }

  async resolve(projectId: string, peer: SyncPeer): Promise<{ target: SyncPeerTarget }> {
    if (peer.kind === 'branch') return { target: { label: peer.branch, branch: peer.branch } };
    if (peer.kind === 'root')
      return {
        target: { label: ROOT_LABEL, path: await this.#readers.resolveRoot(projectId, DEFAULT_SCOPE_BUCKET_ID) },
      };
    const scope = (await this.#readers.worktreeScopes(projectId)).find(({ id }) => id === peer.scopeBucketId);
    if (!scope) throw new Error('That scope has no checkout to sync with any more');
    return { target: { label: scope.name, path: await this.#readers.resolveRoot(projectId, scope.id) } };
  }
}

function branchOptions(branches: readonly GitBranch[]): SyncPeerOption[] {
  return branches
    .filter(({ kind, current, worktreePath }) => kind === 'local' && !current && !worktreePath)
    .map(({ name }): SyncPeerOption => ({
      peer: { kind: 'branch', branch: name },
      label: name,
      branch: name,
      checkout: false,
      self: false,
      path: null,
    }))
    .sort((a, b) => a.label.localeCompare(b.label));
}

async function branchByCheckoutPath(branches: readonly GitBranch[], runningKey: string): Promise<Map<string, string>> {
  const branchAt = new Map<string, string>();
  for (const { current, name, worktreePath } of branches) {
    // The current branch goes under the running key whether or not it comes with a path of its
    // own.
    if (current) branchAt.set(runningKey, name);
    else if (worktreePath) branchAt.set(await worktreePathKey(worktreePath), name);
  }
  return branchAt;
}

/**
 * `realpath` gives one key to a folder that is reached by two ways, such as through a link. The
 * path as given stands in only when `checkoutClient` fails; an error of `realpath` goes on to the
 * caller.
 */
function worktreePathKey(path: string): Promise<string> {
  return checkoutClient(path).then(
    ({ directory }) => realpath(directory),
    () => path,
  );
}
