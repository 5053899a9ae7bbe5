/*
 * Creates the thread in which one execution of an assistant's task takes place. The task's
 * provider, directory, assistant and scope are carried over to the new thread, which is finalized
 * first and broadcast after that. Dispatching a turn in it is left to the caller.
 */
import { errorText } from '../../../lib/error-text.ts';
import { ASSISTANT_SPACE_ID, type Thread, type ThreadSettings } from '../../../lib/types/thread.ts';
import { Logger } from '../../base/logger.ts';
import type { AssistantTaskRepo } from '../../database/repositories/assistant-task-repo.ts';
import type { ThreadManager } from '../../threads/thread-manager.ts';
import type { ThreadBroadcast } from '../../system/thread-broadcast.ts';

/**
 * Narrowed to the one method used of each, so a caller can pass a small stand-alone object.
 */
interface RunThreadSources {
  threadManager: Pick<ThreadManager, 'prepareCreateThread'>;
  threadBroadcast: Pick<ThreadBroadcast, 'broadcastThreadUpdate'>;
  tasks: Pick<AssistantTaskRepo, 'clocks'>;
}

/** For one execution of a task: stored and announced. */
export async function createAssistantRunThread(
  { threadManager, threadBroadcast, tasks }: RunThreadSources,
  { task, settings = task.settings, title }: { task: Thread; settings?: ThreadSettings | undefined; title: string },
): Promise<Thread> {
  // Settings left out or undefined fall back to the task's own. When neither has any, the key is
  // omitted below.
  const { assistantId, boundScope } = task;
  const { thread, finalize } = threadManager.prepareCreateThread(
    {
      projectId: ASSISTANT_SPACE_ID,
      providerId: task.providerId,
      title,
      titleSource: 'manual',
      workingDirectory: task.workingDirectory,
      assistantTaskId: task.id,
      ...(settings && { settings }),
      ...(assistantId !== undefined && { assistantId }),
      ...(boundScope && { boundScope }),
    },
    {
      // Old runs make room, never a task that only waits for its day.
      keepIds: tasks.clocks().map(({ taskId }) => taskId),
      // A failed eviction is logged and does not stop the new run; one without failed ids passes
      // silently.
      onEviction({ evictedId, failedIds, error }) {
        if (failedIds.length > 0)
          Logger.error('Assistant run thread eviction failed', {
            taskId: task.id,
            evictedId,
            failedIds: failedIds.join(','),
            error: errorText(error),
          });
      },
    },
  );
  // Must come before the broadcast: if it rejects, no window hears of the thread and the caller
  // gets the error.
  await finalize();
  threadBroadcast.broadcastThreadUpdate(thread);
  return thread;
}
