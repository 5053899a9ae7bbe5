import type { Thread } from '../../../../lib/types/thread.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { claimTurn, releaseHeldTurn } from '../turns/foreign-turns.ts';

type ThreadKey = Pick<Thread, 'projectId' | 'id'>;

/** Whether cards from another instance wait here. */
export const hasMovedCards = ({ pendingQuestions }: ChatEngine, { id }: Pick<ThreadKey, 'id'>): boolean =>
  [...pendingQuestions.values()].some(({ transferred, request }) => transferred && request.threadId === id);

/**
 * The turn that asked ended in the other instance, and only the ledger of running turns tells where a thread is waited for: it
 * keeps a place there until the last of these cards is settled. A turn that runs meanwhile takes that place, and leaves none.
 */
export async function keepForCards(host: ChatEngine, { projectId, id, settings = {} }: Thread): Promise<void> {
  const turnId = await claimTurn(host, { projectId, threadId: id, settings });
  if (turnId !== undefined) host.state.keptForCards.set(id, turnId);
}

export function leaveWithoutCards(host: ChatEngine, thread: ThreadKey): void {
  const { projectId, id } = thread;
  const turnId = host.state.keptForCards.get(id);
  if (turnId === undefined || hasMovedCards(host, thread)) return;
  host.state.keptForCards.delete(id);
  void releaseHeldTurn(host, { projectId, threadId: id }, turnId);
}
