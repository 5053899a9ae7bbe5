import { hasEndedWell, isThreadBusyStatus, SETTLED_THREAD_STATUSES } from '../../../../lib/workspace/thread-status.ts';
import type { ThreadStatus } from '../../../../lib/workspace/thread-status.ts';
import type { PermissionRequest } from '../../../../lib/types/agent-event.ts';
import type { SessionRecord } from '../../../../lib/types/session.ts';
import type { AutoAnswerReport } from '../../../../lib/types/auto-answer.ts';
import { PLAN_PERMISSION, PLAN_QUESTION } from '../../../../lib/types/permission.ts';
import { permissionCommands } from '../../../ipc/validation/card-answers.ts';
import { maskText } from '../../../base/secret-masks.ts';
import { mayPass } from '../../../database/sqlite-errors.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { tryLater } from '../lifecycle/try-later.ts';
import { rootRecordOf } from '../sessions/root-record.ts';
import { runningTurn } from '../turns/running-turn.ts';
import { hasMovedCards, keepForCards, leaveWithoutCards } from './moved-cards.ts';
import type { TemporaryChat } from '../side-chats/chat-engine-temporary-chats.ts';

type CardOwner = Pick<SessionRecord, 'sessionId' | 'projectId' | 'threadId'>;

/** A side chat never changes the thread it stands beside. */
export function sideChatOf(host: ChatEngine, sessionId: string): TemporaryChat | undefined {
  return host.units['temporary-chats'].temporaryChatForSession(sessionId);
}

/** What waits for a person, whatever kind of card shows it. */
export interface OpenCard extends CardOwner, Asked {
  /** The session that asks; one of a sub-agent has another owner. */
  askedBy: string;
}

/** What was so when a card was raised. */
interface Asked {
  /** The turn that asked, if one ran. Others may end and begin before the answer. */
  turnId?: string | undefined;
  resumeStatus: ThreadStatus;
}

export function openCards({ pendingQuestions, state }: ChatEngine): OpenCard[] {
  return [
    ...[...pendingQuestions.values(), ...state.pendingImageDescriptorDecisions.values()].map(
      ({ request: { sessionId, projectId, threadId }, turnId, resumeStatus }) => ({
        sessionId,
        projectId,
        threadId,
        askedBy: sessionId,
        turnId,
        resumeStatus,
      }),
    ),
    ...[...state.pendingPermissions.values()].map(
      ({ request, session: { sessionId, projectId, threadId }, turnId, resumeStatus }) => ({
        sessionId,
        projectId,
        threadId,
        askedBy: request.sessionId,
        turnId,
        resumeStatus,
      }),
    ),
  ];
}

/** The turn that asked goes on with the answer. After the end of that turn nothing does. */
export function holdsTurn(host: ChatEngine, { sessionId, turnId, resumeStatus }: CardOwner & Asked): boolean {
  return isThreadBusyStatus(resumeStatus) && turnId === rootRecordOf(host, sessionId)?.activeTurnId;
}

function statusAfter(host: ChatEngine, card: CardOwner & Asked): ThreadStatus {
  const { sessionId, threadId, resumeStatus } = card;
  if (holdsTurn(host, card)) return resumeStatus;
  const { status = 'completed' } = host.threadManager.findThread(threadId) ?? {};
  const ended = status === 'awaiting_approval' ? 'completed' : status;
  // Another window may have begun a turn there since.
  const rests = [resumeStatus, status].some(isThreadBusyStatus) ? ended : resumeStatus;
  const isAtWork = runningTurn(host, sessionId) || host.units['turns-send-prompt'].isStarting(threadId);
  return SETTLED_THREAD_STATUSES.includes(rests) && isAtWork ? 'executing' : rests;
}

/** What a thread goes back to when its card is settled. A request may come after the end of its turn. */
export function resumeStatusOf(host: ChatEngine, owner: CardOwner, status: ThreadStatus = 'executing'): ThreadStatus {
  if (isThreadBusyStatus(status)) return status;
  const others = waitingCards(host, owner).map((card) => statusAfter(host, card));
  const busy = others.find(isThreadBusyStatus) ?? (runningTurn(host, owner.sessionId) && 'executing');
  return busy || (others[0] ?? status);
}

