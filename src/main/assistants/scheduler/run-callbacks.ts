/*
 * Builds the two callbacks that turn a task into a conversation: createRunThread makes a thread
 * for the run, with the task's settings fitted to the assistant, and dispatch then sends the
 * prompt into that thread. Both need settings, but without them the first throws, while the second
 * logs and returns.
 */
import { assistantRunPrompt, assistantRunTitle } from '../../../lib/assistants/run-texts.ts';
import {
  assistantPrimaryModel,
  settingsWithAssistantModel,
  settingsWithAssistantTarget,
} from '../../../lib/assistants/thread-settings.ts';
import type { Assistant } from '../../../lib/types/assistant.ts';
import type { Thread, ThreadSettings } from '../../../lib/types/thread.ts';
import { Logger } from '../../base/logger.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';

interface RunCallbacks {
  createRunThread(task: Thread, assistant: Assistant | undefined): Promise<Thread>;
  dispatch(run: Thread, task: Thread, assistant: Assistant | undefined): Promise<void>;
}

/** How the conversation engine carries out what the scheduler decides. */
export function createRunCallbacks(
  chatEngine: Pick<ChatEngine, 'sendInternalPrompt'>,
  createThread: (run: { task: Thread; settings: ThreadSettings; title: string }) => Promise<Thread>,
): RunCallbacks {
  return {
    async createRunThread(task, assistant) {
      if (!task.settings) throw new Error('This task has no model configured yet.');
      return createThread({
        task,
        settings: assistant ? settingsForAssistant(task.settings, assistant) : task.settings,
        title: assistantRunTitle(Date.now()),
      });
    },

    async dispatch(run, task, assistant) {
      // The run's settings come first, since the task's do not have the assistant's machine and
      // model worked in.
      const settings = run.settings ?? task.settings;
      if (!settings) {
        Logger.error('Assistant run has no bound settings', { taskId: task.id, runId: run.id });
        // The promise still resolves here, so the caller gets no sign that no prompt was sent.
        return;
      }
      await chatEngine.sendInternalPrompt(run.projectId, run.id, settings, assistantRunPrompt(task, assistant?.name), {
        visiblePrompt: true,
      });
    },
  };
}

/** On the assistant's machine, and on its own model when it has one. */
function settingsForAssistant(settings: ThreadSettings, assistant: Assistant): ThreadSettings {
  // The model is applied on top of the placed settings, so that both changes hold; without a model
  // only the target is applied.
  const placed = settingsWithAssistantTarget(settings, assistant.execution);
  const model = assistantPrimaryModel(assistant);
  return model ? settingsWithAssistantModel(placed, model) : placed;
}
