import { UNTIL_ANSWERED_MS } from '../../../../lib/settings/plain-settings.ts';
import type { PermissionRequest } from '../../../../lib/types/agent-event.ts';
import type { SessionRecord } from '../../../../lib/types/session.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { INACTIVITY_CHECK_INTERVAL_MS } from '../engine-limits.ts';
import { reportExpiredPermission } from './card-thread.ts';

/** Somebody who did something this short a time ago is still there. */
const USER_ACTIVITY_GRACE_MS = 60_000;
/** A timer that rings this late has slept with its machine. Who wakes it has yet to see the card. */
const SLEPT_MS = 30_000;

export interface Countdown {
  card: { timer?: ReturnType<typeof setTimeout> };
  /** As the pages know it. */
  sessionId: string;
  requestId: string;
  timeoutMs: number;
  /** False once the card was settled, cleared or replaced. */
  isCurrent(): boolean;
  deadline(): number | undefined;
  setDeadline(deadline: number | undefined): void;
  expire(timeoutMs: number): void;
}

export function isUserActive({ state }: ChatEngine): boolean {
  return Date.now() - state.lastUserActivityAt < USER_ACTIVITY_GRACE_MS;
}

/** The user is there: the countdowns of open cards start anew. */
export function touchUserActivity(host: ChatEngine): void {
  const { state } = host;
  state.lastUserActivityAt = Date.now();
  for (const [card, countdown] of state.countdowns) {
    if (!countdown.isCurrent()) state.countdowns.delete(card);
    // One that waits for ever has no timer that would see a change of that.
    else if (countdown.deadline() !== undefined || countdown.timeoutMs >= UNTIL_ANSWERED_MS)
      void restart(host, countdown);
  }
}

/** The user did something in one of this instance's windows. Their cards may wait in another. */
export function noteUserActivity(host: ChatEngine): void {
  touchUserActivity(host);
  host.state.eventBus.publishAgentEvent({ type: 'user.active' });
}

/**
 * The deadline of a card, which runs only while nobody is there: it holds while the user does anything in the app, and an
 * abandoned card gets its whole time from then on. The timer never keeps the process alive.
 */
export function startCountdown(host: ChatEngine, countdown: Countdown): void {
  const { card, sessionId, requestId, timeoutMs } = countdown;
  stopCountdown(card);
  if (!countdown.isCurrent()) return;
  host.state.countdowns.set(card, countdown);
  const setDeadline = (expiresAt: number | undefined): void => {
    if (countdown.deadline() === expiresAt) return;
    countdown.setDeadline(expiresAt);
    host.broadcast({ type: 'card.deadline', sessionId, requestId, ...(expiresAt !== undefined && { expiresAt }) });
  };
  if (timeoutMs >= UNTIL_ANSWERED_MS) return setDeadline(undefined);
  if (isUserActive(host)) {
    setDeadline(undefined);
    card.timer = setTimeout(() => void restart(host, countdown), INACTIVITY_CHECK_INTERVAL_MS).unref();
    return;
  }
  const deadline = countdown.deadline() ?? Date.now() + timeoutMs;
  setDeadline(deadline);
  card.timer = setTimeout(
    () => {
      card.timer = undefined;
      if (!countdown.isCurrent()) return;
      const hasSlept = Date.now() - deadline > SLEPT_MS;
      if (hasSlept) setDeadline(undefined);
      if (hasSlept || isUserActive(host)) void restart(host, countdown);
      else countdown.expire(timeoutMs);
    },
    Math.max(0, deadline - Date.now()),
  ).unref();
}

/** The user may have changed how long a card waits since it was shown. Never rejects. */
async function restart(host: ChatEngine, countdown: Countdown): Promise<void> {
  startCountdown(host, countdown);
  const wanted = (await host.storage.getConfig().catch(() => undefined))?.questionTimeoutMs;
  if (wanted === undefined || wanted === countdown.timeoutMs) return;
  if (host.state.countdowns.get(countdown.card) !== countdown) return;
  countdown.timeoutMs = wanted;
  startCountdown(host, countdown);
}

/** For a permission that waits outside the engine's own cards. */
export async function startRequestCountdown(
  host: ChatEngine,
  place: Pick<SessionRecord, 'projectId' | 'threadId'>,
  request: PermissionRequest,
  isCurrent: () => boolean,
  expire: (timeoutMs: number) => void | Promise<void>,
): Promise<void> {
  const { questionTimeoutMs: timeoutMs } = await host.storage.getConfig();
  startCountdown(host, {
    card: {},
    sessionId: request.sessionId,
    requestId: request.id,
    timeoutMs,
    isCurrent,
    deadline: () => request.policy?.expiresAt,
    setDeadline: (expiresAt) => {
      if (request.policy) request.policy = { ...request.policy, expiresAt };
    },
    expire: (waitedMs) => {
      // A card whose answer did not get there is still open.
      Promise.try(expire, waitedMs).then(
        () => reportExpiredPermission(host, place, request),
        (error: unknown) => host.log.error('An expired card could not be settled:', error),
      );
    },
  });
}

export function stopCountdown(card: Countdown['card']): void {
  clearTimeout(card.timer);
  card.timer = undefined;
}
