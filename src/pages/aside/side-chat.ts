import { messageId } from '../../lib/ids.ts';
import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { EngineEvent } from '../../lib/types/agent-event.ts';
import type { Thread, ThreadSettings } from '../../lib/types/thread.ts';
import { isEngineEvent, readPermissions, readQuestionCards, type WaitingCard } from '../state/cards.ts';
import { mergeMessages, withDelta, withPart, type LiveMessages, type Messages } from '../state/live-messages.ts';
import type { Notices } from '../state/notices.ts';
import { Store } from '../state/store.ts';

const LOOK_MS = 150;
const LOOK_AGAIN_MS = 1_000;
const MOST_UNCLAIMED = 2_000;
/** The engine ends one that nobody has looked at for an hour. */
const TOUCH_MS = 20 * 60_000;
const CARD_EVENTS: ReadonlySet<string> = new Set([
  'card.deadline',
  'permission.asked',
  'permission.replied',
  'question.asked',
  'question.resolved',
]);

/** Quick questions beside a thread. They interrupt nobody, and go with the window, unless they become a thread of their own. */
export class SideChat {
  readonly id = `side-${crypto.randomUUID()}`;
  readonly messages = new Store<Messages>([]);
  readonly busy = new Store(false);
  readonly cards = new Store<readonly WaitingCard[]>([]);
  /** Who answers here; the thread's own choice while this is none. */
  readonly settings = new Store<ThreadSettings | null>(null);
  /** The next question, while somebody writes it. */
  readonly typed = new Store('');
  /** The questions whose answer the user has stopped. */
  readonly stopped = new Set<string>();
  readonly #api: PageApi;
  readonly #notices: Notices;
  readonly #thread: () => Thread | undefined;
  readonly #stop: () => void;
  readonly #touching: ReturnType<typeof setInterval>;
  #kept: Messages = [];
  #live: LiveMessages = new Map();
  #session: string | undefined;
  /** The newest question. */
  #asked = '';
  #isMoving = false;
  /** Events of sessions that may turn out to be this one's. */
  #unclaimed: EngineEvent[] = [];
  #frame = 0;

