import type { ChatEngine } from '../chat-engine.ts';
import { INACTIVITY_CHECK_INTERVAL_MS } from '../engine-limits.ts';

/** Somebody who did something this short a time ago is still there. */
const USER_ACTIVITY_GRACE_MS = 60_000;

export interface Countdown {
  card: { timer?: ReturnType<typeof setTimeout> };
  timeoutMs: number;
  /** False once the card was settled, cleared or replaced. */
  isCurrent(): boolean;
  deadline(): number | undefined;
  setDeadline(deadline: number | undefined): void;
  /** Schedules the card anew. */
  restart(): void;
  expire(): void;
}

export function isUserActive({ state }: ChatEngine): boolean {
  return Date.now() - state.lastUserActivityAt < USER_ACTIVITY_GRACE_MS;
}

/** The user is there: the countdowns of open cards start anew. */
export function touchUserActivity({ state, pendingQuestions, units }: ChatEngine): void {
  state.lastUserActivityAt = Date.now();
  for (const card of pendingQuestions.values()) units.questions.schedulePendingQuestion(card);
}

/**
 * The deadline of a card, which runs only while nobody is there: it holds while the user does anything in the app, and an
 * abandoned card gets its whole time from then on. The timer never keeps the process alive.
 */
export function startCountdown(host: ChatEngine, countdown: Countdown): void {
  const { card } = countdown;
  stopCountdown(card);
  if (!countdown.isCurrent()) return;
  if (isUserActive(host)) {
    countdown.setDeadline(undefined);
    card.timer = setTimeout(() => countdown.restart(), INACTIVITY_CHECK_INTERVAL_MS).unref();
    return;
  }
  const deadline = countdown.deadline() ?? Date.now() + countdown.timeoutMs;
  countdown.setDeadline(deadline);
  card.timer = setTimeout(
    () => {
      card.timer = undefined;
      if (!countdown.isCurrent()) return;
      if (!isUserActive(host)) return countdown.expire();
      countdown.setDeadline(undefined);
      countdown.restart();
    },
    Math.max(0, deadline - Date.now()),
  ).unref();
}

export function stopCountdown(card: Countdown['card']): void {
  clearTimeout(card.timer);
  card.timer = undefined;
}
