import { dispatcherOf } from '../../lib/workspace/dispatch-chain.ts';
import { descendingPlaces } from '../../lib/workspace/thread-order.ts';
import { isOrchestrationChildThread } from '../../lib/workspace/thread-roles.ts';
import { brokeOff, isWorkDone, needOf, worksOn } from '../../lib/workspace/thread-needs.ts';
import { isThreadBusyStatus } from '../../lib/workspace/thread-status.ts';
import { withoutAbsent } from '../../lib/without-absent.ts';
import type { PageApi } from '../../lib/ipc/page-api.ts';
import { standaloneFileAddress } from '../../lib/windows/app-file-address.ts';
import { DEFAULT_SCOPE_BUCKET_ID } from '../../lib/types/scope.ts';
import {
  ASSISTANT_SPACE_ID,
  INBOX_PROJECT_ID,
  type CreateThreadInput,
  type Thread,
  type ThreadSettings,
} from '../../lib/types/thread.ts';
import { SingleFlight } from '../../lib/async/single-flight.ts';
import { count } from '../../lib/count.ts';
import { archive, archivedNotice } from './archive.ts';
import { goesWith } from './crew.ts';
import { placeOfThread, reach } from './file-place.ts';
import { FailureWithStep, type Notice, type Notices, sentenceOf } from './notices.ts';
import { saysTheSame } from './says-the-same.ts';
import { sliceOf } from '../scopes/scope-slices.ts';
import { showInFolder } from './show-in-folder.ts';
import { Store } from './store.ts';
import { whileIdle } from './while-idle.ts';

/** A thread has a place in its project's list and another one in its scope. */
export type ThreadListKind = 'project' | 'scope';
export type ThreadMap = ReadonlyMap<string, Thread>;
declare const isShown: unique symbol;
/** A thread with the status that people see. `Threads.shown` makes it, and whatever tells how a thread stands asks for it. */
export type ShownThread = Thread & { readonly [isShown]: true };

const HISTORY_PAGE = 100;
const PROJECTS_AT_A_TIME = 25;

/** Every thread the page has heard of, and the place each one keeps in its list. */
export class Threads {
  readonly all = new Store<ThreadMap>(new Map());
  /** Without those of which the app has yet to find out what became of them as it ended. Who is at work, or waits, is told from these. */
  readonly known = new Store<ThreadMap>(new Map());
  /** The projects whose recent threads are here; null once they all are. */
  readonly listed = new Store<ReadonlySet<string> | null>(new Set());
  readonly #api: PageApi;
  readonly #notices: Notices;
  /** A thread keeps the place it had when it was first seen: a list that reorders itself can't be aimed at. */
  readonly #places = new Map<string, number>();
  /** Threads that are being sorted by hand, with their latest order: what the app says of their places meanwhile is half the truth. */
  readonly #sorting = new Map<string, readonly string[]>();
  /** With the last news of each, which shows it again should it stay. */
  readonly #deleting = new Map<string, Thread | undefined>();
  /** By thread, since when it has the status that tells of a process that is gone. */
  readonly #leftBehind = new Map<string, number>();
  /** The start has yet to go on with what it can of those. */
  #isTakingUp = false;
  /** Settings on their way to the app, whose news of these threads is older, and those that it has for sure. */
  readonly #settling = new Map<string, { settings: ThreadSettings; known: ThreadSettings | undefined }>();
  /** By thread, the last of them: what is asked of its agent must not overtake these. */
  readonly #settled = new Map<string, Promise<unknown>>();
  /** By thread, the one look for its workers and helpers. Later ones are news. */
  readonly #crews = new Map<string, Promise<void>>();
  /** For each list that is being read, what was taken away since: the list may still name it. */
  readonly #takenAway = new Set<((thread: Thread) => boolean)[]>();
  readonly #reading = new SingleFlight<void>();
  #grouped: { all?: ThreadMap; byProject: ReadonlyMap<string, readonly Thread[]> } = { byProject: new Map() };

