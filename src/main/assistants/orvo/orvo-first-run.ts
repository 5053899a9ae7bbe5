/*
 * Sends the prompt that makes Orvo open its own conversation, and marks the thread settings so
 * that it is not sent again. A start passes an in-memory guard, checks the mark and the loaded
 * messages, prompts if there is no conversation yet, and writes the mark last. If a step throws,
 * the opening message is deleted and a failed status is reset, so the next start finds the thread
 * unmarked.
 */
import { ORVO_FIRST_RUN_ACTION, ORVO_THREAD_ID } from '../../../lib/assistants/orvo.ts';
import { errorText } from '../../../lib/error-text.ts';
import type { AgentMessage } from '../../../lib/types/agent-message.ts';
import { ASSISTANT_SPACE_ID } from '../../../lib/types/thread.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import { ORVO_FIRST_RUN_PROMPT } from './orvo-knowledge.ts';

const OPENING_MESSAGE_ID = 'orvo-first-run';

/** Orvo speaks first, once, when the user opens its conversation for the first time. */
export class OrvoFirstRun {
  readonly #host: Pick<ChatEngine, 'threadManager' | 'sendPrompt' | 'log'>;
  #isUnderWay = false;

  constructor(host: Pick<ChatEngine, 'threadManager' | 'sendPrompt' | 'log'>) {
    this.#host = host;
  }

  /** Never rejects. After a failure the next call tries again. */
  async start(): Promise<void> {
    // Nothing is awaited between this check and the assignment, so the second of two simultaneous
    // calls returns at once. It does not wait for the first one to finish.
    if (this.#isUnderWay) return;
    this.#isUnderWay = true;
    try {
      await this.#open();
    } catch (error) {
      // Runs before the guard is released, so a retry cannot overlap the clean-up.
      await this.#undo();
      this.#host.log.dev('Orvo could not open its first conversation', { error: errorText(error) });
    } finally {
      this.#isUnderWay = false;
    }
  }

  async #open(): Promise<void> {
    const { threadManager } = this.#host;
    const settings = (await threadManager.getThread(ASSISTANT_SPACE_ID, ORVO_THREAD_ID))?.settings;
    if (!settings || settings.orvoIntroAskedAt) return;
    const messages = await threadManager.loadMessages(ASSISTANT_SPACE_ID, ORVO_THREAD_ID);
    if (!messages.some(isConversation))
      await this.#host.sendPrompt(ASSISTANT_SPACE_ID, ORVO_THREAD_ID, settings, ORVO_FIRST_RUN_PROMPT, {
        userMessageId: OPENING_MESSAGE_ID,
        presentation: { action: ORVO_FIRST_RUN_ACTION },
      });
    // Read again because the settings may have changed while the prompt was being sent; writing
    // the earlier copy back would lose that.
    const now = (await threadManager.getThread(ASSISTANT_SPACE_ID, ORVO_THREAD_ID))?.settings ?? settings;
    await threadManager.updateSettings(ASSISTANT_SPACE_ID, ORVO_THREAD_ID, { ...now, orvoIntroAskedAt: Date.now() });
  }

  /** As if nothing had been tried. */
  async #undo(): Promise<void> {
    const { threadManager } = this.#host;
    await threadManager.deleteMessages(ASSISTANT_SPACE_ID, ORVO_THREAD_ID, [OPENING_MESSAGE_ID]).catch(() => undefined);
    // Only a failed status is reset; another status is left as it is.
    if (threadManager.findThread(ORVO_THREAD_ID)?.status !== 'failed') return;
    await threadManager.setStatus(ASSISTANT_SPACE_ID, ORVO_THREAD_ID, 'created').catch(() => undefined);
  }
}

/**
 * The opening message counts by its id whatever its visibility, so a start that ended between the
 * prompt and the mark does not prompt twice. A message without a visibility counts as
 * conversation.
 */
function isConversation({ id, role, visibility = 'conversation' }: AgentMessage): boolean {
  return id === OPENING_MESSAGE_ID || (visibility === 'conversation' && (role === 'user' || role === 'assistant'));
}