  constructor(api: PageApi, notices: Notices, thread: () => Thread | undefined) {
    this.#api = api;
    this.#notices = notices;
    this.#thread = thread;
    this.#touching = setInterval(() => {
      if (this.#session) void api.invoke('agent:touchTemporaryChat', this.id).catch(() => undefined);
    }, TOUCH_MS);
    this.#stop = api.on('agent:event', (event) => {
      if (isEngineEvent(event)) this.#onEvent(event);
    });
  }

  /** Asks what is typed. A question that the chat doesn't hold in the end is there again, before what was typed since. */
  async ask(): Promise<void> {
    const question = this.typed.get().trim();
    if (!question || this.busy.get()) return;
    this.typed.set('');
    if (!(await this.#send(question))) this.typed.update((since) => [question, since].filter(Boolean).join('\n\n'));
  }

  async #send(text: string): Promise<boolean> {
    const thread = this.#thread();
    if (!thread) return false;
    const id = messageId();
    this.#live = new Map(this.#live).set(id, {
      id,
      role: 'user',
      origin: 'user',
      createdAt: Date.now(),
      parts: [{ type: 'text', id: `${id}-text`, messageID: id, text }],
    });
    this.busy.set(true);
    this.#show();
    this.#asked = id;
    void this.#findSession(id);
    const answer = await this.#notices.attempt(
      () =>
        this.#api
          .invoke(
            'agent:sendTemporaryPrompt',
            thread.projectId,
            thread.id,
            this.id,
            this.#settingsOf(thread),
            text,
            [],
            [],
            undefined,
            id,
          )
          .catch((error: unknown) => {
            if (!this.stopped.has(id)) throw error;
          }),
      `side question ${thread.id}`,
    );
    this.busy.set(false);
    this.cards.set([]);
    const conversation = await this.#api.invoke('agent:loadTemporaryConversation', this.id).catch(() => []);
    if (conversation.length) this.#kept = conversation;
    if (conversation.length || !answer) this.#live = new Map();
    this.#show();
    return answer !== undefined || conversation.some((message) => message.id === id);
  }

  async abort(): Promise<void> {
    const thread = this.#thread();
    this.stopped.add(this.#asked);
    if (thread)
      await this.#notices.attempt(() =>
        this.#api.invoke('agent:abortTemporaryChat', thread.projectId, thread.id, this.id),
      );
  }

  /** A thread of its own, or one that belongs to the conversation it was opened from. */
  async toThread(kind: 'own' | 'attached'): Promise<Thread | undefined> {
    const thread = this.#thread();
    // A double click makes no second one.
    if (!thread || this.#isMoving) return undefined;
    this.#isMoving = true;
    const made = await this.#notices.attempt(() =>
      this.#api.invoke(
        kind === 'own' ? 'temporary-chat:convertToThread' : 'temporary-chat:attachToThread',
        thread.projectId,
        thread.id,
        this.id,
        this.#settingsOf(thread),
      ),
    );
    this.#isMoving = false;
    return made;
  }

  /** Takes a message out with everything after it. */
  async deleteFrom(messageId: string): Promise<void> {
    const thread = this.#thread();
    const kept =
      thread &&
      (await this.#notices.attempt(() =>
        this.#api.invoke('agent:deleteTemporaryMessages', thread.projectId, thread.id, this.id, messageId, 'down'),
      ));
    if (!kept) return;
    this.#kept = kept;
    this.#session = undefined;
    this.#show();
  }

  close(): void {
    this.#stop();
    clearInterval(this.#touching);
    cancelAnimationFrame(this.#frame);
    void this.#api.invoke('agent:closeTemporaryChat', this.id).catch(() => undefined);
  }

  /** The session is there a moment after the first question, and another model gets a new one; what it has said by then is not lost. */
  async #findSession(asked: string): Promise<void> {
    while (this.busy.get() && this.#asked === asked) {
      const found = await this.#api.invoke('agent:touchTemporaryChat', this.id).catch(() => null);
      if (found?.active && found.sessionId !== this.#session) {
        this.#session = found.sessionId;
        for (const event of this.#unclaimed.splice(0)) this.#onEvent(event);
        void this.#readCards();
      }
      await new Promise((resolve) => setTimeout(resolve, this.#session ? LOOK_AGAIN_MS : LOOK_MS));
    }
    if (!this.busy.get()) this.#unclaimed = [];
  }

  #onEvent(event: EngineEvent): void {
    if (!('sessionId' in event)) return;
    if (event.sessionId !== this.#session) {
      if (!this.busy.get()) return;
      this.#unclaimed.push(event);
      if (this.#unclaimed.length > MOST_UNCLAIMED) this.#unclaimed.shift();
      return;
    }
    if (CARD_EVENTS.has(event.type)) void this.#readCards();
    if (event.type === 'message.part.updated') this.#live = withPart(this.#live, event.part, Date.now());
    else if (event.type === 'message.part.delta') this.#live = withDelta(this.#live, event);
    else return;
    this.#frame ||= requestAnimationFrame(() => this.#show());
  }

  async #readCards(): Promise<void> {
    const thread = this.#thread();
    if (!thread) return;
    const [permissions, questions] = await Promise.all([
      this.#api.invoke('agent:listPermissions', thread.projectId, this.id).catch(() => []),
      this.#api.invoke('agent:listQuestions', thread.projectId, this.id).catch(() => []),
    ]);
    if (!this.busy.get()) return;
    this.cards.set([
      ...readPermissions(permissions).map((request): WaitingCard => ({ kind: 'permission', id: request.id, request })),
      ...readQuestionCards(questions).map((request): WaitingCard => ({
        kind: 'question',
        id: request.requestId,
        request,
      })),
    ]);
  }

  #settingsOf(thread: Thread): ThreadSettings {
    return this.settings.get() ?? thread.settings ?? {};
  }

  #show(): void {
    cancelAnimationFrame(this.#frame);
    this.#frame = 0;
    this.messages.set(mergeMessages(this.#kept, this.#live));
  }
}
