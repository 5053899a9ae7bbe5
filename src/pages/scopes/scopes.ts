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
import { Store } from '../state/store.ts';

/** A work tree can then only start from a branch that is named. */
const DETACHED: WorktreeSourceInfo = { currentBranch: 'detached HEAD', headCommit: '', dirtyFiles: [] };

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
    const board = await this.#notices.attempt(() => this.#api.invoke('scope:getBoard', projectId));
    if (!board) return;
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

  /** Makes the scope at once; its work tree follows. */
  async create(projectId: string, name: string, worktree?: NewWorktree): Promise<ScopeBucket | undefined> {
    const created = await this.#notices.attempt(() => this.#api.invoke('scope:create', projectId, { name }));
    if (!created) return undefined;
    this.#put(projectId, created.board);
    if (worktree) void this.#makeWithWorktree({ projectId, scopeBucketId: created.bucket.id }, name, worktree);
    return created.bucket;
  }

  /** A new scope goes again when its work tree can't be made. */
  async #makeWithWorktree(target: ScopeTarget, title: string, worktree: NewWorktree): Promise<void> {
    const made = await this.makeWorktree(target, title, worktree);
    const bucket = this.boards
      .get()
      .get(target.projectId)
      ?.buckets.find(({ id }) => id === target.scopeBucketId);
    if (!made && bucket && !isManagedScopeRoot(bucket.root))
      await this.change(target.projectId, () =>
        this.#api.invoke('scope:delete', target.projectId, target.scopeBucketId),
      );
  }

  /** Answers whether the scope has got it; a set-up that failed can be run again. */
  makeWorktree(target: ScopeTarget, title: string, worktree: NewWorktree): Promise<boolean> {
    return this.#notices.succeeds(() => this.checkOut(target, title, worktree));
  }

  /** The same for a form, which tells itself why it failed. */
  async checkOut(target: ScopeTarget, title: string, worktree: NewWorktree): Promise<void> {
    this.progress.update((now) => withEntry(now, scopeKey(target), { stage: 'discovering-repository' }));
    try {
      await ('sourcePath' in worktree
        ? this.#api.invoke('scope:worktree:adopt', target, worktree)
        : this.#api.invoke('scope:worktree:create', target, { ...worktree, title }));
    } finally {
      this.progress.update((now) => withEntry(now, scopeKey(target), undefined));
      await this.load(target.projectId);
    }
  }

  /** For whatever answers the changed board. Answers whether it did. */
  async change(projectId: string, work: () => Promise<ScopeBoard>): Promise<boolean> {
    const board = await this.#notices.attempt(work);
    if (board) this.#put(projectId, board);
    return board !== undefined;
  }

  async repair(target: ScopeTarget): Promise<void> {
    const health = await this.#notices.attempt(() => this.#api.invoke('scope:worktree:repair', target));
    if (health) this.health.update((now) => withEntry(now, scopeKey(target), health));
  }

  async retrySetup(target: ScopeTarget, runSetup: boolean): Promise<void> {
    await this.#notices.attempt(() => this.#api.invoke('scope:worktree:retrySetup', target, { runSetup }));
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
