import type { DelegatedAttention } from '../../lib/types/delegated-attention.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { conversationAbove, type ThreadPlace } from '../../lib/workspace/dispatch-chain.ts';
import { sideChatOf } from './chat-engine/cards/card-thread.ts';
import type { ChatEngine } from './chat-engine/chat-engine.ts';

type Blocked = Pick<DelegatedAttention, 'projectId' | 'threadId' | 'threadTitle' | 'assistantId'>;

interface Raised {
  place: ThreadPlace;
  item: (blocked: Blocked) => DelegatedAttention;
}

/**
 * What threads wait for that were set to work from this conversation, by its agent or by theirs. Nobody opens those
 * threads, so their cards are shown here as well.
 */
export async function listDelegatedAttention(
  engine: ChatEngine,
  projectId: string,
  threadId: string,
): Promise<DelegatedAttention[]> {
  const read = (place: ThreadPlace) => engine.threadManager.getThread(place.projectId, place.threadId);
  const isHere = (place: ThreadPlace | undefined) => place?.projectId === projectId && place.threadId === threadId;
  const items: DelegatedAttention[] = [];
  // A window may ask right after the start.
  const retries = await engine.state.retryScheduler?.listRetries();
  for (const { place, item } of raisedCards(engine, retries)) {
    if (isHere(place) || !isHere(await conversationAbove(place, read))) continue;
    const thread = await read(place);
    if (!thread) continue;
    const { title, assistantId } = thread;
    items.push(item({ ...place, threadTitle: title, ...(assistantId && { assistantId }) }));
  }
  return items;
}

/** What the thread itself waits for. */
export function attentionOf(engine: ChatEngine, thread: Thread): DelegatedAttention[] {
  const { projectId, id: threadId, title: threadTitle, assistantId } = thread;
  const blocked = { projectId, threadId, threadTitle, ...(assistantId && { assistantId }) };
  return raisedCards(engine)
    .filter(({ place }) => place.projectId === projectId && place.threadId === threadId)
    .map(({ item }) => item(blocked));
}

/** Questions first, then waits that pass by themselves, then permissions. A side chat's cards are its own. */
function raisedCards(engine: ChatEngine, known = engine.state.retryScheduler?.listPending()): Raised[] {
  const { pendingQuestions, state, threadManager } = engine;
  const questions = [...pendingQuestions.values()].flatMap(({ request }): Raised[] => {
    if (sideChatOf(engine, request.sessionId)) return [];
    const { requestId, questions } = request;
    const kind = questions.some(({ secretRequest }) => secretRequest) ? 'secret' : 'question';
    return [{ place: placeOf(request), item: (blocked) => ({ ...blocked, kind, requestId, question: request }) }];
  });
  // A wait is kept until its thread's next turn has begun, by which the thread itself no longer waits.
  const waits = (known ?? []).filter(({ threadId }) => threadManager.findThread(threadId)?.status === 'working-paused');
  const retries = waits.map((record): Raised => {
    const { sessionId, retryAt, issueKind, issueMessage: message } = record;
    const retry = { issueKind, message, ...(retryAt !== undefined && { retryAt }) };
    return {
      place: placeOf(record),
      item: (blocked) => ({ ...blocked, kind: 'retry', requestId: `retry-${sessionId}`, retry }),
    };
  });
  const permissions = [...state.pendingPermissions.values()].flatMap(({ session, request }): Raised[] => {
    if (sideChatOf(engine, session.sessionId)) return [];
    return [
      {
        place: placeOf(session),
        item: (blocked) => ({ ...blocked, kind: 'permission', requestId: request.id, permission: request }),
      },
    ];
  });
  return [...questions, ...retries, ...permissions];
}

const placeOf = ({ projectId, threadId }: ThreadPlace): ThreadPlace => ({ projectId, threadId });
