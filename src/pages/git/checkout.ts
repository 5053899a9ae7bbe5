import { useEffect } from 'react';
import { KeyedQueue } from '../../lib/async/keyed-queue.ts';
import { SingleFlight } from '../../lib/async/single-flight.ts';
import type { PageApi } from '../../lib/ipc/page-api.ts';
import type {
  GitBranch,
  GitCommit,
  GitFileChange,
  GitLineCounts,
  GitStatus,
} from '../../lib/types/source-control/git.ts';
import { isRefusal } from '../../lib/vantles/connection-refusals.ts';
import { failWithDoubt } from '../../lib/vantles/lost-answer.ts';
import { parseRemoteScopeKey } from '../../lib/vantles/remote-scope-key.ts';
import { isThreadBusyStatus } from '../../lib/workspace/thread-status.ts';
import { askBy, type FilePlace, keyOfPlace, placeOfThread, reach } from '../state/file-place.ts';
import { type Notices, sentenceOf } from '../state/notices.ts';
import { Patience } from '../state/patience.ts';
import { perWorkspace } from '../state/per-workspace.ts';
import { saysTheSame } from '../state/says-the-same.ts';
import { Store, useSelected } from '../state/store.ts';
import { useWorkspace, type Workspace } from '../state/workspace.ts';
import { markedIn } from './change-actions.ts';
import { ConflictWork } from './conflict-work.ts';
import { failureNotice, isNoRepository } from './git-failures.ts';
import { openGit } from './git-subject.ts';
import { RemoteWork } from './remote-work.ts';

/** Agents and terminals change a repository without telling anyone. */
const LOOK_AGAIN_MS = 4_000;
const LONGEST_TUNNEL_MS = 30 * 60_000;
/** While the same files are changed, the history and the branches are read only every so many times. */
const WHOLE_LOOK_EVERY = 3;
const RECENT_COMMITS = 6;
/** Counting lines means reading every changed file. */
const MOST_COUNTED = 1_000;
const NO_COUNTS: GitLineCounts = { staged: [], unstaged: [] };
const FAILED = 'git';
const CONFLICTS = 'git conflicts';

export interface Snapshot {
  status: GitStatus;
  recent: GitCommit[];
  branches: GitBranch[];
  /** As origin names it. */
  defaultBranch: string | null;
}

export interface Unread {
  failure: string;
  /** As it was before another machine went out of reach. */
  known?: Snapshot;
}

/** Also what was there before its machine went out of reach. */
export const knownIn = (state: Snapshot | Unread | null): Snapshot | undefined =>
  state && 'failure' in state ? state.known : (state ?? undefined);

export type GitDialog =
  | { kind: 'branch' | 'sync' | 'identity' | 'credentials' }
  | { kind: 'remotes'; thenPush?: boolean }
  | { kind: 'stash'; paths?: string[] }
  | { kind: 'diverged'; thenPush: boolean }
  | { kind: 'reset'; commit: GitCommit }
  | { kind: 'take-out'; commit: GitCommit; files: GitFileChange[] }
  | { kind: 'delete-branch'; branch: GitBranch };

/** The repository in a project's folder or in a scope's work tree, as the dock and the project page show it. */
export class Checkout {
  readonly workspace: Workspace;
  readonly api: PageApi;
  readonly place: FilePlace;
  readonly projectId: string;
  readonly scope: string | undefined;
  readonly state = new Store<Snapshot | Unread | null>(null);
  readonly counts = new Store(NO_COUNTS);
  /** Goes up with every look at the repository, for what a snapshot doesn't hold. */
  readonly looks = new Store(0);
  /** What runs now, in words. */
  readonly busy = new Store<string | null>(null);
  /** A commit is being made with the message that was typed, and no other was begun since. */
  readonly isMessageSent = new Store(false);
  readonly dialog = new Store<GitDialog | null>(null);
  readonly remote = new RemoteWork(this);
  readonly conflicts = new ConflictWork(this);
  readonly #queue = new KeyedQueue();
  /** Many agents may come to rest while a slow disk answers once. */
  readonly #looks = new SingleFlight<void>();
  readonly #patience = new Patience();
  #followers = 0;
  #conflictsToldAt = 0;
  #newsTimer: ReturnType<typeof setInterval> | undefined;
  /** Whether what failed last is done after all, be it in a terminal. */
  #isMended: ((now: Snapshot) => boolean) | undefined;
  #lookedAt = 0;
  #quietLooks = 0;

  constructor(workspace: Workspace, place: FilePlace) {
    this.workspace = workspace;
    this.place = place;
    const { api, projectId, rest } = reach(workspace.api, place);
    this.api = api;
    this.projectId = projectId;
    [this.scope] = rest;
  }

