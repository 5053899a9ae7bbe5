/*
 * Routes the permission and question events of harnesses to the units that keep their cards. With
 * a driver, a request goes to its unit in the background, and an answer closes the card that is
 * found for it. Without one, `showRemoteCard` passes the event on as it came and moves the thread
 * to 'awaiting_approval' or 'executing'. `refuseCard` shows nothing and turns the request down at
 * the driver.
 */
import type {
  PermissionAskedEvent,
  PermissionRepliedEvent,
  QuestionAskedEvent,
  QuestionResolvedEvent,
} from '../../../../lib/types/agent-event.ts';
import type { ThreadStatus } from '../../../../lib/workspace/thread-status.ts';
import { resumeThread } from '../cards/card-thread.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { inBackground } from '../turns/turn-signals.ts';
import type { EventSource } from '../turns/turn-signals.ts';

// A request without a driver comes from another machine, whose own service lists and answers the card.

export function handlePermissionAsked(
  { host, sessionId, driverId, driver }: EventSource,
  event: PermissionAskedEvent,
): void {
  if (!driver) return showRemoteCard(host, sessionId, 'awaiting_approval', event);
  inBackground(host, 'Permission request failed', () =>
    host.units.permissions.handlePermissionAsked(driverId, event, driver),
  );
}

/** The harness settled its own request. */
export function handlePermissionReplied({ host, sessionId, driver }: EventSource, event: PermissionRepliedEvent): void {
  if (!driver) return showRemoteCard(host, sessionId, 'executing', event);
  // Comes before the card is looked up, so it also happens for a request that has no card.
  host.units.permissions.forgetUnjudged(event);
  const card = host.units.permissions.cardOf({ id: event.requestId, sessionId }, driver);
  // An answer that is on its way closes the card itself.
  if (!card || card.settling) return;
  host.units.permissions.dropPendingPermission(card);
  void resumeThread(host, card.session, card);
  // Listeners get the id of the card's own request in place of the one in the event.
  host.broadcast({ ...event, requestId: card.request.id });
}

export function handleQuestionAsked(
  { host, sessionId, driverId, driver }: EventSource,
  event: QuestionAskedEvent,
): void {
  if (!driver) return showRemoteCard(host, sessionId, 'awaiting_approval', event);
  inBackground(host, 'Question failed', () => host.units['questions-ask'].handleQuestionAsked(driverId, event));
}

export function handleQuestionResolved({ host, sessionId, driver }: EventSource, event: QuestionResolvedEvent): void {
  if (!driver) return showRemoteCard(host, sessionId, 'executing', event);
  const card = host.units.questions.cardOf(event);
  // Without a matching card nothing happens, and the event is not broadcast from here either.
  if (card) host.units.questions.finalizePendingQuestion(card.request.requestId, event.resolution, event.answers);
}

function showRemoteCard(
  host: ChatEngine,
  sessionId: string,
  status: ThreadStatus,
  event: PermissionAskedEvent | PermissionRepliedEvent | QuestionAskedEvent | QuestionResolvedEvent,
): void {
  // Goes out before the session is looked up: an unknown or ephemeral session has its event shown,
  // too, but changes no thread's status.
  host.broadcast(event);
  const record = host.sessionRegistry.get(sessionId);
  if (!record || record.ephemeral) return;
  // The agent waits for its other answers, too.
  if (status === 'executing' && host.state.vantleChat?.areOpen(record.threadId)) return;
  // A new request marks the thread unread. An answer passes an empty object, so 'executing' is set
  // without a word about the read mark.
  const read = status === 'awaiting_approval' ? { read: false } : {};
  inBackground(host, 'Thread status update failed', () =>
    host.threadManager.setStatus(record.projectId, record.threadId, status, read),
  );
}

/** A session of no conversation has nobody who could answer, and its harness would wait for ever. */
export function refuseCard({ host, driver }: EventSource, event: PermissionAskedEvent | QuestionAskedEvent): void {
  // A request from another machine has no driver here through which it could be refused.
  if (!driver) return;
  inBackground(host, 'Refusing a request failed', () =>
    event.type === 'permission.asked'
      ? driver.replyPermission('', event.permission.id, 'reject', undefined, event.sessionId)
      : driver.rejectQuestion('', event.sessionId, event.requestId),
  );
}
