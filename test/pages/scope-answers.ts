/*
 * Keeps a scope board for each project in standIn.world.boards and answers the channels that read
 * or change it. makeBoard builds a board when it is first asked for; after that it is changed in
 * place, so a test that edits the world and the handlers here see the same objects. No work tree
 * exists on a disk: its health is read off the directory name, and whether a merge succeeds off
 * world.conflicted. The work that a preflight reports comes from the threads of the world that are
 * under way.
 */
import type {
  ScopeBoard,
  ScopeBucket,
  ScopeTarget,
  ScopeWorktreeHealth,
  WorktreeScopeRoot,
} from '../../src/lib/types/scope.ts';
import type { Work } from '../../src/lib/types/work.ts';
import { resolveThreadBoundScope } from '../../src/lib/workspace/bound-scope.ts';
import { isUnderWay } from '../../src/lib/workspace/thread-status.ts';
import type { Handlers, StandIn } from './stand-in.ts';

/**
 * The directory is named after the branch with its first slash replaced: "upgrade/fastify" lies in
 * "upgrade-fastify". The default setup is a new object on each call, so two work trees don't share
 * one.
 */
const worktree = (
  branch: string,
  setup: WorktreeScopeRoot['setup'] = { state: 'succeeded', commands: [] },
): WorktreeScopeRoot => ({
  kind: 'worktree',
  directoryName: branch.replace('/', '-'),
  branch,
  baseBranch: 'main',
  baseCommit: 'c0ffee',
  createdAt: Date.now(),
  environmentMode: 'copy',
  setup,
});
const bucket = (id: string, name: string, root: ScopeBucket['root']): ScopeBucket => ({
  id,
  name,
  sortOrder: 0,
  collapsed: false,
  collapsedSlices: [],
  root,
});

/** The folder named "gone" is. */
function healthOf({ root }: ScopeBucket): ScopeWorktreeHealth {
  if (root.kind === 'project') return { category: 'not-managed' };
  return { category: root.directoryName === 'gone' ? 'missing' : 'healthy' };
}

/**
 * The order counts: scopes.test.ts reaches "Webhook retries" as the second bucket. Projects other
 * than ledger-api get the default scope alone. "Fastify 5" stands for a setup that stopped at its
 * first command with another one still pending.
 */
export function makeBoard(projectId: string): ScopeBoard {
  return {
    version: 2,
    worktreeDefaults: {
      setupCommands: [{ executable: 'npm', args: ['ci'] }],
      runSetupByDefault: true,
      environmentMode: 'copy',
    },
    buckets: [
      bucket('default', 'Default', { kind: 'project' }),
      ...(projectId === 'ledger-api'
        ? [
            bucket('retries', 'Webhook retries', worktree('fix/webhook-retries')),
            bucket(
              'fastify',
              'Fastify 5',
              worktree('upgrade/fastify', {
                state: 'failed',
                commands: [{ index: 0, state: 'failed', executable: 'npm', args: ['ci'], exitCode: 1 }],
                pending: [{ executable: 'npm', args: ['run', 'build'] }],
              }),
            ),
          ]
        : []),
    ],
  };
}

