import type { AgentMessage } from '../../lib/types/agent-message.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { goesOnAfterStart } from '../../lib/workspace/thread-needs.ts';
import { draftOf } from '../conversation/draft-of.ts';
import { askOf } from '../conversation/turns.ts';
import type { Workspace } from './workspace.ts';

/** What can be done with a message that no agent has read. The conversation says which these are. */
export class UnreadMessages {
  readonly #workspace: Workspace;
  readonly #goingBack = new Set<string>();
  #isGivingBack = false;

  constructor(workspace: Workspace) {
    this.#workspace = workspace;
    let unfollow: (() => void) | undefined;
    workspace.open.subscribe(() => {
      unfollow?.();
      unfollow = workspace.open.get()?.conversation.next.subscribe(() => void this.#giveBack());
    });
    workspace.threads.all.subscribe(() => void this.#giveBack());
  }

  async send({ projectId, id }: Thread, message: AgentMessage): Promise<void> {
    const { api, notices } = this.#workspace;
    await notices.attempt(() => api.invoke('agent:sendUnread', projectId, id, message.id));
  }

  /** The words go back to where they were written, in front of what stands there now. */
  async takeBack(thread: Thread, message: AgentMessage): Promise<void> {
    const { composer, navigation, notices } = this.#workspace;
    const hasGoneOn = navigation.watch();
    const isBack = await this.#bringBack(thread, message);
    if (isBack === false) notices.add({ kind: 'info', message: 'The agent has read it already.' });
    else if (isBack && !hasGoneOn()) composer.current?.focus();
  }

  /** False when it is too late. */
  async #bringBack(thread: Thread, message: AgentMessage): Promise<boolean | undefined> {
    const { api, drafts, notices, outbox } = this.#workspace;
    if (this.#goingBack.has(message.id)) return undefined;
    this.#goingBack.add(message.id);
    // It is shown before the thread has it, and only that can give it back.
    const isTaken = await outbox.isTaken(thread.id);
    const isBack = await notices.attempt(
      async () =>
        !isTaken ||
        drafts.takeBack(thread, message.id, draftOf(askOf(message), thread), () =>
          api.invoke('agent:discardSteer', thread.projectId, thread.id, message.id),
        ),
    );
    this.#goingBack.delete(message.id);
    return isBack;
  }

  /** A turn that the app died over is taken up again after the start, and what waits for it with it. */
  #goesOn(thread: Thread): boolean {
    return goesOnAfterStart(thread) && this.#workspace.settings.config.get()?.resumeWorkOnRestart !== false;
  }

  /** After a turn that broke off nobody goes on behind the back of who wrote the next message. */
  async #giveBack(): Promise<void> {
    const thread = this.#workspace.currentThread();
    const open = this.#workspace.open.get();
    if (this.#isGivingBack || !thread || open?.threadId !== thread.id) return;
    if ((thread.status !== 'failed' && thread.status !== 'interrupted') || this.#goesOn(thread)) return;
    // One without an end is still on its way.
    const message = open.conversation.next.get().findLast(({ completedAt }) => completedAt !== undefined);
    if (!message) return;
    this.#isGivingBack = true;
    // Another window that shows the thread may be faster.
    await this.#bringBack(thread, message);
    this.#isGivingBack = false;
    if (!open.conversation.next.get().includes(message)) void this.#giveBack();
  }
}
