import { realpath } from 'node:fs/promises';
import { homedir } from 'node:os';
import { isRecord } from '../../../../lib/validation.ts';
import { DEFAULT_SCOPE_BUCKET_ID } from '../../../../lib/types/scope.ts';
import type { GitBranch } from '../../../../lib/types/source-control/git.ts';
import { vantleScopeRoot } from '../../../../lib/vantles/layout.ts';
import type { GitService } from '../../../git/engine/git-service.ts';
import { SyncPeerService } from '../../../git/engine/sync-peer-service.ts';

interface Checkout {
  id: string;
  name: string;
  root: string;
}

const MAX_CHECKOUTS = 256;
const MAX_LISTED = 64;

/** The project's checkouts on this machine, as the app knows them. Each is a clone of its own. */
export function vantleSyncPeers(root: string, projectId: string, peers: unknown, git: GitService): SyncPeerService {
  const { currentScope = DEFAULT_SCOPE_BUCKET_ID, checkouts } = isRecord(peers) ? peers : {};
  const known = readCheckouts(checkouts);
  const running = typeof currentScope === 'string' ? currentScope : DEFAULT_SCOPE_BUCKET_ID;
  const rootOf = (scopeId: string): string => {
    if (scopeId === DEFAULT_SCOPE_BUCKET_ID && running === scopeId) return root;
    const checkout = known.find(({ id }) => id === scopeId);
    if (checkout !== undefined) return checkout.root;
    if (scopeId === DEFAULT_SCOPE_BUCKET_ID) return vantleScopeRoot(homedir(), projectId, scopeId);
    throw new Error('This scope has no checkout on this Vantle.');
  };
  return new SyncPeerService({
    worktreeScopes: () => Promise.resolve(known.filter(({ id }) => id !== DEFAULT_SCOPE_BUCKET_ID)),
    resolveRoot: async (_, scopeId) => realpath(rootOf(scopeId)),
    listBranches: async (path) => {
      const others = known.filter((checkout) => checkout.root !== path).slice(0, MAX_LISTED);
      const held = await Promise.all(others.map((checkout) => branchHeldBy(checkout, git)));
      return [...(await git.listBranches(path)), ...held.flat()];
    },
  });
}

async function branchHeldBy({ root }: Checkout, git: GitService): Promise<GitBranch[]> {
  const branches = await git.listBranches(root).catch(() => []);
  return branches.filter(({ current }) => current).map((branch) => ({ ...branch, current: false, worktreePath: root }));
}

function readCheckouts(value: unknown): Checkout[] {
  if (!Array.isArray(value)) return [];
  return value.slice(0, MAX_CHECKOUTS).flatMap((entry: unknown) => {
    if (!isRecord(entry)) return [];
    const { id, name, root } = entry;
    return typeof id === 'string' && typeof name === 'string' && typeof root === 'string' ? [{ id, name, root }] : [];
  });
}
