import type { BackgroundRun, MissedRun } from '../../lib/types/assistant.ts';
import type { AutoAnswer } from '../../lib/types/auto-answer.ts';
import type { FollowUpAction, FollowUpNotice } from '../../lib/types/follow-up.ts';
import { SETTLED_THREAD_STATUSES } from '../../lib/workspace/thread-status.ts';
import { perWorkspace } from '../state/per-workspace.ts';
import { Store } from '../state/store.ts';
import type { Workspace } from '../state/workspace.ts';

/** What went on without the reader, and what will. */
class Unattended {
  /** Runs that ended and were not looked at, the latest first. */
  readonly runs = new Store<readonly BackgroundRun[]>([]);
  readonly missed = new Store<readonly MissedRun[]>([]);
  /** The next one first. */
  readonly followUps = new Store<readonly FollowUpNotice[]>([]);
  readonly #workspace: Workspace;
  #isLoaded = false;
  #toldId = '';

  constructor(workspace: Workspace) {
    this.#workspace = workspace;
    const { api, threads, navigation } = workspace;
    threads.all.subscribe(() => this.#noteReadRuns());
    let openId = navigation.place.get().threadId;
    // Whoever leaves a thread has looked at what stood there.
    navigation.place.subscribe(() => {
      const { threadId } = navigation.place.get();
      if (threadId === openId) return;
      if (openId) this.dismissAnswersIn(openId);
      openId = threadId;
    });
    api.on('assistant:backgroundRunsChanged', (runs) => this.#putRuns(runs));
    api.on('assistant:missedRunsChanged', (missed) => this.missed.set(missed));
    api.on('assistant:autoAnswersChanged', (answers) => this.#putAnswers(answers));
    api.on('followUps:changed', (followUps) => this.followUps.set(followUps));
    api.invoke('assistant:listAutoAnswers').then(
      (answers) => this.#putAnswers(answers),
      () => undefined,
    );
  }

  /** Asks once; from then on the app tells of every change. */
  load(): void {
    if (this.#isLoaded) return;
    this.#isLoaded = true;
    const { api } = this.#workspace;
    // A part of the app that does not answer leaves its list empty.
    const ignore = () => undefined;
    api.invoke('assistant:listBackgroundRuns').then((runs) => this.#putRuns(runs), ignore);
    api.invoke('assistant:listMissedRuns').then((missed) => this.missed.set(missed), ignore);
    api.invoke('followUps:list').then((followUps) => this.followUps.set(followUps), ignore);
  }

  async acknowledge(runs: readonly BackgroundRun[]): Promise<void> {
    const { api, threads } = this.#workspace;
    const ids = runs.map(({ runThreadId }) => runThreadId);
    await this.#attempt(() => api.invoke('assistant:acknowledgeBackgroundRuns', ids));
    // One that failed calls no longer.
    for (const thread of ids.flatMap((id) => threads.get(id) ?? [])) if (!thread.read) void threads.markRead(thread);
  }

  async dismissMissed(missed: readonly MissedRun[]): Promise<void> {
    const ids = missed.map(({ id }) => id);
    await this.#attempt(() => this.#workspace.api.invoke('assistant:dismissMissedRuns', ids));
  }

  async runMissed({ id }: MissedRun): Promise<void> {
    const { api, threads } = this.#workspace;
    // It takes a while to begin, and the reader has gone on with something else by then.
    await this.#attempt(() =>
      threads.putRead(async () => {
        const run = await api.invoke('assistant:runMissed', id);
        return run ? [run] : [];
      }),
    );
  }

  /** Its line goes as the thread is left: whoever hears the window must have been told by then, and once. */
  tellRanOut(id: string, text: string): void {
    if (id === this.#toldId) return;
    this.#toldId = id;
    this.#workspace.notices.say(`Ran out: ${text}`, 'ran out');
  }

  dismissAnswersIn(threadId: string): void {
    const { api, waiting } = this.#workspace;
    for (const answer of waiting.ranOut.get())
      if (answer.threadId === threadId) void this.#attempt(() => api.invoke('assistant:dismissAutoAnswer', answer.id));
  }

  async dismissAnswers(): Promise<void> {
    await this.#attempt(() => this.#workspace.api.invoke('assistant:dismissAllAutoAnswers'));
  }

  async changeFollowUp({ id }: FollowUpNotice, action: FollowUpAction): Promise<void> {
    await this.#attempt(() => this.#workspace.api.invoke('followUps:update', id, action));
  }

  #putRuns(runs: readonly BackgroundRun[]): void {
    this.runs.set(runs.filter(({ settledAt, acknowledgedAt }) => settledAt !== undefined && !acknowledgedAt));
    this.#noteReadRuns();
  }

  /** Whoever has read a run need not hear of it again. One that never began counts as read, and nobody has heard of it. */
  #noteReadRuns(): void {
    const { threads } = this.#workspace;
    const read = this.runs.get().filter(({ runThreadId }) => {
      const thread = threads.get(runThreadId);
      return thread?.read && SETTLED_THREAD_STATUSES.includes(thread.status);
    });
    if (read.length === 0) return;
    this.runs.update((runs) => runs.filter((run) => !read.includes(run)));
    void this.acknowledge(read);
  }

  #putAnswers(answers: readonly AutoAnswer[]): void {
    const { api, threads, waiting } = this.#workspace;
    const ranOut = answers.filter(({ dismissedAt }) => dismissedAt === undefined);
    waiting.ranOut.set(ranOut);
    // Each calls by its thread, and that of a worker comes with no list.
    for (const [threadId, [answer]] of Map.groupBy(ranOut, (each) => each.threadId)) {
      if (!answer || threads.get(threadId)) continue;
      api.invoke('thread:get', answer.projectId, threadId).then(
        (thread) => thread && !threads.get(threadId) && threads.put([thread]),
        () => undefined,
      );
    }
  }

  #attempt<T>(work: () => Promise<T>): Promise<T | undefined> {
    return this.#workspace.notices.attempt(work);
  }
}

export const unattendedOf = perWorkspace((workspace) => new Unattended(workspace));
