import { isThreadBusyStatus } from '../../../../lib/workspace/thread-status.ts';
import type { ThreadStatus } from '../../../../lib/workspace/thread-status.ts';
import type { SessionRecord } from '../../../../lib/types/session.ts';
import type { AutoAnswerReport } from '../../../../lib/types/auto-answer.ts';
import type { ChatEngine } from '../chat-engine.ts';
import type { TemporaryChat } from '../side-chats/chat-engine-temporary-chats.ts';

type CardOwner = Pick<SessionRecord, 'sessionId' | 'projectId' | 'threadId'>;

/** A side chat never changes the thread it stands beside. */
export function sideChatOf(host: ChatEngine, sessionId: string): TemporaryChat | undefined {
  return host.units['temporary-chats'].temporaryChatForSession(sessionId);
}

/** What a thread goes back to when its card is settled. */
export function resumeStatusOf(host: ChatEngine, owner: CardOwner, status: ThreadStatus | undefined): ThreadStatus {
  if (status && isThreadBusyStatus(status)) return status;
  const [other] = waitingCards(host, owner);
  return other?.resumeStatus ?? 'executing';
}

/** The thread goes on, unless another of its cards still waits. */
export async function resumeThread(host: ChatEngine, owner: CardOwner, status: ThreadStatus): Promise<void> {
  if (sideChatOf(host, owner.sessionId) || waitingCards(host, owner).length > 0) return;
  await host.threadManager.setStatus(owner.projectId, owner.threadId, status);
}

export async function reportAutoAnswer({ state, log }: ChatEngine, report: AutoAnswerReport): Promise<void> {
  try {
    await state.autoAnswerRecorder?.(report);
  } catch (error) {
    log.error('Auto-answer recording failed:', error);
  }
}

function waitingCards(host: ChatEngine, { projectId, threadId }: CardOwner): { resumeStatus: ThreadStatus }[] {
  const permissions = [...host.state.pendingPermissions.values()].filter(
    ({ session }) =>
      session.projectId === projectId && session.threadId === threadId && !sideChatOf(host, session.sessionId),
  );
  const questions = [...host.pendingQuestions.values()].filter(
    ({ request }) =>
      request.projectId === projectId && request.threadId === threadId && !sideChatOf(host, request.sessionId),
  );
  return [...permissions, ...questions];
}