/** The thread shows that its user is asked, on a full disk once there is room. The card can be answered before that. */
export async function showAsking(
  { threadManager }: ChatEngine,
  { projectId, threadId }: Pick<CardOwner, 'projectId' | 'threadId'>,
): Promise<void> {
  try {
    await threadManager.setStatus(projectId, threadId, 'awaiting_approval', { read: false });
  } catch (error) {
    if (!mayPass(error)) throw error;
  }
}

/** The thread goes on, unless another of its cards still waits. Never rejects: whoever asked has the answer already. */
export async function resumeThread(host: ChatEngine, owner: CardOwner, card: Asked): Promise<void> {
  if (sideChatOf(host, owner.sessionId) || waitingCards(host, owner).length > 0) return;
  const { projectId, threadId } = owner;
  try {
    const thread = await host.threadManager.setStatus(projectId, threadId, statusAfter(host, { ...card, ...owner }));
    // What was to follow the turn has waited for the answer.
    if (hasEndedWell(thread.status)) void host.units['turns-steer'].settleWaiting(thread);
  } catch (error) {
    host.log.error('A thread whose card was answered still seems to wait:', { threadId }, error);
    if (!mayPass(error)) return;
    tryLater(host, () => {
      if (host.threadManager.findThread(threadId)?.status === 'awaiting_approval') void resumeThread(host, owner, card);
    });
  }
}

/** A card that an earlier turn left is shown again once none hides it. Never rejects. */
export async function returnToCards(host: ChatEngine, owner: Pick<CardOwner, 'projectId' | 'threadId'>): Promise<void> {
  const { projectId, threadId } = owner;
  const restingThread = () => {
    if (waitingCards(host, owner).length === 0 || host.units['turns-send-prompt'].isStarting(threadId))
      return undefined;
    const thread = host.threadManager.findThread(threadId);
    return thread?.status === 'completed' ? thread : undefined;
  };
  try {
    const thread = restingThread();
    if (thread && hasMovedCards(host, thread)) {
      await keepForCards(host, thread);
      leaveWithoutCards(host, thread);
    }
    // The cards may have been settled meanwhile.
    if (!restingThread()) return;
    const asking = { read: false, ...(hasMovedCards(host, { id: threadId }) && { waitsFor: undefined }) };
    await host.threadManager.setStatus(projectId, threadId, 'awaiting_approval', asking);
  } catch (error) {
    host.log.error('A card that was left could not be shown again:', { threadId }, error);
  }
}

/** Nobody answered the request in time. */
export const reportExpiredPermission = (
  host: ChatEngine,
  { projectId, threadId }: Pick<CardOwner, 'projectId' | 'threadId'>,
  { id, permission, patterns, metadata, policy }: PermissionRequest,
): Promise<void> =>
  reportAutoAnswer(host, {
    id,
    kind: 'permission',
    outcome: policy?.goesOn ? 'auto-answered' : 'expired',
    projectId,
    threadId,
    at: Date.now(),
    entries: [
      {
        prompt:
          permission === PLAN_PERMISSION
            ? PLAN_QUESTION
            : maskText(threadId, permissionCommands(metadata)[0] ?? [permission, ...patterns].join(' ')),
        header: 'Permission',
        options: ['Allow once', 'Allow always', 'Reject'],
        picked: policy?.goesOn ? 'Allow once' : 'Reject',
      },
    ],
  });

export async function reportAutoAnswer({ state, log }: ChatEngine, report: AutoAnswerReport): Promise<void> {
  try {
    await state.autoAnswerRecorder?.(report);
  } catch (error) {
    log.error('Auto-answer recording failed:', error);
  }
}

export function waitingCards(
  host: ChatEngine,
  { projectId, threadId }: Pick<CardOwner, 'projectId' | 'threadId'>,
): OpenCard[] {
  return openCards(host).filter(
    (card) => card.projectId === projectId && card.threadId === threadId && !sideChatOf(host, card.sessionId),
  );
}
