import type { PageApi } from '../../lib/ipc/page-api.ts';
import {
  isManagedScopeRoot,
  type ScopeBoard,
  type ScopeBucket,
  type ScopeTarget,
  type ScopeWorktreeHealth,
} from '../../lib/types/scope.ts';
import type {
  ScopeWorktreeAdoptInput,
  ScopeWorktreeCreateInput,
  WorktreeProgressEvent,
  WorktreeSourceInfo,
} from '../../lib/types/scope-worktree.ts';
import type { KeptTexts } from '../state/kept-texts.ts';
import { sentenceOf, type Notices } from '../state/notices.ts';
import { DETACHED_HEAD } from '../state/projects.ts';
import { Store } from '../state/store.ts';

/** A work tree can then only start from a branch that is named. */
const DETACHED: WorktreeSourceInfo = { currentBranch: DETACHED_HEAD, headCommit: '', dirtyFiles: [] };

/** The notice of what could not be set up in a work tree, until it is. */
const SETUP = 'set-up';

/** A new work tree, or one that exists and is taken over. */
export type NewWorktree = Omit<ScopeWorktreeCreateInput, 'title'> | ScopeWorktreeAdoptInput;

/** The scopes of each project, and how their work trees are. */
export class Scopes {
  readonly boards = new Store<ReadonlyMap<string, ScopeBoard>>(new Map());
  /** By project: what a work tree starts from, and what is not committed there. Null for a folder without git. */
  readonly sources = new Store<ReadonlyMap<string, WorktreeSourceInfo | null>>(new Map());
  readonly health = new Store<ReadonlyMap<string, ScopeWorktreeHealth>>(new Map());
  /** Work trees that are being made. */
  readonly progress = new Store<ReadonlyMap<string, WorktreeProgressEvent>>(new Map());
  readonly #api: PageApi;
  readonly #notices: Notices;
  readonly #kept: KeptTexts;

  constructor(api: PageApi, notices: Notices, kept: KeptTexts) {
    this.#api = api;
    this.#notices = notices;
    this.#kept = kept;
    api.on('scope:boardChanged', (projectId) => {
      if (this.boards.get().has(projectId)) void this.load(projectId);
    });
    api.on('scope:worktree:progress', ({ stage, detail, ...target }) => {
      this.progress.update((now) =>
        withEntry(
          now,
          scopeKey(target),
          stage === 'done' || stage === 'failed' ? undefined : { stage, ...(detail && { detail }) },
        ),
      );
      if (stage === 'setup' || stage === 'done' || stage === 'failed') void this.load(target.projectId);
    });
  }

  async load(projectId: string): Promise<void> {
    await this.#notices.in({ projectId }).attempt(() => this.read(projectId), 'scopes');
  }

  /** The same for whoever tells of a failure in its place. */
  async read(projectId: string): Promise<void> {
    const board = await this.#api.invoke('scope:getBoard', projectId);
    this.#notices.in({ projectId }).dismiss('scopes');
    this.#put(projectId, board);
    await Promise.all(
      board.buckets
        .filter((bucket) => isManagedScopeRoot(bucket.root))
        .map((bucket) => this.#readHealth({ projectId, scopeBucketId: bucket.id })),
    );
  }

  /** Asks git, so this is for the project in sight. */
  async readSource(projectId: string): Promise<void> {
    const source = await this.#api
      .invoke('scope:worktree:sourceInfo', projectId)
      .catch((error: unknown) => (sentenceOf(error).includes(DETACHED.currentBranch) ? DETACHED : null));
    this.sources.update((now) => new Map(now).set(projectId, source));
  }

  /** A new one as the project has it, from the branch that its folder is on. */
  usualWorktree(projectId: string): Omit<ScopeWorktreeCreateInput, 'title'> {
    const { runSetupByDefault = true, environmentMode = 'copy' } =
      this.boards.get().get(projectId)?.worktreeDefaults ?? {};
    return { runSetup: runSetupByDefault, environmentMode };
  }

  /** With a work tree if one is wanted. Fails with the reason, and leaves no scope, where that can't be made. */
  async create(projectId: string, name: string, worktree?: NewWorktree): Promise<ScopeBucket> {
    const { board, bucket } = await this.#api.invoke('scope:create', projectId, { name });
    this.#put(projectId, board);
    if (!worktree) return bucket;
    try {
      await this.checkOut({ projectId, scopeBucketId: bucket.id }, name, worktree);
    } catch (error) {
      await this.change(projectId, () => this.#api.invoke('scope:delete', projectId, bucket.id));
      throw error;
    }
    return bucket;
  }

  /**
   * Gives the scope a work tree, or fails with the reason. Done once its files are there: the set-up goes on, which can take long
   * and be run again.
   */
  async checkOut(target: ScopeTarget, title: string, worktree: NewWorktree): Promise<void> {
    this.progress.update((now) => withEntry(now, scopeKey(target), { stage: 'discovering-repository' }));
    const { promise: isThere, resolve } = Promise.withResolvers<void>();
    const unfollow = this.#api.on('scope:worktree:progress', ({ stage, ...place }) => {
      if (stage === 'setup' && scopeKey(place) === scopeKey(target)) resolve();
    });
    const isDone = this.#makeWorktree(target, title, worktree).finally(unfollow);
    await Promise.race([isDone, isThere]);
  }

