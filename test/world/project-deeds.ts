/*
 * Turns a number called pick into one action on threads, scopes or files, mostly through the
 * workspace or by asking the app. The deeds share the journal, the record of what must still
 * exist, and keep it in step with what they remove or make. Removing a thread strikes it from
 * there together with its messages. Merging or giving up a work tree goes through a preflight,
 * then the journal, then the confirmation. Files are written straight to disk and noted
 * afterwards.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { Thread } from '../../src/lib/types/thread.ts';
import { DEFAULT_SCOPE_BUCKET_ID, isManagedScopeRoot, type ScopeBucket } from '../../src/lib/types/scope.ts';
import type { ScopeMergeMode } from '../../src/lib/types/scope-worktree.ts';
import { isAtWork } from '../../src/pages/state/threads.ts';
import { anyThread, one, type Deed } from './deed.ts';
import { isDiskFull } from './played-disk.ts';
import { play } from './played-time.ts';
import type { World } from './world.ts';

/**
 * Only 'merge-keep' leaves the journal's files alone, and only 'merge-delete' can make it forget
 * threads.
 */
const MERGES: readonly ScopeMergeMode[] = ['merge-keep', 'merge-move-to-default', 'merge-delete'];

/** What people do with threads, scopes and files. */
export const PROJECT_DEEDS = {
  'begins a thread': {
    weight: 3,
    run: (world, pick) => world.newThread(one(scopesOf(world), pick)?.id),
  },
  archives: {
    weight: 1,
    run(world, pick) {
      const thread = anyThread(world, pick);
      if (thread && !isAtWork(thread)) void world.workspace.threads.archive(thread);
    },
  },
  'brings a thread back': {
    weight: 1,
    async run(world, pick) {
      const archived = one(await world.ask('archive:list', 'threads'), pick);
      if (archived) void world.workspace.threads.restore({ id: archived.id, projectId: world.projectId } as Thread);
    },
  },
  'deletes a thread': {
    weight: 1,
    run(world, pick) {
      const thread = anyThread(world, pick);
      if (!thread) return;
      const { threads } = world.workspace;
      // Forgotten before the deletion starts, so that nothing expects the thread while it is under
      // way. It counts as deleted only once the workspace no longer has it, so a deletion that
      // left it there is not noted as done.
      forget(world, [thread]);
      void threads.delete(thread).then(() => {
        if (!threads.get(thread.id)) world.journal.change(({ deleted }) => deleted.push(thread.id));
      });
    },
  },
  'moves a thread': {
    weight: 1,
    run(world, pick) {
      const thread = anyThread(world, pick);
      // A second number out of the same pick, so that the scope does not simply follow the thread:
      // 0.3 gives 2.1 and so about 0.1.
      const scope = one(scopesOf(world), (pick * 7) % 1);
      if (thread && scope) void world.workspace.threads.moveToScope(thread, scope.id);
    },
  },
  'allows few threads': {
    weight: 1,
    run: (world) =>
      world.workspace.notices.attempt(() => world.ask('project:update', world.projectId, { threadLimit: 4 })),
  },
  'makes a scope': {
    weight: 2,
    async run(world, pick) {
      // Four scopes are enough. Below that, a pick of 0.42 makes "Scope 42" with a work tree, and
      // 0.85 makes "Scope 85" without one.
      if (scopesOf(world).length > 3) return;
      const worktree = { runSetup: false, environmentMode: 'copy' } as const;
      const name = `Scope ${Math.floor(pick * 100)}`;
      await world.during(world.workspace.scopes.create(world.projectId, name, pick < 0.8 ? worktree : undefined));
    },
  },
  'merges a scope': {
    weight: 1,
    async run(world, pick) {
      const scope = one(scopesOf(world).filter(isWorktree), pick);
      const mode = one(MERGES, (pick * 7) % 1);
      if (!scope || !mode) return;
      const target = { projectId: world.projectId, scopeBucketId: scope.id };
      const into = { ...target, scopeBucketId: DEFAULT_SCOPE_BUCKET_ID };
      // Listed before the merge, since afterwards these threads may no longer carry the id of this
      // scope.
      const threads = threadsOf(world, scope);
      await confirm(world, scope, mode !== 'merge-keep', async () => {
        const found = await world.ask('scope:worktree:mergePreflight', target, into, mode);
        return [found, () => world.ask('scope:worktree:confirmMerge', target, into, mode, found.confirmationId)];
      });
      // Only threads that the workspace has really lost are forgotten, so a merge that did not go
      // through leaves the journal as it was.
      if (mode === 'merge-delete')
        forget(
          world,
          threads.filter(({ id }) => !world.workspace.threads.get(id)),
        );
    },
  },
  'gives up a work tree': {
    weight: 1,
    async run(world, pick) {
      const scope = one(scopesOf(world).filter(isWorktree), pick);
      const target = { projectId: world.projectId, scopeBucketId: scope?.id ?? '' };
      if (!scope) return;
      await confirm(world, scope, true, async () => {
        // The same half of the pick decides here and at the confirmation below, so the token is
        // used for the kind of removal it was given for.
        const found = await world.ask('scope:worktree:preflight', pick < 0.5 ? 'detach' : 'delete-scope', target);
        const token = found.confirmationId;
        return [
          found,
          () =>
            pick < 0.5
              ? world.ask('scope:worktree:confirmDetach', target, token, true)
              : world.ask('scope:worktree:confirmDeleteScope', target, token, false),
        ];
      });
    },
  },
  'makes a file': { weight: 1, run: (world) => makeFile(world, world.project, 'own.txt') },
  'makes a file that git ignores': {
    weight: 2,
    run(world, pick) {
      const scope = one(scopesOf(world).filter(isWorktree), pick);
      if (scope)
        return makeFile(world, world.folderOf(scope), pick < 0.5 ? '.env.local' : '.tdl/designs/page/index.html');
    },
  },
  'has a busy computer for a while': {
    weight: 1,
    run() {
      process.env['TDL_FORCE_ADMISSION'] = 'queue';
      setTimeout(() => (process.env['TDL_FORCE_ADMISSION'] = 'proceed'), 20_000);
    },
  },
} satisfies Record<string, Deed>;

