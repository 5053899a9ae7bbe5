/*
 * Finds the conversation in which an assistant is taught, picks the settings for it and sends one
 * of the opening prompts there. Each public method goes through `#conversation` first and quietly
 * does nothing when that finds none, so callers get no error for a missing assistant or thread.
 * The two setups are sent with an action title for their presentation, whereas the next steps go
 * out as an internal prompt. The class keeps no state besides its two collaborators.
 */
import { ASSISTANT_SETUP_TITLE } from '../../lib/assistants/assistant.ts';
import { scheduleIsActive } from '../../lib/assistants/schedule.ts';
import { assistantPrimaryModel, settingsWithAssistantModel } from '../../lib/assistants/thread-settings.ts';
import type { Assistant } from '../../lib/types/assistant.ts';
import type { Thread, ThreadSettings } from '../../lib/types/thread.ts';
import type { ChatEngine } from '../chat/chat-engine/chat-engine.ts';
import type { AssistantManager } from './assistant-manager.ts';
import {
  assistantManualSetupPrompt,
  assistantNextStepsPrompt,
  assistantScheduleSetupPrompt,
} from './opening-prompts.ts';

/**
 * What a turn needs, looked up together so that the assistant, its thread and the settings belong
 * to one another.
 */
interface Conversation {
  assistant: Assistant;
  thread: Thread;
  settings: ThreadSettings;
}

/** Turns that the app begins on the thread in which an assistant's instructions are written. */
export class OpeningTurns {
  readonly #manager: Pick<AssistantManager, 'getAssistant' | 'knowledgeThread'>;
  readonly #chatEngine: Pick<ChatEngine, 'sendPrompt' | 'sendInternalPrompt'>;

  constructor(
    manager: Pick<AssistantManager, 'getAssistant' | 'knowledgeThread'>,
    chatEngine: Pick<ChatEngine, 'sendPrompt' | 'sendInternalPrompt'>,
  ) {
    this.#manager = manager;
    this.#chatEngine = chatEngine;
  }

  startSetup(assistantId: string): Promise<void> {
    return this.#open(assistantId, assistantManualSetupPrompt, ASSISTANT_SETUP_TITLE);
  }

  startScheduleSetup(assistantId: string): Promise<void> {
    return this.#open(assistantId, assistantScheduleSetupPrompt, 'Set up a schedule');
  }

  async tellNextSteps(assistantId: string): Promise<void> {
    const found = this.#conversation(assistantId);
    if (!found) return;
    const { assistant, thread, settings } = found;
    // Judged by the schedule at the moment of the call, so it has to be saved on the assistant
    // before the next steps are told.
    const text = assistantNextStepsPrompt(scheduleIsActive(assistant.schedule));
    await this.#chatEngine.sendInternalPrompt(thread.projectId, thread.id, settings, text);
  }

  /**
   * The prompt builder is passed as a function because the assistant it describes is only known
   * after the lookup.
   */
  async #open(assistantId: string, promptFor: (assistant: Assistant) => string, action: string): Promise<void> {
    const found = this.#conversation(assistantId);
    if (!found) return;
    const { assistant, thread, settings } = found;
    await this.#chatEngine.sendPrompt(thread.projectId, thread.id, settings, promptFor(assistant), {
      presentation: { action },
    });
  }

  /** Undefined where nothing can be said: the thread is gone, hidden or without a model. */
  #conversation(assistantId: string): Conversation | undefined {
    const assistant = this.#manager.getAssistant(assistantId);
    const thread = this.#manager.knowledgeThread(assistantId);
    if (!assistant || !thread?.settings || thread.archived) return undefined;
    // The assistant's primary model goes over the settings of the thread. Without one, the
    // thread's own settings are used as they are.
    const model = assistantPrimaryModel(assistant);
    return {
      assistant,
      thread,
      settings: model ? settingsWithAssistantModel(thread.settings, model) : thread.settings,
    };
  }
}
