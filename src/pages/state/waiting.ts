import { SingleFlight } from '../../lib/async/single-flight.ts';
import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { CardDeadlineEvent } from '../../lib/types/agent-event.ts';
import type { AutoAnswer } from '../../lib/types/auto-answer.ts';
import type { ImageDescriptorAction, ImageDescriptorCard } from '../../lib/types/tools/image-descriptor.ts';
import type { PermissionReply } from '../../lib/types/permission.ts';
import type { Thread, ThreadModelSelection } from '../../lib/types/thread.ts';
import { conversationAbove } from '../../lib/workspace/dispatch-chain.ts';
import { needOf } from '../../lib/workspace/thread-needs.ts';
import type { MarkName } from '../ui/mark.tsx';
import {
  isEngineEvent,
  isQuestionCard,
  readPermissions,
  readPictureCards,
  readQuestionCards,
  withDeadline,
  type WaitingCard,
} from './cards.ts';
import type { Notices } from './notices.ts';
import { Store } from './store.ts';
import { type ThreadMap, type Threads, threadsInNeed } from './threads.ts';

export type CardMap = ReadonlyMap<string, readonly WaitingCard[]>;

/** What each thread that stands still waits for. */
export class Waiting {
  readonly cards = new Store<CardMap>(new Map());
  /** Threads whose answer is on its way to the agent, which may work on another machine. */
  readonly answered = new Store<ReadonlySet<string>>(new Set());
  /** Cards that ran out, and that the person has not looked at yet. */
  readonly ranOut = new Store<readonly AutoAnswer[]>([]);
  readonly #api: PageApi;
  readonly #notices: Notices;
  readonly #threads: Threads;
  readonly #reads = new SingleFlight<void>();

  constructor(api: PageApi, notices: Notices, threads: Threads) {
    this.#api = api;
    this.#notices = notices;
    this.#threads = threads;
    threads.all.subscribe(() => this.#followThreads());
    api.on('agent:event', (event) => {
      if (!isEngineEvent(event)) return;
      switch (event.type) {
        case 'permission.replied':
        case 'question.resolved':
        case 'imageDescriptor.resolved':
          this.#drop(event.requestId);
          // That nobody knew whether it arrived is over.
          this.#notices.dismiss(noticeOf(event.requestId));
        // falls through: what is being read may still hold it.
        case 'permission.asked':
        case 'question.asked':
        case 'imageDescriptor.error':
          this.#readSession(event.sessionId);
          break;
        case 'card.deadline':
          this.#noteDeadline(event);
      }
    });
  }

  /** Answers whether it was taken, as `answer` does. */
  replyPermission(thread: Thread, requestId: string, reply: PermissionReply, instruction?: string): Promise<boolean> {
    return this.#settle(thread, requestId, () =>
      this.#api.invoke('agent:replyPermission', thread.projectId, requestId, reply, instruction),
    );
  }

