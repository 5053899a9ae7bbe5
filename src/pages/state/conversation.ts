import { GenerationClock, noteGeneration } from '../../lib/conversation/generation-clock.ts';
import { liveRate } from '../../lib/conversation/generation-rate.ts';
import { errorText } from '../../lib/error-text.ts';
import { messageId } from '../../lib/ids.ts';
import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { EngineEvent, PartDeltaEvent, UsageUpdatedEvent } from '../../lib/types/agent-event.ts';
import type { AgentMessage, AgentPart } from '../../lib/types/agent-message.ts';
import type { SessionStatus } from '../../lib/types/session.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { isRecord } from '../../lib/validation.ts';
import { isEngineEvent } from './cards.ts';
import type { Draft } from './drafts.ts';
import {
  hasPart,
  inOrder,
  mergeMessages,
  withDelta,
  withNewestPage,
  withPart,
  withStream,
  type LiveMessages,
  type LoggedTurn,
  type Messages,
} from './live-messages.ts';
import { sentenceOf } from './notices.ts';
import { asShown, deliver, outgoingMessage } from './outgoing-message.ts';
import { Store } from './store.ts';
import { isAtWork, type Threads } from './threads.ts';

export type ConversationLoad =
  | { state: 'loading' }
  | { state: 'ready'; hasOlder: boolean; hasNewer: boolean }
  | { state: 'failed'; message: string };

export interface Shown {
  messages: Messages;
  /** Older messages were just put in front: what the reader looks at must not move. */
  grewAtStart: boolean;
}

/** To a message, to the end when none is named, or to the next one up or down. */
export type Jump =
  | { to: string | null; by?: undefined; pages?: undefined }
  | { to?: undefined; by: 1 | -1; pages?: undefined }
  /** As much as is in view. */
  | { to?: undefined; by?: undefined; pages: 1 | -1 };

/** A line, and how far its beginning is above the view. */
export interface Place {
  id: string;
  above: number;
}

type SessionEvent = Extract<EngineEvent, { sessionId: string }>;

const PAGE = 40;
const BOTH_SIDES = 2 * PAGE;
const MOST_UNCLAIMED = 5_000;
const STREAM_PAGE = 100;

/** The messages of one open thread: what is stored, and what the running turn adds as it comes. */
export class Conversation {
  readonly load = new Store<ConversationLoad>({ state: 'loading' });
  readonly shown = new Store<Shown>({ messages: [], grewAtStart: false });
  /** Messages for the next turn. They join the conversation with it. */
  readonly next = new Store<Messages>([]);
  readonly status = new Store<SessionStatus | null>(null);
  readonly usage = new Store<UsageUpdatedEvent | null>(null);
  /** Why the last message, though kept, led to no turn. */
  readonly failure = new Store<string | null>(null);
  /** A message is on its way, and no turn has begun with it yet. */
  readonly isSending = new Store(false);
  /** The list of the person's messages is open. */
  readonly choosing = new Store(false);
  readonly jump = new Store<Jump | null>(null);
  /** Where its reader went to another page, unless that was at the end. */
  readonly place = new Store<Place | null>(null);
  readonly threadId: string;
  /** When the agent last gave a sign of life. */
  heardAt = 0;
  readonly #api: PageApi;
  readonly #threads: Threads;
  /** One piece of the conversation without gaps. */
  #stored: Messages = [];
  /** What follows that piece is not here: the reader went back to an old message. */
  #hasNewer = false;
  #live: LiveMessages = new Map();
  #frame = 0;
  #wasBusy = false;
  #session: string | undefined;
  /** What sessions that no thread has yet have said: one of them may turn out to be ours. */
  #unclaimed: SessionEvent[] = [];
  /** What has come while the turn so far is being read. */
  #early: PartDeltaEvent[] | undefined;
  /** How often the newest messages were asked for, and which of these questions has the newest answer that was taken. */
  #asked = 0;
  #answered = 0;
  readonly #sending = new Set<string>();
  /** The message that one on its way takes the place of. It stays until the other is taken, with all that followed it. */
  #replaced: string | undefined;
  /** When that one was sent. Until the thread has it, the log of the turn at work is that of the turn that goes. */
  #replacedAt = 0;
  readonly #clock = new GenerationClock();
  /** What the agent wrote to last. */
  #writing = '';

  constructor(api: PageApi, threads: Threads, threadId: string) {
    this.#api = api;
    this.#threads = threads;
    this.threadId = threadId;
  }

