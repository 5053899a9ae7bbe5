/*
 * Opens a thread in two steps, prepared first and then finalized, and announces it only after the
 * second has succeeded: if finalize rejects, the error goes to the caller and announceThread is
 * not reached. The title counts as manual, which keeps automatic titling from replacing it.
 */
import type { Thread, ThreadDispatchOrigin, ThreadSettings } from '../../../../lib/types/thread.ts';
import type { ChatEngine } from '../chat-engine.ts';

export interface OrchestrationThreadInput {
  projectId: string;
  settings: ThreadSettings;
  title: string;
  assistantId?: string;
  dispatchOrigin: ThreadDispatchOrigin;
}

/** A thread that an agent opens for work it hands on. */
export async function createOrchestrationThread(
  { threadManager, log, state }: ChatEngine,
  { projectId, settings, title, assistantId, dispatchOrigin }: OrchestrationThreadInput,
): Promise<Thread> {
  const { thread, finalize } = threadManager.prepareCreateThread(
    {
      projectId,
      providerId: settings.providerId ?? '',
      title,
      titleSource: 'manual',
      settings,
      dispatchOrigin,
      // Handed-on work runs once, whatever clock its assistant has.
      ...(assistantId && { assistantId, scheduled: false }),
    },
    {
      // An eviction without failed ids leaves no line in the log.
      onEviction({ evictedId, failedIds, error }) {
        if (failedIds.length > 0)
          log.error('Orchestration thread eviction failed', { evictedId, failedIds: failedIds.join(','), error });
      },
    },
  );
  await finalize();
  state.announceThread(thread);
  return thread;
}