  async #makeWorktree(target: ScopeTarget, title: string, worktree: NewWorktree): Promise<void> {
    const making =
      'sourcePath' in worktree
        ? this.#api.invoke('scope:worktree:adopt', target, worktree)
        : this.#api.invoke('scope:worktree:create', target, { ...worktree, title });
    const failure = await making.then(
      () => undefined,
      (error: unknown) => ({ error }),
    );
    this.progress.update((now) => withEntry(now, scopeKey(target), undefined));
    await this.load(target.projectId);
    if (!failure) return;
    const { buckets = [] } = this.boards.get().get(target.projectId) ?? {};
    const isMade = buckets.some(({ id, root }) => id === target.scopeBucketId && isManagedScopeRoot(root));
    if (!isMade) throw failure.error;
    // It stays, with what could not be set up.
    this.#notices.in(target).fail(failure.error, SETUP);
  }

  /** For whatever answers the changed board. Answers whether it did. */
  change(projectId: string, work: () => Promise<ScopeBoard>): Promise<boolean> {
    return this.#notices.in({ projectId }).succeeds(() => this.save(projectId, work));
  }

  /** The same for whoever tells of a failure in its place. */
  async save(projectId: string, work: () => Promise<ScopeBoard>): Promise<void> {
    this.#put(projectId, await work());
  }

  /** False when it failed. Otherwise another try goes on, or tells what is still wrong: the work tree may also be gone for good. */
  async repair(target: ScopeTarget): Promise<boolean> {
    const health = await this.#notices.in(target).attempt(() => this.#api.invoke('scope:worktree:repair', target));
    if (health) this.health.update((now) => withEntry(now, scopeKey(target), health));
    return health !== undefined;
  }

  async retrySetup(target: ScopeTarget, runSetup: boolean): Promise<void> {
    const retry = () => this.#api.invoke('scope:worktree:retrySetup', target, { runSetup });
    const notices = this.#notices.in(target);
    // Whoever has changed one in the project's folder may expect it here.
    if ((await notices.attempt(retry, runSetup ? SETUP : undefined)) && !runSetup)
      notices.add({
        kind: 'info',
        message: 'Environment files that it lacked are there now. Those that it had stay as they were.',
      });
    await this.load(target.projectId);
  }

  async #readHealth(target: ScopeTarget): Promise<void> {
    const health = await this.#api.invoke('scope:worktree:health', target).catch(() => undefined);
    this.health.update((now) => withEntry(now, scopeKey(target), health));
  }

  #put(projectId: string, board: ScopeBoard): void {
    const before = this.boards.get().get(projectId)?.buckets ?? [];
    this.boards.update((now) => new Map(now).set(projectId, board));
    // Agents and other windows delete scopes, too.
    for (const { id } of before) if (!board.buckets.some((bucket) => bucket.id === id)) this.#kept.forgetOf(id);
  }
}

export const scopeKey = ({ projectId, scopeBucketId }: ScopeTarget): string => `${projectId} ${scopeBucketId}`;

function withEntry<T>(map: ReadonlyMap<string, T>, key: string, value: T | undefined): ReadonlyMap<string, T> {
  const next = new Map(map);
  if (value === undefined) next.delete(key);
  else next.set(key, value);
  return next;
}