  get #notices(): Notices {
    return this.workspace.notices.in(this.place);
  }

  /** What its reader sees. */
  get snapshot(): Snapshot | undefined {
    return knownIn(this.state.get());
  }

  refresh(): Promise<void> {
    return this.#looks.runAnew('look', () => this.#look());
  }

  /**
   * Does something to the repository, after what was asked before. Answers whether it worked; a failure is told. `isDone` is asked
   * of the repository when another machine is out of reach by then: it may have done the work before, or go on with it. A failure
   * is told until it `isMended`.
   */
  act(
    what: string,
    work: () => Promise<unknown>,
    isDone?: (now: Snapshot) => boolean,
    isMended = isDone,
  ): Promise<boolean> {
    return this.#queue.run('act', async () => {
      const before = this.snapshot;
      this.busy.set(what);
      this.#notices.dismiss(FAILED);
      this.#isMended = undefined;
      const hear = (): Promise<unknown> =>
        work().catch(async (error: unknown) => {
          if (!isDone) failWithDoubt(error);
          if (!(await this.#isFound(isDone))) throw error;
        });
      try {
        await (this.#isFar
          ? this.#notices.whileSlow(FAILED, `${what}: its machine has not answered yet.`, hear)
          : work());
        return true;
      } catch (error) {
        this.#notices.add({ id: FAILED, kind: 'error', ...failureNotice(this, what, error) });
        // What looked done before it was tried tells nothing.
        if (before && isMended?.(before) === false) {
          this.#isMended = isMended;
          this.#lookAfterNews();
        }
        return false;
      } finally {
        await this.refresh();
        this.busy.set(null);
      }
    });
  }

  /** Not every failure that lasts can be told from a tunnel, so this ends. */
  async #isFound(isDone: (now: Snapshot) => boolean): Promise<boolean> {
    const until = Date.now() + LONGEST_TUNNEL_MS;
    while (Date.now() < until) {
      await this.refresh();
      const state = this.state.get();
      if (state && 'status' in state) return isDone(state);
      if (!state || isRefusal(state.failure) || isNoRepository(state.failure)) return false;
      await new Promise((resolve) => setTimeout(resolve, LOOK_AGAIN_MS));
    }
    return false;
  }

  /** For what destroys work. */
  askThen(title: string, text: string, confirm: string, run: () => unknown): void {
    this.workspace.asked.set({ title, text, confirm, run });
  }

  /** Answers whether there is a field for it on the screen. */
  writeMessage(): boolean {
    const message = document.querySelector<HTMLElement>('.commit textarea');
    message?.focus();
    return message !== null;
  }

  /** From a notice, which outlives the page that raised it. */
  bringUp(what: GitDialog | 'commit'): void {
    // The dialog whose work failed would lie over the message.
    if (what === 'commit') this.dialog.set(null);
    if (what === 'commit' && this.writeMessage()) return;
    if (what === 'commit' || this.#followers === 0) openGit(this.workspace, this.place);
    if (what !== 'commit') this.dialog.set(what);
  }

  tell(message: string, details?: string): void {
    this.#notices.add({ kind: 'info', message, ...(details && { details }) });
  }

  /** Until none is left, whoever resolves them. */
  tellOfConflicts(message: string): void {
    const action = { label: 'Resolve', run: () => openGit(this.workspace, this.place) };
    this.#conflictsToldAt = Date.now();
    this.#notices.add({ id: CONFLICTS, kind: 'error', message, action });
    this.#lookAfterNews();
  }

  /** The way out may lead through a terminal, or an agent, and then nobody has the Git page open. */
  #lookAfterNews(): void {
    this.#newsTimer ??= setInterval(() => {
      if (this.#followers === 0) this.#lookIfFree();
      if ([FAILED, CONFLICTS].some((id) => this.#notices.has(id))) return;
      clearInterval(this.#newsTimer);
      this.#newsTimer = undefined;
    }, LOOK_AGAIN_MS);
  }

  get #isFar(): boolean {
    return parseRemoteScopeKey(this.place.scopeBucketId) !== undefined;
  }

  get #isFree(): boolean {
    return !document.hidden && !this.#looks.has('look') && !this.#queue.has('act');
  }

  #lookIfFree(): void {
    if (this.#isFree && this.#patience.isDue()) void this.#looks.run('look', () => this.#lookForChanges());
  }

  /** Keeps the state fresh until the answer is called. */
  follow(): () => void {
    const lookAll = (): void => void (this.#isFree && this.refresh());
    if (this.#followers === 0 && this.#isOutdated()) this.state.set(null);
    void this.refresh().then(() => this.remote.fetchQuietly());
    this.#followers += 1;
    const timer = setInterval(() => this.#lookIfFree(), LOOK_AGAIN_MS);
    addEventListener('focus', lookAll);
    let atWork = this.#threadsAtWork();
    const unfollow = this.workspace.threads.known.subscribe(() => {
      const before = atWork;
      atWork = this.#threadsAtWork();
      // The agent of one that came to rest may have committed something.
      if (!document.hidden && !before.isSubsetOf(atWork)) void this.refresh();
    });
    return () => {
      unfollow();
      this.#followers -= 1;
      clearInterval(timer);
      removeEventListener('focus', lookAll);
    };
  }

  /** Whether an agent has worked here since the last look: “Nothing to commit” would be wrong until the next one ends. */
  #isOutdated(): boolean {
    if (Date.now() - this.#lookedAt < LOOK_AGAIN_MS) return false;
    return this.workspace.threads.known
      .get()
      .values()
      .some(
        (thread) =>
          (thread.lastActivity > this.#lookedAt || isThreadBusyStatus(thread.status)) &&
          keyOfPlace(placeOfThread(thread)) === keyOfPlace(this.place),
      );
  }

  #threadsAtWork(): Set<string> {
    const threads = this.workspace.threads.known.get().values();
    return new Set(
      threads
        .filter(({ projectId, status }) => projectId === this.projectId && isThreadBusyStatus(status))
        .map(({ id }) => id),
    );
  }

  async #lookForChanges(): Promise<void> {
    const { api, projectId, scope } = this;
    const began = Date.now();
    const before = this.state.get();
    const isRead = before !== null && 'status' in before;
    const status = isRead ? await api.invoke('git:status', projectId, scope).catch(() => undefined) : undefined;
    const isQuiet = status && isRead && saysTheSame(status, before.status) && ++this.#quietLooks < WHOLE_LOOK_EVERY;
    if (!isQuiet) return this.#look(status, began);
    this.#patience.succeeded(Date.now() - began);
    this.#lookedAt = began;
    // A changed file may have changed again.
    if (!status.clean) await this.#lookIntoFiles(status);
  }

  async #look(known?: GitStatus, began = Date.now()): Promise<void> {
    this.#quietLooks = 0;
    const { api, projectId, scope, snapshot: before } = this;
    try {
      const [status, recent, branches, defaultBranch] = await Promise.all([
        known ?? api.invoke('git:status', projectId, scope),
        api.invoke('git:log', projectId, RECENT_COMMITS, 0, undefined, scope),
        api.invoke('git:branches', projectId, scope),
        api.invoke('git:defaultBranch', projectId, scope),
      ]);
      this.#patience.succeeded(Date.now() - began);
      this.#lookedAt = began;
      const snapshot = { status, recent, branches, defaultBranch };
      if (!saysTheSame(snapshot, this.state.get())) this.state.set(snapshot);
      // An agent that stages all takes no text from whoever is settling a conflict.
      this.conflicts.keepOnly([...status.conflicted, ...markedIn(status)]);
      if (this.#isMended?.(snapshot)) this.#notices.dismiss(FAILED);
      // A look that began before may not have seen them yet.
      if (status.conflicted.length === 0 && began > this.#conflictsToldAt) this.#notices.dismiss(CONFLICTS);
      // The left column and the thread's head name the project's branch too.
      const hasMoved = before?.status.branch !== status.branch || before.recent[0]?.hash !== recent[0]?.hash;
      if (hasMoved && !this.place.scopeBucketId) void this.workspace.projects.readBranches();
      await this.#lookIntoFiles(status);
    } catch (error) {
      const failure = sentenceOf(error);
      // It may be made one at any time.
      if (!isNoRepository(failure)) this.#patience.failed(failure);
      // Whoever writes a message there goes on in a tunnel.
      const known = this.#isFar && !isNoRepository(failure) ? this.snapshot : undefined;
      this.state.set({ failure, ...(known && { known }) });
    }
  }

  async #lookIntoFiles({ stagedChanges, unstagedChanges }: GitStatus): Promise<void> {
    const tracked = stagedChanges + unstagedChanges;
    const counts =
      tracked > 0 && tracked <= MOST_COUNTED
        ? await this.api.invoke('git:lineCounts', this.projectId, this.scope).catch(() => NO_COUNTS)
        : NO_COUNTS;
    if (!saysTheSame(counts, this.counts.get())) this.counts.set(counts);
    await this.conflicts.lookAgain();
    this.looks.update((looks) => looks + 1);
  }
}

const checkoutsOf = perWorkspace(() => new Map<string, Checkout>());

export function checkoutOf(workspace: Workspace, place: FilePlace): Checkout {
  const checkouts = checkoutsOf(workspace);
  const checkout = checkouts.get(keyOfPlace(place)) ?? new Checkout(workspace, place);
  askBy(checkout.place, place);
  checkouts.set(keyOfPlace(place), checkout);
  return checkout;
}

/** The checkout, kept fresh while the caller is on the screen. */
export function useCheckout(place: FilePlace): Checkout {
  const workspace = useWorkspace();
  const checkout = checkoutOf(workspace, place);
  const isMissing = useSelected(workspace.projects.missing, (missing) => missing.has(place.projectId));
  useEffect(
    () => checkout.follow(),
    // The folder may go while somebody looks, and be found again.
    [checkout, isMissing],
  );
  return checkout;
}

/** What every part of the Git pages draws from. */
export interface GitProps {
  checkout: Checkout;
  snapshot: Snapshot;
}
