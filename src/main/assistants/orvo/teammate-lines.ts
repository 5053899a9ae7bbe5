import type { MessageAuthor } from '../../../lib/types/agent-message.ts';
import type { Thread } from '../../../lib/types/thread.ts';
import type { ThreadManager } from '../../threads/thread-manager.ts';
import { assistantLine } from '../delegations/assistant-line.ts';

export interface TeammateLine {
  author: MessageAuthor;
  /** The teammate's own. */
  thread: Thread;
  id: string;
  text: string;
}

/** The assistant that a thread was opened for, as it was then; undefined when no assistant was named. */
export function teammateAuthor({ dispatchOrigin }: Thread): MessageAuthor | undefined {
  const { author, assistantId, assistantName } = dispatchOrigin ?? {};
  return author ?? (assistantId ? { assistantId, name: assistantName ?? assistantId } : undefined);
}

/** In the conversation that set the teammate to work. Whoever calls takes a failure lightly: the work goes on without the line. */
export async function writeTeammateLine(
  threadManager: Pick<ThreadManager, 'upsertMessages'>,
  { author, thread, id, text }: TeammateLine,
): Promise<void> {
  const { dispatchOrigin, projectId, id: threadId } = thread;
  if (!dispatchOrigin) return;
  const { initiatorProjectId, initiatorThreadId } = dispatchOrigin;
  const line = assistantLine(id, text, { ...author, projectId, threadId });
  await threadManager.upsertMessages(initiatorProjectId, initiatorThreadId, [line]);
}