  /** Follows the thread until the returned function is called. */
  open(): () => void {
    this.#wasBusy = this.#isBusy();
    this.#session = this.#thread()?.sessionId;
    const stops = [
      this.#api.on('agent:event', (event) => {
        if (isEngineEvent(event)) this.#onEvent(event);
      }),
      this.#api.on('thread:messagesChanged', (_projectId, threadId) => {
        if (threadId === this.threadId) void this.#readNewest();
      }),
      this.#threads.all.subscribe(() => this.#onThreadChange()),
    ];
    void this.read();
    return () => {
      stops.forEach((stop) => stop());
      cancelAnimationFrame(this.#frame);
    };
  }

  async read(): Promise<void> {
    const thread = this.#thread();
    if (!thread) return;
    const asked = (this.#asked += 1);
    try {
      const [page, takeStream] = await Promise.all([
        this.#api.invoke('thread:loadMessages', thread.projectId, thread.id, undefined, PAGE),
        this.#isBusy() ? this.#readStream(thread) : undefined,
        this.#readStatus(thread),
      ]);
      if (this.#isNews(asked)) this.#stored = messagesOf(page.messages);
      takeStream?.();
      this.#take(this.#stored, page.hasOlder, false);
    } catch (error) {
      this.#early = undefined;
      this.load.set({ state: 'failed', message: sentenceOf(error) });
    }
  }

  /** Taken as it comes: what is told while the messages are still being read is newer. */
  async #readStatus({ projectId, id }: Thread): Promise<void> {
    const status = await this.#api.invoke('agent:getSessionStatus', projectId, id).catch(() => null);
    this.status.set(isStatus(status) ? status : null);
    this.heardAt = Math.max(this.heardAt, this.status.get()?.heardAt ?? 0);
  }

  isStored(id: string): boolean {
    return this.#stored.some((message) => message.id === id);
  }

  /** Brings a message into view, however far back it stands. */
  async goTo(id: string): Promise<void> {
    const thread = this.#thread();
    if (!thread) return;
    if (!this.shown.get().messages.some((message) => message.id === id)) {
      const page = await this.#api.invoke('thread:loadMessagesAround', thread.projectId, thread.id, id, BOTH_SIDES);
      if (page.messages.length === 0) throw new Error('This message is no longer there.');
      this.#take(messagesOf(page.messages), page.hasOlder, page.hasNewer);
    }
    this.jump.set({ to: id });
  }

  async goToEnd(): Promise<void> {
    if (this.#hasNewer) await this.read();
    this.jump.set({ to: null });
  }

  async readOlder(): Promise<void> {
    const thread = this.#thread();
    const first = this.#stored[0];
    if (!thread || !first) return;
    const page = await this.#api.invoke(
      'thread:loadMessages',
      thread.projectId,
      thread.id,
      { createdAt: first.createdAt, id: first.id },
      PAGE,
    );
    if (this.#stored[0]?.id === first.id)
      this.#take([...messagesOf(page.messages), ...this.#stored], page.hasOlder, this.#hasNewer, true);
  }

  async readNewer(): Promise<void> {
    const thread = this.#thread();
    const last = this.#stored.at(-1);
    if (!thread || !last) return;
    const page = await this.#api.invoke('thread:loadMessagesAround', thread.projectId, thread.id, last.id, BOTH_SIDES);
    if (this.#stored.at(-1)?.id !== last.id) return;
    this.#take(
      [...this.#stored, ...messagesOf(page.messages).filter((message) => inOrder(message, last) > 0)],
      this.#hasOlder(),
      page.hasNewer,
    );
    // What was written meanwhile joins at the end.
    if (!page.hasNewer) await this.#readNewest();
  }

  /** Shows the message at once; should it not be kept, it goes again and the failure is the caller's. */
  async send(draft: Draft, addressee: () => Promise<Thread>, id = messageId(), isNext = false): Promise<void> {
    const message = outgoingMessage(draft, id);
    if (draft.replaces) {
      this.#replaced = draft.replaces;
      this.#replacedAt = Date.now();
      this.#live = this.#unsent();
    }
    this.#live = new Map(this.#live).set(id, asShown(message, this.#thread(), isNext));
    this.#sending.add(id);
    this.isSending.set(true);
    this.failure.set(null);
    this.#show();
    void this.goToEnd();
    try {
      const thread = await addressee();
      const deliveredId = await deliver(this.#api, thread, message, isNext);
      // From here on the store has it, unless another message has taken its place.
      this.#sending.delete(id);
      if (draft.replaces) await this.#readNewest();
      // In another conversation it is another message, and here only a sign of it.
      if (deliveredId !== id) {
        await this.#readNewest();
        this.#forget(id);
      }
    } catch (error) {
      await this.#readNewest();
      if (draft.replaces) this.#replaced = undefined;
      this.#forget(id);
      const stored = this.#stored.find((each) => each.id === id);
      if (!stored) throw error;
      // One that was stopped says so itself.
      if (!stored.unread) this.failure.set(errorText(error) || null);
    } finally {
      this.#sending.delete(id);
      this.isSending.set(this.#sending.size > 0);
    }
  }

  /** Has the agent try again what failed. A turn that fails once more says so itself. */
  async retry(): Promise<void> {
    const thread = this.#thread();
    if (!thread) return;
    this.failure.set(null);
    // Another model may have been chosen a moment ago.
    await this.#threads.settled(thread.id);
    try {
      await this.#api.invoke('agent:retry', thread.projectId, thread.id);
    } catch (error) {
      if (this.#thread()?.status !== 'failed') throw error;
      this.failure.set(errorText(error) || null);
    }
  }

  /** Takes a message out of the conversation with everything after it. */
  async deleteFrom(id: string): Promise<void> {
    const thread = this.#thread();
    if (!thread) return;
    await this.#api.invoke('agent:deleteMessages', thread.projectId, thread.id, id, 'down');
    this.#live = this.#unsent();
    await (this.#hasNewer ? this.goToEnd() : this.#readNewest());
  }

  #onEvent(event: EngineEvent): void {
    if (!('sessionId' in event)) return;
    if (this.#isOurs(event)) this.#follow(event);
    else if (this.#isBusy() && this.#unclaimed.length < MOST_UNCLAIMED && !this.#isOfAnother(event.sessionId))
      this.#unclaimed.push(event);
  }

  /** How fast the answer is written, in tokens a second; nothing where that cannot be told. */
  rateAt(now: number): number | undefined {
    return liveRate(this.#clock.sample(this.#writing, now), this.#clock.charsPerToken);
  }

  #follow(event: SessionEvent): void {
    // That somebody writes to the agent is no word from it.
    if (!event.type.startsWith('steer.')) this.heardAt = Date.now();
    noteGeneration(this.#clock, event);
    if (event.type === 'message.part.delta') this.#writing = GenerationClock.key(event.sessionId, event.messageId);
    switch (event.type) {
      case 'message.part.updated':
        if (this.#isFurtherUp(event.part) || this.#isGoing(event.part)) return;
        // It holds the words before it.
        this.#early = this.#early?.filter(({ partId }) => partId !== event.part.id);
        this.#live = withPart(this.#live, event.part, this.#nextTime());
        return this.#showSoon();
      case 'message.part.delta':
        if (!hasPart(this.#live, event)) this.#early?.push(event);
        this.#live = withDelta(this.#live, event);
        return this.#showSoon();
      case 'usage.updated':
        return this.usage.set(event);
      case 'session.status':
        return this.status.set(event.status);
      case 'session.idle': {
        // It follows most failures, whose reason must stay.
        const state = this.status.get()?.state;
        return state === 'waiting' || state === 'error' ? undefined : this.status.set(null);
      }
      case 'session.error':
        if (event.issue) this.status.set({ state: 'error', issue: event.issue });
        return;
      case 'thread.error':
        return this.status.set({ state: 'error', issue: event.issue });
      case 'steer.discarded':
        this.#stored = this.#stored.filter((message) => message.id !== event.userMessageId);
        this.#forget(event.userMessageId);
        return this.#show();
      case 'message.completed':
        if (event.error) void this.#readNewest();
    }
  }

  /** The card of a pawn stands where that began, and changes however much has been said since. */
  #isFurtherUp(part: AgentPart): boolean {
    const began = part.type === 'subagent' && part.activity.pawn ? part.activity.time?.start : undefined;
    return began !== undefined && began < (this.#stored[0]?.createdAt ?? 0);
  }

  /** The card of an agent in the background may change while a message that takes its place as well is on its way. */
  #isGoing({ messageID }: AgentPart): boolean {
    return this.isStored(messageID) && !this.#staying().some(({ id }) => id === messageID);
  }

  /** What is stored and no message on its way takes the place of. */
  #staying(): Messages {
    const replaced = this.#stored.findIndex(({ id }) => id === this.#replaced);
    return replaced === -1 ? this.#stored : this.#stored.slice(0, replaced);
  }

  #isOurs(event: { sessionId: string; threadId?: string }): boolean {
    return event.threadId === this.threadId || event.sessionId === this.#thread()?.sessionId;
  }

  #isOfAnother(session: string): boolean {
    return this.#threads.all
      .get()
      .values()
      .some(({ sessionId }) => sessionId === session);
  }

  /** A session that is new to the thread has streamed before we knew of it; an ended turn is in the store. */
  #onThreadChange(): void {
    const thread = this.#thread();
    const busy = this.#isBusy();
    if (busy === this.#wasBusy && thread?.sessionId === this.#session) return;
    this.#wasBusy = busy;
    this.#session = thread?.sessionId;
    this.#writing = '';
    // It went on all the same, as from another window. How that ends is another matter.
    if (busy) this.failure.set(null);
    for (const event of this.#unclaimed.splice(0)) if (this.#isOurs(event)) this.#follow(event);
    if (busy && thread)
      void this.#readStream(thread).then((takeStream) => {
        takeStream();
        this.#show();
      });
    else void this.#readNewest();
  }

  async #readNewest(): Promise<void> {
    const thread = this.#thread();
    if (!thread || this.#hasNewer) return;
    const asked = (this.#asked += 1);
    const taken = [...this.#live.values()].filter(({ id, role }) => role === 'user' && !this.#sending.has(id));
    const page = await this.#loadNewest(thread).catch(() => null);
    if (!page || this.#hasNewer || !this.#isNews(asked)) return;
    const { messages } = page;
    // What has changed further up, as the card of a pawn that ended, is in no newest page.
    const told = new Map([...this.#live].filter(([id]) => this.isStored(id)));
    this.#stored = withNewestPage(mergeMessages(this.#stored, told), messages, page.hasOlder);
    // What the thread had taken is in the store now, or gone from there.
    for (const { id } of taken) this.#forget(id);
    if (!this.#isBusy()) {
      // The end of an answer may still be missing there. What it has is its own: another window may take it out again.
      const isWhole = messages.at(-1)?.role === 'assistant';
      const kept = new Set(messages.map(({ id }) => id));
      this.#live = new Map([...this.#live].filter(([id]) => this.#sending.has(id) || !(isWhole || kept.has(id))));
    }
    this.#show();
  }

  /** So many of them that they join what is known: a long turn is stored at its end, all at once. */
  async #loadNewest({ projectId, id }: Thread): Promise<{ messages: Messages; hasOlder: boolean }> {
    const stored = new Set(this.#stored.map((message) => message.id));
    const unstored = [...this.#live.values()].filter((message) => !stored.has(message.id));
    const begunAt = Math.min(...unstored.map(({ createdAt }) => createdAt));
    const known = this.#stored.findLast(({ createdAt }) => createdAt < begunAt);
    const load = async (before?: AgentMessage): Promise<{ messages: Messages; hasOlder: boolean }> => {
      const position = before && { createdAt: before.createdAt, id: before.id };
      const { messages, hasOlder } = await this.#api.invoke('thread:loadMessages', projectId, id, position, PAGE);
      return { messages: messagesOf(messages), hasOlder };
    };
    let newest = await load();
    let [first] = newest.messages;
    while (newest.hasOlder && first && known && inOrder(known, first) < 0) {
      const older = await load(first);
      [first] = older.messages;
      if (first) newest = { messages: [...older.messages, ...newest.messages], hasOlder: older.hasOlder };
    }
    return newest;
  }

  /** An answer that was overtaken on its way may hold what is gone by now. */
  #isNews(asked: number): boolean {
    if (asked < this.#answered) return false;
    this.#answered = asked;
    return true;
  }

  /**
   * What the agent has done so far, for a page that comes late: the store has it at the end, also what was before a
   * steer. It is taken once the stored messages are here, which tell its place.
   */
  async #readStream(thread: Thread): Promise<() => void> {
    this.#early ??= [];
    const read = (query: object): Promise<unknown> =>
      this.#api
        .invoke('thread:loadStreamParts', thread.projectId, thread.id, { limit: STREAM_PAGE, ...query })
        .catch(() => null);
    const [steered, newest] = await Promise.all([read({ completedTurns: true }), read({})]);
    const turns = isRecord(steered) && Array.isArray(steered.turns) ? steered.turns.filter(isRecord) : [];
    const [running, ...before] = await Promise.all([
      isRecord(newest) ? wholeTurn(newest, read) : undefined,
      ...turns.map((turn) => wholeTurn(turn, (query) => read({ ...query, turnEndTs: turn.endTs }))),
    ]);
    return () => {
      const logged = [
        ...before.flatMap((turn) => (turn ? this.#loggedTurn(turn, turn.startTs) : [])),
        ...(running ? this.#loggedTurn(running, running.turnStartTs) : []),
      ];
      this.#live = (this.#early ?? []).reduce(withDelta, withStream(this.#live, logged));
      this.#early = undefined;
    };
  }

  /** A turn that broke off and goes on has answers in the store, which stand before what it says now. */
  #loggedTurn(turn: Record<string, unknown>, startedAt: unknown): LoggedTurn[] {
    if (typeof startedAt === 'number' && startedAt < this.#replacedAt) return [];
    const answered = this.#stored.findLast(({ role, inlineArtifact }) => role === 'assistant' && !inlineArtifact);
    const after = typeof startedAt === 'number' ? Math.max(startedAt, answered?.createdAt ?? 0) : this.#nextTime();
    const begunAt = isRecord(turn.begunAt) ? turn.begunAt : {};
    return [{ parts: [...partsOf(turn.todoParts), ...partsOf(turn.parts)], after, begunAt }];
  }

  /** What is on its way stands on the page and nowhere else yet. */
  #unsent(): LiveMessages {
    return new Map([...this.#live].filter(([id]) => this.#sending.has(id)));
  }

  #forget(id: string): void {
    if (!this.#live.has(id)) return;
    const live = new Map(this.#live);
    live.delete(id);
    this.#live = live;
    this.#show();
  }

  /** Streams come in many small pieces; the page changes once a frame. */
  #showSoon(): void {
    this.#frame ||= requestAnimationFrame(() => this.#show());
  }

  #take(stored: Messages, hasOlder: boolean, hasNewer: boolean, grewAtStart = false): void {
    this.#stored = stored;
    this.#hasNewer = hasNewer;
    this.#show(grewAtStart);
    this.load.set({ state: 'ready', hasOlder, hasNewer });
  }

  #show(grewAtStart = false): void {
    cancelAnimationFrame(this.#frame);
    this.#frame = 0;
    const messages = this.#hasNewer ? this.#stored : mergeMessages(this.#staying(), this.#live);
    const next = messages.filter(({ unread }) => unread === 'turn');
    if (next.length || this.next.get().length) this.next.set(next);
    this.shown.set({ messages: next.length ? messages.filter((each) => !next.includes(each)) : messages, grewAtStart });
  }

  #hasOlder(): boolean {
    const load = this.load.get();
    return load.state === 'ready' && load.hasOlder;
  }

  /** A live message stands after everything that was there when it began. */
  #nextTime(): number {
    const last = this.shown.get().messages.at(-1);
    return Math.max(Date.now(), (last?.createdAt ?? 0) + 1);
  }

  #thread(): Thread | undefined {
    return this.#threads.get(this.threadId);
  }

  #isBusy(): boolean {
    return isAtWork(this.#thread());
  }
}

function isStatus(value: unknown): value is SessionStatus {
  return isRecord(value) && typeof value.state === 'string';
}

function messagesOf(value: readonly unknown[]): AgentMessage[] {
  return value.filter(
    (message): message is AgentMessage =>
      isRecord(message) && typeof message.id === 'string' && Array.isArray(message.parts),
  );
}

/** A long turn is read in pieces, from its end. */
async function wholeTurn(
  newest: Record<string, unknown>,
  read: (query: object) => Promise<unknown>,
): Promise<Record<string, unknown>> {
  let turn = newest;
  while (turn.hasOlder === true) {
    const parts = partsOf(turn.parts);
    const older = await read({ beforeId: parts[0]?.id });
    // Another turn has begun meanwhile.
    if (!isRecord(older) || !(Number(older.start) < Number(turn.start))) break;
    turn = {
      ...turn,
      start: older.start,
      hasOlder: older.hasOlder,
      parts: [...partsOf(older.parts), ...parts],
      begunAt: { ...Object(turn.begunAt), ...Object(older.begunAt) },
    };
  }
  return turn;
}

function partsOf(value: unknown): AgentPart[] {
  return Array.isArray(value)
    ? value.filter(
        (part): part is AgentPart =>
          isRecord(part) && typeof part.type === 'string' && typeof part.messageID === 'string',
      )
    : [];
}