export function scopeAnswers(standIn: StandIn): Handlers {
  const { world } = standIn;
  // Stores the board it makes, or later changes would be lost. A board that already stands in the
  // world is taken as it is.
  const boardOf = (projectId: string) => (world.boards[projectId] ??= makeBoard(projectId));
  // Hands out the bucket on the board, not a copy, so that callers can change it. An unknown id
  // throws.
  const bucketOf = ({ projectId, scopeBucketId }: ScopeTarget) => {
    const found = boardOf(projectId).buckets.find(({ id }) => id === scopeBucketId);
    if (!found) throw new Error(`Unknown scope bucket: ${scopeBucketId}`);
    return found;
  };
  // The merge is shallow: a root in the patch replaces the whole root. A key with the value
  // undefined still overwrites, which is how scope:setArchive takes archivedAt back.
  const change = (projectId: string, scopeBucketId: string, patch: object) => {
    Object.assign(bucketOf({ projectId, scopeBucketId }), patch);
    return boardOf(projectId);
  };
  // Unlike a change, removing an unknown id does not throw and leaves the same buckets.
  const remove = ({ projectId, scopeBucketId }: ScopeTarget) => {
    boardOf(projectId).buckets = boardOf(projectId).buckets.filter(({ id }) => id !== scopeBucketId);
    return boardOf(projectId);
  };
  // What both preflights share. They spread this first and then put the result of workIn over the
  // empty list.
  const work = {
    dirtyFiles: ['src/webhooks/sender.ts', 'notes.md'],
    unpushedCommits: 3,
    soleCommits: 3,
    branchOwnedByWorktree: true,
    hasActiveProcesses: false,
    work: [],
  };
  /** In all of a project's work trees when no scope is named. */
  const workIn = (target: Pick<ScopeTarget, 'projectId'> & Partial<ScopeTarget>): Work[] =>
    world.threads.flatMap((thread) => {
      // A thread that resolves to no scope has no projectId here and so matches no target. One
      // that names a project without a bucket counts as being in "default".
      const { projectId, scopeBucketId = 'default' } = resolveThreadBoundScope(thread) ?? {};
      // The preflight for "delete-project-worktrees" names no scope. For ledger-api that takes in
      // a thread in "retries" and leaves out one in "default", which has no work tree.
      const isThere =
        projectId === target.projectId &&
        (target.scopeBucketId ? scopeBucketId === target.scopeBucketId : scopeBucketId !== 'default');
      return isThere && isUnderWay(thread.status)
        ? [{ kind: 'agent', name: thread.title, threadId: thread.id, endsWith: 'app' }]
        : [];
    });
  return {
    'scope:getBoard': boardOf,
    'scope:worktree:sourceInfo': (projectId) => ({
      currentBranch: projectId === 'atlas-web' ? 'release/8.2' : 'main',
      headCommit: 'c0ffee',
      dirtyFiles: ['untracked: .gitignore', 'untracked: README.md'],
    }),
    'scope:worktree:hasSubmodules': (_project, branch) => branch === 'with-submodules',
    'project:preflightRepository': (path) => ({ status: 'git', projectPath: path, repositoryRoot: path }),
    'scope:create': (projectId, { name }) => {
      // Numbered by the count of buckets: the first scope added to ledger-api, which has three, is
      // scope-3. It begins in the project's folder, and scope:worktree:create gives it a work tree
      // afterwards.
      const made = bucket(`scope-${boardOf(projectId).buckets.length}`, name, { kind: 'project' });
      boardOf(projectId).buckets.push(made);
      return { board: boardOf(projectId), bucket: made };
    },
    'scope:delete': (projectId, scopeBucketId) => remove({ projectId, scopeBucketId }),
    'scope:updateAppearance': change,
    'scope:updateCollapse': change,
    'scope:setPinned': (projectId, id, pinned) => change(projectId, id, { pinned }),
    'scope:setArchive': (projectId, id, archived) => change(projectId, id, { archivedAt: archived ? 1 : undefined }),
    'scope:setWorktreeDefaults': (projectId, patch) => {
      // Merges one level down, so that a patch with runSetupByDefault alone keeps the setup
      // commands.
      const board = boardOf(projectId);
      return Object.assign(board, { worktreeDefaults: { ...board.worktreeDefaults, ...patch } });
    },
    'scope:worktree:create': (target, { title }) => {
      standIn.emit('scope:worktree:progress', { ...target, stage: 'done' });
      // "Try another queue" becomes the branch "scope/try-another-queue", which scopes.test.ts
      // looks for on the page.
      const root = worktree(`scope/${title.toLowerCase().replaceAll(' ', '-')}`);
      bucketOf(target).root = root;
      return root;
    },
    'scope:worktree:health': (target) => healthOf(bucketOf(target)),
    'scope:worktree:repair': (target) => {
      const found = bucketOf(target);
      // Any name but "gone" counts as healthy, so the bucket's id will do. A scope in the
      // project's folder stays as it is and is answered with "not-managed".
      if (found.root.kind === 'worktree') found.root.directoryName = found.id;
      return healthOf(found);
    },
    'scope:worktree:preflight': (action, target) => ({
      ...work,
      work: workIn(action === 'delete-project-worktrees' ? { projectId: target.projectId } : target),
      action,
      ...target,
      confirmationId: 'token',
      createdAt: Date.now(),
    }),
    'scope:worktree:confirmDetach': (target) =>
      void change(target.projectId, target.scopeBucketId, { root: { kind: 'project' } }),
    'scope:worktree:confirmDeleteScope': (target) => void remove(target),
    'scope:worktree:mergePreflight': (target, into, mode) => ({
      ...work,
      sourceProjectId: target.projectId,
      sourceScopeBucketId: target.scopeBucketId,
      mergeTargetScopeBucketId: into.scopeBucketId,
      sourceBranch: 'fix/webhook-retries',
      targetBranch: 'main',
      threadCount: 1,
      newCommits: 3,
      work: workIn(target),
      mode,
      confirmationId: 'token',
      createdAt: Date.now(),
    }),
    'scope:worktree:confirmMerge': (target) => {
      // Read when the merge is confirmed, so a test can still set it while the dialog is open. For
      // a merge to succeed it has to be unset, since an empty list counts as a conflict too. After
      // a conflict the scope stays on the board.
      const { conflicted } = standIn.world;
      if (conflicted) return { merged: false, conflicted };
      remove(target);
      return { merged: true, conflicted: [] };
    },
    'scope:getConfirmations': () => [],
    'scope:answerConfirmation': () => undefined,
    'thread:reorderScope': (_projectId, _scope, ids) =>
      ids.map((id, scopeSortOrder) => standIn.changeThread(id, { scopeSortOrder })),
    'thread:moveScope': (_projectId, id, scopeBucketId) => ({
      ok: true,
      thread: standIn.changeThread(id, { scopeBucketId }),
    }),
  };
}