  answer(thread: Thread, requestId: string, answers: string[][]): Promise<boolean> {
    return this.#settle(thread, requestId, () =>
      this.#api.invoke('agent:answerQuestion', thread.projectId, thread.id, requestId, answers),
    );
  }

  async answerSecret(
    thread: Thread,
    requestId: string,
    submissions: { secretId: string; value?: string; alternative?: string }[],
  ): Promise<void> {
    await this.#settle(thread, requestId, () =>
      this.#api.invoke('agent:answerSecret', thread.projectId, thread.id, requestId, submissions),
    );
  }

  /** A model that is named here describes the thread's pictures from now on. */
  async settlePicture(
    thread: Thread,
    card: ImageDescriptorCard,
    action: ImageDescriptorAction,
    { path, model }: { path?: string; model?: ThreadModelSelection },
  ): Promise<void> {
    await this.#settle(thread, card.id, () =>
      this.#api.invoke(
        'agent:replyImageDescriptor',
        card.projectId,
        card.surfaceThreadId,
        card.id,
        action,
        model,
        path,
      ),
    );
  }

  async dismiss(thread: Thread, requestId: string): Promise<void> {
    await this.#settle(thread, requestId, () =>
      this.#api.invoke('agent:dismissQuestion', thread.projectId, thread.id, requestId),
    );
  }

  /** Keeps half-given answers with the card, so that any window and a later visit show them. */
  async saveAnswers(thread: Thread, requestId: string, index: number, answers: string[], next?: number): Promise<void> {
    this.#keep(
      thread.id,
      await this.#notices.attempt(() =>
        this.#api.invoke('agent:updateQuestion', thread.projectId, thread.id, requestId, index, answers, next),
      ),
    );
  }

  async saveSecretDraft(
    thread: Thread,
    requestId: string,
    index: number,
    draft: { value: string; alternative: string; alternativeMode: boolean },
  ): Promise<void> {
    this.#keep(
      thread.id,
      await this.#notices.attempt(() =>
        this.#api.invoke('agent:updateSecretDraft', thread.projectId, thread.id, requestId, index, draft),
      ),
    );
  }

  async #settle(thread: Thread, requestId: string, work: () => Promise<void>): Promise<boolean> {
    this.answered.update((threads) => new Set(threads).add(thread.id));
    const done = await this.#notices.succeeds(work, noticeOf(requestId));
    this.answered.update((threads) => threads.difference(new Set([thread.id])));
    if (done) this.#drop(requestId);
    else await this.#read(thread);
    return done;
  }

  #keep(threadId: string, card: unknown): void {
    if (!isQuestionCard(card)) return;
    this.#change(threadId, (cards) =>
      cards.map((each) => (each.id === card.requestId ? { kind: 'question', id: each.id, request: card } : each)),
    );
  }

  #followThreads(): void {
    const threads = this.#threads.all.get();
    for (const thread of threads.values()) {
      if (thread.status === 'awaiting_approval' && !this.cards.get().has(thread.id)) void this.#read(thread);
    }
    for (const threadId of this.cards.get().keys()) {
      if (threads.get(threadId)?.status !== 'awaiting_approval') this.#change(threadId, () => []);
    }
  }

  #readSession(sessionId: string): void {
    for (const thread of this.#threads.all.get().values()) {
      if (thread.sessionId === sessionId || thread.status === 'awaiting_approval') void this.#read(thread);
    }
  }

  #read(thread: Thread): Promise<void> {
    return this.#reads.runAnew(thread.id, () => this.#readCards(thread));
  }

  async #readCards(thread: Thread): Promise<void> {
    const shown = this.cards.get().get(thread.id);
    const [questions, permissions, pictures] = await Promise.all([
      this.#readQuestions(thread).catch(() => []),
      this.#api.invoke('agent:listPermissions', thread.projectId, thread.id).catch(() => []),
      this.#api.invoke('agent:listImageDescriptorErrors', thread.projectId, thread.id).catch(() => []),
    ]);
    // What was answered or written down meanwhile is newer.
    if (this.cards.get().get(thread.id) !== shown) return this.#readCards(thread);
    this.#change(thread.id, () => [
      ...readPermissions(permissions).map((request): WaitingCard => ({ kind: 'permission', id: request.id, request })),
      ...readQuestionCards(questions).map((request): WaitingCard => ({
        kind: 'question',
        id: request.requestId,
        request,
      })),
      ...readPictureCards(pictures).map((request): WaitingCard => ({ kind: 'picture', id: request.id, request })),
    ]);
  }

  /** Those of a thread that another conversation set to work are listed there. */
  async #readQuestions({ projectId, id, dispatchOrigin }: Thread): Promise<unknown> {
    const own = await this.#api.invoke('agent:listQuestions', projectId, id);
    if (!dispatchOrigin) return own;
    const above = await conversationAbove(
      { projectId, threadId: id },
      (place) => this.#threads.get(place.threadId) ?? this.#api.invoke('thread:get', place.projectId, place.threadId),
    );
    if (!above) return own;
    const items = await this.#api.invoke('agent:listDelegatedAttention', above.projectId, above.threadId);
    return [...own, ...items.flatMap((item) => (item.threadId === id && 'question' in item ? [item.question] : []))];
  }

  #noteDeadline({ requestId, expiresAt }: CardDeadlineEvent): void {
    for (const [threadId, cards] of this.cards.get())
      if (cards.some(({ id }) => id === requestId))
        this.#change(threadId, () =>
          cards.map((card) => (card.id === requestId ? withDeadline(card, expiresAt) : card)),
        );
  }

  #drop(requestId: string): void {
    for (const [threadId, cards] of this.cards.get()) {
      if (cards.some((card) => card.id === requestId))
        this.#change(threadId, () => cards.filter((card) => card.id !== requestId));
    }
  }

  #change(threadId: string, change: (cards: readonly WaitingCard[]) => readonly WaitingCard[]): void {
    const before = this.cards.get().get(threadId);
    const after = change(before ?? []);
    const isWaiting = after.length > 0 || this.#threads.get(threadId)?.status === 'awaiting_approval';
    if (!before?.length && !after.length && isWaiting === Boolean(before)) return;
    const next = new Map(this.cards.get());
    if (isWaiting) next.set(threadId, after);
    else next.delete(threadId);
    this.cards.set(next);
  }
}

const noticeOf = (requestId: string): string => `answer ${requestId}`;

/** Threads that need the person, the longest wait first. An agent that stands still goes before what can be read later. */
export function waitingThreads(threads: ThreadMap, cards: CardMap): Thread[] {
  const since = (thread: Thread) => waitingSince(thread, cards.get(thread.id) ?? []);
  const rests = (thread: Thread) => Number(needOf(thread) !== 'answer');
  return threadsInNeed(threads).sort((a, b) => rests(a) - rests(b) || since(a) - since(b));
}

/** Where the call leads: to those, and then to where a card ran out. */
export function callingThreads(threads: ThreadMap, cards: CardMap, ranOut: readonly AutoAnswer[]): Thread[] {
  const missed = ranOut.flatMap(({ threadId }) => threads.get(threadId) ?? []);
  return [...new Set([...waitingThreads(threads, cards), ...missed])];
}

export function waitingSince(thread: Thread, cards: readonly WaitingCard[]): number {
  const times = cards.flatMap((card) => (card.kind === 'permission' ? [] : [card.request.createdAt]));
  return times.length ? Math.min(...times) : thread.statusAt;
}

export function markOfCard(card: WaitingCard | undefined): MarkName {
  if (card?.kind === 'permission') return 'command';
  return card?.kind === 'question' &&
    card.request.questions.some((question) => question.secretRequest || question.mcpSignIn)
    ? 'secret'
    : 'question';
}