  constructor(api: PageApi, notices: Notices) {
    this.#api = api;
    this.#notices = notices;
    this.all.subscribe(() => this.#findKnown());
    api.on('thread:updated', (thread) => this.put([thread]));
    api.on('thread:draftUpdated', (_projectId, threadId, drafting, draftJson) =>
      this.#noteDraft(threadId, drafting, draftJson),
    );
    api.on('thread:deleted', ({ id }) => this.#forget(id));
    api.on('thread:operationError', (failure) => {
      const kept = this.#deleting.get(failure.threadId);
      this.#deleting.delete(failure.threadId);
      if (kept) this.put([kept]);
      notices.add({ kind: 'error', message: failure.message });
    });
    api.on('archive:changed', (kind, id, archived) => {
      if (!archived) {
        notices.dismiss(archivedNotice(id));
        void notices.attempt(() => this.load());
      } else if (kind === 'thread') this.#forget(id);
      else this.#keep(({ projectId, assistantId }) => projectId !== id && assistantId !== id);
    });
  }

  async #followTakeUp(): Promise<void> {
    this.#isTakingUp = true;
    await this.#api.invoke('thread:leftBehindSettled').catch(() => {});
    this.#isTakingUp = false;
    this.#findKnown();
  }

  #findKnown(): void {
    const all = this.all.get();
    this.known.set(this.#leftBehind.size ? new Map([...all].filter(([, thread]) => !this.#isLeft(thread))) : all);
  }

  #isLeft(thread: Thread): boolean {
    const since = this.#leftBehind.get(thread.id);
    return since !== undefined && (since === thread.statusAt || (this.#isTakingUp && brokeOff(thread)));
  }

  /** As it is shown: nothing works in one whose end the app has yet to find out, and one is at work for which others are. */
  shown(thread: Thread): ShownThread {
    return (hasOthersAtWork(thread) ? { ...thread, status: 'executing' } : this.withTurn(thread)) as ShownThread;
  }

  /** The same without what others do for it. */
  withTurn(thread: Thread): Thread {
    if (!this.#isLeft(thread)) return thread;
    const { lastErrorAt: _untold, ...rest } = thread;
    return { ...rest, status: 'interrupted' };
  }

  /** With `projectIds` the recent threads of these alone, the newest of all others, and what calls for the reader. */
  async load(projectIds?: readonly string[]): Promise<void> {
    // What calls for the reader is here once some projects are, and can be thousands of threads.
    const isMore = projectIds !== undefined && this.listed.get()?.size !== 0;
    await this.putRead(async () => {
      const [left, ...lists] = await Promise.all([
        isMore ? [] : this.#api.invoke('thread:listLeftBehind').catch(() => []),
        isMore ? [] : this.#api.invoke('thread:listAlwaysVisible'),
        // So many of each project that a busy one takes no place from the others.
        this.#api.invoke('thread:listRecentPerProject', projectIds),
      ]);
      for (const { id, statusAt } of left) this.#leftBehind.set(id, statusAt);
      if (left.length > 0) void this.#followTakeUp();
      return lists.flat();
    });
    this.listed.update((listed) => listed && (projectIds ? listed.union(new Set(projectIds)) : null));
  }

  /** For what takes a while to read: what was told of a thread since is newer. Answers all that was read. */
  async putRead(read: () => Promise<readonly Thread[]>): Promise<readonly Thread[]> {
    const takenAway: ((thread: Thread) => boolean)[] = [];
    this.#takenAway.add(takenAway);
    try {
      const threads = await read();
      const isCurrent = (thread: Thread): boolean =>
        thread.updatedAt >= (this.get(thread.id)?.updatedAt ?? 0) && !takenAway.some((isGone) => isGone(thread));
      this.put(threads.filter(isCurrent));
      return threads;
    } finally {
      this.#takenAway.delete(takenAway);
    }
  }

  isListed(projectId: string): boolean {
    return this.listed.get()?.has(projectId) !== false;
  }

  /** For whoever counts or searches: resolves once the recent threads of all projects are here, or the reader knows why not. */
  async whole(): Promise<void> {
    if (this.listed.get()) await this.#reading.run('whole', () => this.#attemptWhole(() => this.load()));
  }

  /** Brings the others a few projects at a time: all at once they would hold up whoever begins to work. */
  loadBehind(projectIds: readonly string[]): Promise<void> {
    return this.#attemptWhole(async () => {
      for (let at = 0; at < projectIds.length && this.listed.get(); at += PROJECTS_AT_A_TIME)
        await whileIdle(() => this.load(projectIds.slice(at, at + PROJECTS_AT_A_TIME)));
      this.listed.set(null);
    });
  }

  async #attemptWhole(work: () => Promise<void>): Promise<void> {
    const action = { label: 'Try again', run: () => void this.whole() };
    await this.#notices.attempt(async () => {
      await work().catch((error: unknown) => {
        throw new FailureWithStep(`Some threads are not listed yet. ${sentenceOf(error)}`, action);
      });
    }, 'threads');
  }

  /** What is being written changes all the time, and that there is something only once. */
  #noteDraft(threadId: string, drafting: boolean, draftJson: string | undefined): void {
    const thread = this.get(threadId);
    if (!thread || Boolean(thread.drafting) === drafting) return;
    const { drafting: _before, draftJson: _text, ...rest } = thread;
    this.put([{ ...rest, ...(drafting && { drafting }), ...(draftJson && { draftJson }) }]);
  }

  get(id: string): Thread | undefined {
    return this.all.get().get(id);
  }

  put(threads: readonly Thread[]): void {
    // A change comes twice, as the answer to whoever made it and as news for all.
    const changed = threads
      .map((thread) => {
        const settling = this.#settling.get(thread.id);
        return settling ? { ...thread, settings: settling.settings } : thread;
      })
      .filter((thread) => !saysTheSame(this.get(thread.id), thread));
    if (!changed.length) return;
    for (const { id, archived } of changed) if (archived) this.#forget(id);
    const next = new Map(this.all.get());
    for (const thread of changed) {
      if (this.#deleting.has(thread.id)) this.#deleting.set(thread.id, thread);
      if (thread.archived || this.#deleting.has(thread.id)) continue;
      const known = next.get(thread.id);
      const moved = known && placeOf(known) !== placeOf(thread) && !this.#sorting.has(thread.id);
      if (moved || !this.#places.has(thread.id)) this.#places.set(thread.id, placeOf(thread) ?? thread.lastActivity);
      next.set(thread.id, thread);
    }
    this.all.set(next);
  }

  /** Those that work for others, too, in no order. */
  inProject(projectId: string, all: ThreadMap = this.all.get()): readonly Thread[] {
    // Every project asks whenever a thread changes.
    if (this.#grouped.all !== all)
      this.#grouped = { all, byProject: Map.groupBy(all.values(), (thread) => thread.projectId) };
    return this.#grouped.byProject.get(projectId) ?? [];
  }

  /** A project's own threads, bookmarked and pinned ones first. */
  ofProject(projectId: string, all: ThreadMap = this.all.get()): Thread[] {
    return this.inProject(projectId, all)
      .filter((thread) => thread.pinned || !isOrchestrationChildThread(thread))
      .sort(
        (a, b) =>
          rank(a) - rank(b) ||
          (this.#places.get(b.id) ?? 0) - (this.#places.get(a.id) ?? 0) ||
          a.id.localeCompare(b.id),
      );
  }

  /** A scope has an order of its own; threads that nobody put anywhere lead. */
  ofScope(projectId: string, scopeBucketId: string, all: ThreadMap = this.all.get()): Thread[] {
    return this.ofProject(projectId, all)
      .filter((thread) => (thread.scopeBucketId ?? DEFAULT_SCOPE_BUCKET_ID) === scopeBucketId)
      .sort((a, b) => (a.scopeSortOrder ?? -1) - (b.scopeSortOrder ?? -1));
  }

  /** The threads among which this one can change its place, as the list shows them. */
  around(thread: Thread, list: ThreadListKind = 'project'): Thread[] {
    return list === 'project'
      ? this.ofProject(thread.projectId).filter((each) => rank(each) === rank(thread))
      : this.ofScope(thread.projectId, thread.scopeBucketId ?? DEFAULT_SCOPE_BUCKET_ID).filter(
          (each) => sliceOf(this.shown(each)) === sliceOf(this.shown(thread)),
        );
  }

  /** Moves a thread up or down among its like. */
  step(thread: Thread, by: 1 | -1, list: ThreadListKind = 'project'): Promise<void> {
    const threads = this.around(thread, list);
    const at = threads.findIndex(({ id }) => id === thread.id);
    const to = at + by;
    return to < 0 || to >= threads.length
      ? Promise.resolve()
      : this.sort(threads.toSpliced(at, 1).toSpliced(to, 0, thread), list);
  }

  /** Gives threads that stand together a new order. The list shows it at once. */
  sort(threads: readonly Thread[], list: ThreadListKind = 'project'): Promise<void> {
    return list === 'project' ? this.#sortInProject(threads) : this.#sortInScope(threads);
  }

  async #sortInScope(threads: readonly Thread[]): Promise<void> {
    const [first] = threads;
    if (!first) return;
    const { projectId, scopeBucketId = DEFAULT_SCOPE_BUCKET_ID } = first;
    const before = this.ofScope(projectId, scopeBucketId);
    const sorted = [...threads];
    const after = before.map((thread) =>
      threads.some(({ id }) => id === thread.id) ? (sorted.shift() ?? thread) : thread,
    );
    this.put(after.map((thread, scopeSortOrder) => ({ ...thread, scopeSortOrder })));
    const ids = after.map(({ id }) => id);
    const isSorted = await this.#notices.succeeds(() =>
      this.putRead(() => this.#api.invoke('thread:reorderScope', projectId, scopeBucketId, ids)),
    );
    if (isSorted) return;
    const places = new Map(before.map(({ id, scopeSortOrder }) => [id, scopeSortOrder]));
    const now = before.flatMap(({ id }) => this.get(id) ?? []);
    this.put(now.map((thread) => withoutAbsent<Thread>({ ...thread, scopeSortOrder: places.get(thread.id) })));
  }

  async #sortInProject(threads: readonly Thread[]): Promise<void> {
    const [first] = threads;
    if (!first) return;
    const before = threads.map(({ id }) => this.#places.get(id) ?? 0);
    const ids = threads.map(({ id }) => id);
    this.#place(ids, descendingPlaces(before));
    ids.forEach((id) => this.#sorting.set(id, ids));
    const sorted = await this.#notices.attempt(() =>
      this.putRead(() =>
        this.#api.invoke(first.pinned ? 'thread:reorderPinned' : 'thread:reorder', first.projectId, ids),
      ),
    );
    const latest = ids.filter((id) => this.#sorting.get(id) === ids);
    latest.forEach((id) => this.#sorting.delete(id));
    // The list shows an order that was given after this one.
    if (latest.length < ids.length) return;
    if (!sorted) return this.#place(ids, before);
    this.#place(
      sorted.map(({ id }) => id),
      sorted.map((thread) => placeOf(thread) ?? thread.lastActivity),
    );
  }

  #place(ids: readonly string[], places: readonly number[]): void {
    ids.forEach((id, index) => this.#places.set(id, places[index] ?? 0));
    this.all.update((all) => new Map(all));
  }

  async create(input: Omit<CreateThreadInput, 'title'>): Promise<Thread | undefined> {
    return this.#notices.attempt(async () => {
      const thread = await this.#api.invoke('thread:create', {
        ...input,
        title: input.projectId === INBOX_PROJECT_ID ? 'New Chat' : 'New Thread',
      });
      this.put([thread]);
      return thread;
    });
  }

  /** Who works for a thread or its workers, or did, stands in no list of the project. Neither do old runs of a task. */
  loadCrew({ id, projectId }: Pick<Thread, 'id' | 'projectId'>): Promise<void> {
    const known = this.#crews.get(id) ?? this.#readCrew(id, projectId);
    this.#crews.set(id, known);
    return known;
  }

  async #readCrew(id: string, projectId: string): Promise<void> {
    try {
      await this.putRead(async () => {
        const threads = await this.#api.invoke('thread:list', projectId);
        const listed = new Map(threads.map((each) => [each.id, each]));
        return threads.filter((each) => goesWith(listed, each, id));
      });
    } catch (error) {
      this.#crews.delete(id);
      throw error;
    }
  }

  /** For a page that shows all of a project's threads. */
  async loadProject(projectId: string): Promise<void> {
    await this.#notices.attempt(() => this.putRead(() => this.#api.invoke('thread:list', projectId)));
  }

  /** Adds older threads of one project to its list; answers whether there may be more. */
  async loadOlder(projectId: string): Promise<boolean> {
    const listed = this.ofProject(projectId).length;
    // From the newest on: the threads already here may stand anywhere in the project's history.
    for (let offset = 0; this.ofProject(projectId).length <= listed; offset += HISTORY_PAGE) {
      const page = await this.#notices.attempt(() =>
        this.putRead(() => this.#api.invoke('thread:listProjectPage', { projectId, offset, limit: HISTORY_PAGE })),
      );
      if (!page) break;
      if (page.length < HISTORY_PAGE) return false;
    }
    return true;
  }

  rename(thread: Thread, title: string): Promise<void> {
    return this.#change(() =>
      this.#api.invoke('thread:update', thread.projectId, thread.id, { title, titleSource: 'manual' }),
    );
  }

  setPinned(thread: Thread, pinned: boolean): Promise<void> {
    return this.#change(() => this.#api.invoke('thread:setPinned', thread.projectId, thread.id, pinned));
  }

  setBookmarked(thread: Thread, bookmarked: boolean): Promise<void> {
    return this.#change(() => this.#api.invoke('thread:setBookmarked', thread.projectId, thread.id, bookmarked));
  }

  markRead(thread: Pick<Thread, 'projectId' | 'id'>): Promise<void> {
    return this.#change(() => this.#api.invoke('thread:markRead', thread.projectId, thread.id));
  }

  markUnread(thread: Thread): Promise<void> {
    return this.#change(() => this.#api.invoke('thread:markUnread', thread.projectId, thread.id));
  }

  /** The page shows them at once: the next choice is made on top of this one, and all are sent as a whole. */
  async changeSettings(thread: Thread, settings: ThreadSettings): Promise<void> {
    const before = this.get(thread.id) ?? thread;
    const earlier = this.#settling.get(thread.id);
    const own = { settings, known: earlier ? earlier.known : before.settings };
    this.#settling.set(thread.id, own);
    this.put([before]);
    const change = this.#notices.attempt(() =>
      this.#api.invoke('thread:updateSettings', thread.projectId, thread.id, settings),
    );
    this.#settled.set(thread.id, change);
    const changed = await change;
    const latest = this.#settling.get(thread.id);
    if (latest && changed) latest.known = changed.settings;
    if (latest !== own) return;
    this.#settling.delete(thread.id);
    this.#settled.delete(thread.id);
    const now = this.get(thread.id);
    if (changed) this.put([changed]);
    else if (now) this.put([{ ...now, settings: own.known }]);
  }

  /** Waits until the app has what was chosen last for a thread. */
  async settled(id: string): Promise<void> {
    await this.#settled.get(id);
  }

  /** Copies the conversation, up to a message if one is named, into a thread of its own. */
  async fork(
    thread: Thread,
    { messageId, projectId }: { messageId?: string; projectId?: string } = {},
  ): Promise<Thread | undefined> {
    return this.#notices.attempt(async () => {
      const fork = await this.#api.invoke(
        'thread:fork',
        thread.projectId,
        thread.id,
        `${thread.title.slice(0, 200)} (copy)`,
        undefined,
        messageId,
        projectId,
      );
      this.put([fork]);
      if (!thread.engineering || fork.projectId !== thread.projectId) return fork;
      // It goes through the same stages, from the first.
      const staged = await this.#api.invoke('engineeringLifecycle:inherit', thread.projectId, thread.id, fork.id);
      if (staged) this.put([staged]);
      return staged ?? fork;
    });
  }

  async export(thread: Thread): Promise<void> {
    await this.#notices.attempt(async () => {
      // What is written there goes with the thread.
      const { path: written } = await this.#api.invoke('thread:exportTranscript', thread.projectId, thread.id);
      const path = await this.#api.invoke('dialog:saveCopy', {
        url: standaloneFileAddress(written),
        suggestedName: written.split(/[/\\]/).at(-1) ?? 'conversation.md',
      });
      if (path === null) return;
      this.#notices.add({
        kind: 'info',
        message: `The conversation is saved as ${path}`,
        action: {
          label: 'Show it',
          run: () => void this.#notices.attempt(() => showInFolder(this.#api, path)),
        },
      });
    });
  }

  async moveToScope(thread: Thread, scopeBucketId: string): Promise<void> {
    await this.#notices.attempt(async () => {
      const moved = await this.#api.invoke('thread:moveScope', thread.projectId, thread.id, scopeBucketId);
      if (!moved.ok) throw new Error(moved.refusal);
      this.put([moved.thread]);
      if (thread.status !== 'created') await this.#tellLeftFiles(thread, moved.thread);
    });
  }

  /** Changes that are not committed stay in the folder where they were made, out of the thread's sight. */
  async #tellLeftFiles(before: Thread, after: Thread): Promise<void> {
    const [left, here] = await Promise.all(
      [before, after].map((thread) => {
        const { api, projectId, rest } = reach(this.#api, placeOfThread(thread));
        return api.invoke('git:status', projectId, rest[0]).catch(() => undefined);
      }),
    );
    // What was said of an earlier move is over.
    const id = `left-files-${after.id}`;
    this.#notices.dismiss(id);
    // The app itself adds a line to the list of ignored files.
    const files = [...new Set(left?.changes.map(({ path }) => path))].filter((path) => path !== '.gitignore');
    if (!left || files.length === 0 || left.repositoryRoot === here?.repositoryRoot) return;
    const place = left.detached ? left.repositoryRoot : left.branch;
    this.#notices.add({
      id,
      kind: 'info',
      message: `“${after.title}” works elsewhere now. ${count(files.length, 'file', 'files')} not committed yet stayed on ${place}.`,
      details: files.join('\n'),
    });
  }

  /** Answers whether it is archived: none goes whose agent is at work. */
  async archive(thread: Thread): Promise<boolean> {
    const { id, title } = thread;
    const item = { kind: 'thread', id, told: `“${title}” is archived.` } as const;
    const isArchived = await archive(this.#api, this.#notices, item, () => this.restore(thread));
    if (isArchived) this.#forget(id);
    return isArchived;
  }

  /** Answers whether it is back. The step helps where something else has to come back first. */
  async restore(thread: Thread, step?: Notice['action']): Promise<boolean> {
    const restored = await this.#notices.attempt(async () => {
      await this.#api.invoke('archive:set', 'thread', thread.id, false).catch((error: unknown) => {
        throw step ? new FailureWithStep(sentenceOf(error), step) : error;
      });
      return this.#api.invoke('thread:get', thread.projectId, thread.id);
    });
    if (restored) this.put([restored]);
    return Boolean(restored);
  }

  /** The row goes at once; should the deletion fail, an event brings it back. */
  async delete(thread: Thread): Promise<void> {
    this.#deleting.set(thread.id, undefined);
    this.#forget(thread.id);
    await this.#notices.attempt(() => this.#api.invoke('thread:delete', thread.projectId, thread.id));
    this.#deleting.delete(thread.id);
  }

  /** Who works for it goes along, as do the runs of a task, and comes back with it. */
  #forget(id: string): void {
    const all = this.all.get();
    this.#keep((thread) => thread.id !== id && !goesWith(all, thread, id));
  }

  #keep(matches: (thread: Thread) => boolean): void {
    for (const takenAway of this.#takenAway) takenAway.push((thread) => !matches(thread));
    const kept = new Map([...this.all.get()].filter(([, thread]) => matches(thread)));
    for (const id of this.#crews.keys()) if (!kept.has(id)) this.#crews.delete(id);
    if (kept.size < this.all.get().size) this.all.set(kept);
  }

  async #change(work: () => Promise<Thread | null>): Promise<void> {
    const thread = await this.#notices.attempt(work);
    if (thread) this.put([thread]);
  }
}

