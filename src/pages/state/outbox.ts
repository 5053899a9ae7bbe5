import { messageId } from '../../lib/ids.ts';
import type { ThreadResourceGate } from '../../lib/types/admission.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { parseRecord } from '../../lib/formats/parse-json.ts';
import { isRecord } from '../../lib/validation.ts';
import { isThreadBusyStatus } from '../../lib/workspace/thread-status.ts';
import { Conversation } from './conversation.ts';
import { isEmpty, joined, parseDraft, type Draft } from './drafts.ts';
import type { FilePlace } from './file-place.ts';
import { takesNoWords } from './outgoing-message.ts';
import { withMarksBurned } from './picture-marks.ts';
import { saysTheSame } from './says-the-same.ts';
import { Store } from './store.ts';
import type { Workspace } from './workspace.ts';

const LOOK_MS = 5_000;
/** A key that is held down sends its second press after two thirds of a second. */
const SECOND_PRESS_MS = 1_000;
/** The notice of a thread's message that was not sent, until one is. */
const NOT_SENT = 'not sent';

/** Begins the keys of what is kept of a message that waits for room. Behind it stands its thread. */
const HELD = 'held-message/';

/** A message on its way. */
interface Sending {
  id: string;
  /** Whether its agent has it, or at least the conversation. */
  taken: Promise<boolean>;
}

interface Press {
  at: number;
  /** What stood in the composer. */
  text: string;
}

/** One that takes the place of an earlier message ends what followed that, and one that names tasks goes to their workers at once. */
const canWait = ({ replaces, references = [], ...draft }: Draft): boolean =>
  !isEmpty(draft) && !replaces && !references.some(({ kind }) => kind === 'task');

const placeOf = ({ projectId, id }: Thread): FilePlace => ({ projectId, threadId: id });

export const canSendNext = ({ status }: Thread, draft: Draft): boolean => isThreadBusyStatus(status) && canWait(draft);

/** Sends what stands in a composer. What finds no room on its machine stays there, and is sent once there is some. */
export class Outbox {
  /** By thread: why its message waits. */
  readonly held = new Store<ReadonlyMap<string, ThreadResourceGate>>(new Map());
  readonly #workspace: Workspace;
  /** By thread: its newest message on the way. The first may open the turn that the next ones join. */
  readonly #sending = new Map<string, Sending>();
  /** By thread: words that have been pasted and are still to come. */
  readonly #pastes = new Map<string, Promise<void>>();
  /** By thread: what is still on its way into its message. Answers whether it came. */
  readonly #additions = new Map<string, Promise<boolean>>();
  /** By thread: the last wish to send its message, which may have to wait. */
  readonly #presses = new Map<string, Press>();
  /** By thread: what came back to the composer as a message left it, and when that was, or a later press meant the message. */
  readonly #returned = new Map<string, { draft: Draft; at: number }>();
  /** By thread, when the person last stopped it. */
  readonly #stops = new Map<string, number>();
  #isLooking = false;

  constructor(workspace: Workspace) {
    this.#workspace = workspace;
  }

