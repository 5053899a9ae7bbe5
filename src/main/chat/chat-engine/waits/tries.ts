import { CRASHED_TURN_MESSAGE } from '../../../../lib/types/checkpoint.ts';
import type { Thread } from '../../../../lib/types/thread.ts';
import { nextTry } from '../../../../lib/workspace/thread-tries.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { storeOnceThereIsRoom } from '../turns/unsaved-answers.ts';

/** Asked before the app has a thread go on by itself after a turn that came to nothing. Each yes counts. */
export async function takeTry(host: ChatEngine, thread: Thread): Promise<boolean> {
  const { projectId, id: threadId, sessionId = '', lostTurns } = thread;
  const tries = nextTry(thread);
  if (tries)
    await storeOnceThereIsRoom(host, sessionId, () => host.threadManager.noteTries(projectId, threadId, tries));
  else host.log.info('A thread is not tried again by itself', { projectId, threadId, lostTurns });
  return tries !== undefined;
}

/** The same for a thread at rest, which otherwise tells why it goes no further. */
export async function takeTryOrFail(
  host: ChatEngine,
  thread: Thread,
  error = thread.lastError ?? CRASHED_TURN_MESSAGE,
): Promise<boolean> {
  if (await takeTry(host, thread)) return true;
  await host.threadManager.setStatus(thread.projectId, thread.id, 'failed', { read: false, error });
  return false;
}
