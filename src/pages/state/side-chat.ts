/*
 * Holds a temporary conversation beside a thread and publishes its messages, busy state and
 * permission requests through stores. A question appears at once as a live message, engine events
 * extend the live messages, and the conversation loaded after the answer replaces them. Events are
 * matched by a session id that is only learned by polling, so those that come earlier are held
 * back and replayed. The subscription made in the constructor lasts until `close`.
 */
import { messageId } from '../../lib/ids.ts';
import type { PageApi } from '../../lib/ipc/page-api.ts';
import type { EngineEvent, PermissionRequest } from '../../lib/types/agent-event.ts';
import type { AgentMessage } from '../../lib/types/agent-message.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { isEngineEvent, readPermissions } from './cards.ts';
import { mergeMessages, withDelta, withPart, type LiveMessages, type Messages } from './live-messages.ts';
import type { Notices } from './notices.ts';
import { Store } from './store.ts';

const LOOK_MS = 150;
const MOST_CONTEXT = 12_000;

/** Quick questions beside a thread. They interrupt nobody, and go when the app ends, unless they become a thread of their own. */
export class SideChat {
  readonly id = `side-${crypto.randomUUID()}`;
  readonly messages = new Store<Messages>([]);
  readonly busy = new Store(false);
  readonly permissions = new Store<readonly PermissionRequest[]>([]);
  readonly #api: PageApi;
  readonly #notices: Notices;
  readonly #thread: () => Thread | undefined;
  readonly #stop: () => void;
  #kept: Messages = [];
  #live: LiveMessages = new Map();
  #session: string | undefined;
  /** Events of sessions that may turn out to be this one's. */
  #unclaimed: EngineEvent[] = [];
  #frame = 0;

  constructor(api: PageApi, notices: Notices, thread: () => Thread | undefined) {
    this.#api = api;
    this.#notices = notices;
    this.#thread = thread;
    this.#stop = api.on('agent:event', event => { if (isEngineEvent(event)) this.#onEvent(event); });
  }

  async send(text: string, beside: readonly AgentMessage[]): Promise<boolean> {
    const thread = this.#thread();
    if (!thread || this.busy.get()) return false;
    const id = messageId();
    // Once a conversation has been loaded, later questions go without the thread's last words.
    const context = this.#kept.length ? undefined : contextOf(thread, beside);
    // The question is shown before the app answers, under the same id that goes out with the
    // prompt.
    this.#live = new Map(this.#live).set(id, { id, role: 'user', origin: 'user', createdAt: Date.now(), parts: [{ type: 'text', id: `${id}-text`, messageID: id, text }] });
    this.busy.set(true);
    this.#show();
    // Not awaited, because it has to look for the session while the prompt runs. `busy` must be
    // true by now, or its loop would end at once.
    void this.#findSession();
    const answer = await this.#notices.attempt(() => this.#api.invoke('agent:sendTemporaryPrompt', thread.projectId, thread.id, this.id, thread.settings ?? {}, text, [], [], context, id));
    this.busy.set(false);
    const conversation = await this.#api.invoke('agent:loadTemporaryConversation', this.id).catch(() => []);
    if (conversation.length) this.#kept = conversation;
    // An answer without a loadable conversation leaves the live messages as the only record. With
    // neither, the question shown above is withdrawn.
    if (conversation.length || !answer) this.#live = new Map();
    this.#show();
    return answer !== undefined || conversation.length > 0;
  }

  async abort(): Promise<void> {
    const thread = this.#thread();
    if (thread) await this.#notices.attempt(() => this.#api.invoke('agent:abortTemporaryChat', thread.projectId, thread.id, this.id));
  }

  async toThread(): Promise<Thread | undefined> {
    const thread = this.#thread();
    return thread && this.#notices.attempt(() => this.#api.invoke('temporary-chat:convertToThread', thread.projectId, thread.id, this.id, thread.settings ?? {}));
  }

  close(): void {
    this.#stop();
    cancelAnimationFrame(this.#frame);
    void this.#api.invoke('agent:closeTemporaryChat', this.id).catch(() => undefined);
  }

  /** The session is there a moment after the first question; what it has said by then is not lost. */
  async #findSession(): Promise<void> {
    while (this.busy.get()) {
      const found = await this.#api.invoke('agent:touchTemporaryChat', this.id).catch(() => null);
      if (found?.active) {
        this.#session = found.sessionId;
        // The session id must be set first: without it `#onEvent` would put each event back on the
        // list.
        for (const event of this.#unclaimed.splice(0)) this.#onEvent(event);
        return this.#readPermissions();
      }
      await new Promise(resolve => setTimeout(resolve, LOOK_MS));
    }
    // The answer ended before a session was found, so the next question starts with nothing held
    // back.
    this.#unclaimed = [];
  }

  #onEvent(event: EngineEvent): void {
    if (!('sessionId' in event)) return;
    if (event.sessionId !== this.#session) {
      // Once the session is known, events of other sessions are dropped instead of kept.
      if (this.busy.get() && !this.#session) this.#unclaimed.push(event);
      return;
    }
    if (event.type === 'permission.asked' || event.type === 'permission.replied') void this.#readPermissions();
    if (event.type === 'message.part.updated') this.#live = withPart(this.#live, event.part, Date.now());
    else if (event.type === 'message.part.delta') this.#live = withDelta(this.#live, event);
    else return;
    // However many deltas arrive before the next frame, one redraw is pending; `#show` sets the
    // number back to 0 so that the next event can ask again.
    this.#frame ||= requestAnimationFrame(() => this.#show());
  }

  async #readPermissions(): Promise<void> {
    const thread = this.#thread();
    if (thread) this.permissions.set(readPermissions(await this.#api.invoke('agent:listPermissions', thread.projectId, this.id).catch(() => [])));
  }

  #show(): void {
    cancelAnimationFrame(this.#frame);
    this.#frame = 0;
    this.messages.set(mergeMessages(this.#kept, this.#live));
  }
}

/** What the thread spoke of last, so that "it" and "that" can be asked about. */
function contextOf(thread: Thread, messages: readonly AgentMessage[]): string | undefined {
  // Without a question by the user this is -1, which becomes 0 below, so all messages are used.
  const asked = messages.findLastIndex(message => message.role === 'user' && message.origin === 'user');
  const lines = messages.slice(Math.max(asked, 0)).flatMap(message => message.parts.flatMap(part => (part.type === 'text' && part.text.trim() ? [`${message.role === 'user' ? 'User' : 'Agent'}: ${part.text.trim()}`] : [])));
  // The cut keeps the end: of 15,000 characters the first 3,000 go.
  return lines.length ? `This is a side question beside the conversation "${thread.title}". It spoke of this last:\n\n${lines.join('\n\n').slice(-MOST_CONTEXT)}` : undefined;
}