/** Bookmarked threads stand above pinned ones, and those above the rest. */
const rank = (thread: Thread): number => (thread.bookmarked ? 0 : thread.pinned ? 1 : 2);

/** Where the reader put a thread: by its pin, or by hand. */
const placeOf = (thread: Thread): number | undefined => (thread.pinned ? thread.pinnedAt : thread.sortOrder);

export function isUntouched(thread: Thread): boolean {
  return thread.status === 'created' && thread.titleSource === 'default' && !thread.draftJson && !thread.drafting;
}

/** Between two turns: its background agents go on, or whoever else works for it. */
const hasOthersAtWork = (thread: Thread): boolean => worksOn(thread) && thread.waitsFor !== 'workflow';

/** Who works, for the count and for the list. Whoever waits for another thread leaves the work to that. */
export function threadsAtWork(all: ThreadMap): Thread[] {
  const threads = [...all.values()];
  const served = new Set(
    threads.flatMap((thread) => (isWorkDone(thread) ? [] : (dispatcherOf(thread)?.threadId ?? []))),
  );
  return threads.filter(
    (thread) => isThreadBusyStatus(thread.status) || (hasOthersAtWork(thread) && !served.has(thread.id)),
  );
}

/** Those that call for the user. A worker that was cut short is its lead's to see to while that is at work. */
export const threadsInNeed = (all: ThreadMap): Thread[] =>
  [...all.values()].filter((thread) => {
    const need = needOf(thread);
    const lead = need === 'resume' ? all.get(thread.coordinatorThreadId ?? '') : undefined;
    return need !== undefined && !(lead && isThreadBusyStatus(lead.status));
  });

/** Whether there are conversations without a project. */
export function hasChats(all: ThreadMap): boolean {
  return [...all.values()].some((thread) => thread.projectId === INBOX_PROJECT_ID);
}

/** Whether anything was said outside a project, be it to an assistant. */
export const hasBegunOutside = (all: ThreadMap): boolean =>
  hasChats(all) ||
  [...all.values()].some(({ projectId, status }) => projectId === ASSISTANT_SPACE_ID && status !== 'created');

/** A turn of it runs, or stands still for an answer. */
export const isAtWork = (thread: Thread | undefined): boolean =>
  thread !== undefined && (isThreadBusyStatus(thread.status) || thread.status === 'awaiting_approval');