const scopesOf = ({ workspace, projectId }: World): readonly ScopeBucket[] =>
  workspace.scopes.boards.get().get(projectId)?.buckets ?? [];

const isWorktree = ({ root }: ScopeBucket): boolean => isManagedScopeRoot(root);

const threadsOf = (world: World, scope: ScopeBucket): Thread[] =>
  world.threads.filter(({ scopeBucketId }) => scopeBucketId === scope.id);

function forget(world: World, gone: readonly Thread[]): void {
  const ids = new Set(gone.map(({ id }) => id));
  world.journal.change((facts) => {
    facts.threads = facts.threads.filter((id) => !ids.has(id));
    facts.sent = facts.sent.filter(({ threadId }) => !ids.has(threadId));
  });
}

/** The person reads what would be lost, and agrees to that alone. */
async function confirm(
  world: World,
  scope: ScopeBucket,
  removes: boolean,
  look: () => Promise<[losses: object, go: () => Promise<unknown>]>,
): Promise<void> {
  // Taken while the scope still exists, as the files below are matched against it.
  const folder = world.folderOf(scope);
  await world.workspace.notices.attempt(async () => {
    const [losses, go] = await look();
    const told = JSON.stringify(losses);
    if (removes)
      world.journal.change((facts) => {
        // A file is struck only if it lies in the folder and the losses name its relative path:
        // with folder /w/a, /w/a/.env.local is looked up as .env.local. A file that goes without
        // being named stays in the journal and so counts as missing.
        facts.files = facts.files.filter(
          ({ path }) => !path.startsWith(folder) || !told.includes(path.slice(folder.length + 1)),
        );
      });
    await go();
  });
  // Loaded again whether or not the removal was agreed to, so that later deeds choose from the
  // scopes that are left.
  await world.during(world.workspace.scopes.load(world.projectId));
}

/** While no agent works, or is about to: what changes beside a command is taken for its work. */
async function makeFile(world: World, folder: string, name: string): Promise<void> {
  const path = join(folder, name);
  await play(200);
  // Asked after the pause, as work may have begun during it. Nothing is awaited from here to the
  // journal entry, so no other deed can step in between.
  if (world.threads.some(isAtWork) || isDiskFull()) return;
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, 'mine');
  // A path made twice keeps its one entry, which still holds because the text is the same each
  // time.
  world.journal.change(({ files }) => files.some((each) => each.path === path) || files.push({ path, text: 'mine' }));
}