  /** A message that is sent meanwhile means what is pasted as well. */
  waitForPaste(threadId: string, paste: Promise<void>): void {
    this.#pastes.set(threadId, paste);
    void paste.then(() => {
      if (this.#pastes.get(threadId) === paste) this.#pastes.delete(threadId);
    });
  }

  /** A message that is sent meanwhile waits for it, and stays where it is should that fail. */
  waitFor(threadId: string, addition: Promise<boolean>): void {
    const before = this.#additions.get(threadId);
    const all = Promise.all([before, addition]).then((came) => !came.includes(false));
    this.#additions.set(threadId, all);
    void all.then(() => {
      if (this.#additions.get(threadId) === all) this.#additions.delete(threadId);
    });
  }

  /** Whether what was pasted or dropped is still on its way into the thread's message. */
  awaits(threadId: string): boolean {
    return this.#pastes.has(threadId) || this.#additions.has(threadId);
  }

  /** The next message leaves the running turn alone, as does any that this would not take. */
  async send(thread: Thread, isNext = false): Promise<void> {
    const { drafts, features, notices } = this.#workspace;
    const at = Date.now();
    const paste = this.#pastes.get(thread.id);
    if (paste) await paste;
    const { text } = drafts.of(thread).get();
    const press = { at, text };
    this.#presses.set(thread.id, press);
    // The next one may have come meanwhile.
    for (let came = this.#additions.get(thread.id); came; came = this.#additions.get(thread.id))
      if (!(await came)) return;
    if (!this.#isMeant(thread, press)) return;
    const holds = features.all.flatMap(({ holdMessage }) => holdMessage?.(this.#workspace, thread, text) || []);
    if (holds.length > 0 && ((await Promise.all(holds)).includes(true) || !this.#isMeant(thread, press))) return;
    const id = messageId();
    const draft = drafts.letGo(thread, id);
    this.#returned.set(thread.id, { draft: drafts.of(thread).get(), at: Date.now() });
    const waits = isNext || (takesNoWords(thread) && canWait(draft));
    const sent = { id, taken: this.#deliver(thread, id, draft, waits, this.#sending.get(thread.id)) };
    this.#sending.set(thread.id, sent);
    const isTaken = await sent.taken;
    drafts.settle(thread.id, id);
    if (isTaken && waits) notices.say('Your message waits for the end of this turn.', 'next message');
    if (isTaken)
      for (const { messageSent } of this.#workspace.features.all)
        messageSent?.(this.#workspace, thread, draft.text.trim());
    if (this.#sending.get(thread.id) === sent) this.#sending.delete(thread.id);
  }

  /** Whoever writes on while the message waits sends it when it is ready. It may have been sent meanwhile, too. */
  #isMeant(thread: Thread, press: Press): boolean {
    const { drafts, notices } = this.#workspace;
    const now = drafts.of(thread).get();
    const text = now.text.trim();
    if (this.#presses.get(thread.id) !== press || isEmpty({ ...now, text })) return false;
    if (this.#isSecondPress(thread.id, now, press.at)) return false;
    if (text === press.text.trim()) return true;
    const message = 'What your message waited for is there. Send it when it is ready.';
    notices.in(placeOf(thread)).add({ kind: 'info', message });
    return false;
  }

  /** It was meant for the message before, and not for unfinished words that have taken its place. */
  #isSecondPress(threadId: string, draft: Draft, pressedAt: number): boolean {
    const returned = this.#returned.get(threadId);
    if (!returned || pressedAt - returned.at > SECOND_PRESS_MS || !saysTheSame(draft, returned.draft)) return false;
    returned.at = Math.max(returned.at, pressedAt);
    return true;
  }

  /** Sends an earlier message once more, in its own place. What stands in the composer stays there. Answers whether it was taken. */
  async sendAgain(thread: Thread, draft: Draft): Promise<boolean> {
    const { drafts, notices } = this.#workspace;
    const id = messageId();
    drafts.keepOnWay(thread, id, draft);
    const isTaken = await notices
      .in(placeOf(thread))
      .succeeds(
        () => this.#conversationOf(thread.id).send(draft, () => this.#workspace.requireModel(thread), id),
        NOT_SENT,
      );
    drafts.settle(thread.id, id);
    return isTaken;
  }

  /** Whether the newest message that left the thread's composer is taken; otherwise it is back there. */
  async isTaken(threadId: string): Promise<boolean> {
    return (await this.#sending.get(threadId)?.taken) ?? true;
  }

  /**
   * Whether a message can go out behind this one. An agent may take minutes to answer, and the window may be closed by
   * then: it is enough that the conversation has the message.
   */
  async #canFollow({ projectId, id: threadId }: Thread, { id, taken }: Sending): Promise<boolean> {
    const { api } = this.#workspace;
    const { promise: isStored, resolve } = Promise.withResolvers<true>();
    const look = async (): Promise<void> => {
      const page = await api.invoke('thread:loadMessagesAround', projectId, threadId, id, 1).catch(() => undefined);
      if (page?.messages.some((message) => isRecord(message) && message.id === id)) resolve(true);
    };
    const unfollow = api.on('thread:messagesChanged', (_projectId, changed) => {
      if (changed === threadId) void look();
    });
    void look();
    return Promise.race([taken, isStored]).finally(unfollow);
  }

  /** Answers whether the message was taken. */
  async #deliver(
    thread: Thread,
    id: string,
    draft: Draft,
    isNext: boolean,
    earlier: Sending | undefined,
  ): Promise<boolean> {
    const { api, drafts, threads } = this.#workspace;
    const notices = this.#workspace.notices.in(placeOf(thread));
    const sentAt = Date.now();
    const begunAt = drafts.begunAt(thread);
    const next = drafts.of(thread).get();
    const follows = earlier ? this.#canFollow(thread, earlier) : Promise.resolve(true);
    try {
      const isMarked = draft.files.some(({ marks }) => marks?.length);
      const files = isMarked ? await withMarksBurned(api, thread, draft.files) : draft.files;
      await this.#conversationOf(thread.id).send(
        { ...draft, files, text: draft.text.trim(), begunAt },
        async () => {
          if (!(await follows)) throw new Error('The message before this one was not sent.');
          return this.#workspace.requireModel(threads.get(thread.id) ?? thread);
        },
        id,
        isNext,
      );
      notices.dismiss(NOT_SENT);
      return true;
    } catch (error) {
      if (!(await follows)) {
        // It stands behind the one before, and waits or goes with it.
        const gate = this.held.get().get(thread.id);
        const now = drafts.of(thread).get();
        drafts.change(thread, { ...now, ...joined(now, draft) }, begunAt);
        if (gate) this.#hold(thread, gate);
        return false;
      }
      const gate = await this.#gateOf(thread);
      // What was not taken goes back to where it was written, in front of anything new that stands there.
      const now = drafts.of(thread).get();
      const isBack = now === next;
      drafts.change(thread, isBack ? draft : { ...now, ...joined(draft, now) }, begunAt);
      const isStopped = (this.#stops.get(thread.id) ?? 0) >= sentAt;
      if (gate?.wait && isBack && !isStopped) this.#hold(thread, gate);
      else notices.fail(error, NOT_SENT);
      // Where it is gone, the way to find it stands above the message.
      void this.#workspace.projects.lookForFolders();
      return false;
    }
  }

  /** What waited for room as the app ended goes on waiting, if it stands in its composer as it did then. */
  resume(): void {
    const { drafts, keptTexts, threads } = this.#workspace;
    for (const key of keptTexts.keysFrom(HELD)) {
      const thread = threads.get(key.slice(HELD.length));
      const { draft, gate } = parseRecord(keptTexts.get(key) ?? '') ?? {};
      if (thread && isRecord(gate) && saysTheSame(drafts.of(thread).get(), parseDraft(String(draft))))
        this.#hold(thread, gate as unknown as ThreadResourceGate);
      else keptTexts.forget(key);
    }
  }

  /** The message stays where it is and is no longer sent by itself. */
  release(threadId: string): void {
    if (!this.held.get().has(threadId)) return;
    this.#workspace.keptTexts.forget(HELD + threadId);
    this.held.update((held) => new Map([...held].filter(([id]) => id !== threadId)));
  }

  /** The same for one that is on its way, and may find no room. */
  stop(threadId: string): void {
    this.#stops.set(threadId, Date.now());
    this.release(threadId);
  }

  /** It goes out by itself only as it is now. Whoever writes on, in another window too, sends it when it is ready. */
  #hold(thread: Thread, gate: ThreadResourceGate): void {
    const { drafts, keptTexts } = this.#workspace;
    this.held.update((held) => new Map(held).set(thread.id, gate));
    const draft = JSON.stringify(drafts.of(thread).get());
    keptTexts.keep(HELD + thread.id, () => JSON.stringify({ draft, gate }));
    const unfollow = drafts.of(thread).subscribe(() => {
      unfollow();
      this.release(thread.id);
    });
    if (!this.#isLooking) this.#lookSoon();
  }

  #lookSoon(): void {
    this.#isLooking = this.held.get().size > 0;
    if (this.#isLooking) setTimeout(() => void this.#look(), LOOK_MS);
  }

  /** One after the other: the first message may take the room that there is. */
  async #look(): Promise<void> {
    for (const id of this.held.get().keys()) {
      const thread = this.#workspace.threads.get(id);
      const gate = thread && (await this.#gateOf(thread));
      if (gate && !gate.wait) await this.#workspace.drafts.catchUp(thread);
      if (!this.held.get().has(id)) continue;
      if (!thread) this.release(id);
      else if (gate?.wait) this.held.update((held) => new Map(held).set(id, gate));
      else if (gate) await this.send(thread);
    }
    this.#lookSoon();
  }

  #gateOf(thread: Thread): Promise<ThreadResourceGate | null> {
    return this.#workspace.api.invoke('system:threadResourceGate', thread.projectId, thread.id).catch(() => null);
  }

  /** The reader may have turned to another thread meanwhile. */
  #conversationOf(threadId: string): Conversation {
    const { api, threads, open } = this.#workspace;
    const shown = open.get();
    return shown?.threadId === threadId ? shown.conversation : new Conversation(api, threads, threadId);
  }
}
