import { AwakeTimer } from '../../../base/awake-timer.ts';
import type { ChatEngine } from '../chat-engine.ts';
import type { CompletionWaiter } from '../engine-state.ts';

/** Providers are overloaded for moments. Whoever waits for an answer without a limit hears of anything longer. */
const PATIENCE_MS = 60_000;

export interface CompletionOptions {
  /** Null waits as long as the turn takes. */
  timeoutMs?: number | null;
  label?: string;
  errorFactory?: () => Error;
}

/** The structured output of a turn of the app's own. A second wait for the session ends the first. */
export function waitForSessionCompletion(
  host: ChatEngine,
  sessionId: string,
  { timeoutMs = 180_000, label = 'Agent session', errorFactory }: CompletionOptions = {},
): Promise<unknown> {
  const { completionWaiters } = host.state;
  const stale = completionWaiters.get(sessionId);
  if (stale) {
    host.log.info(`${label}: a new turn started before the previous one settled; failing the stale wait.`);
    completionWaiters.delete(sessionId);
    stale.timer?.stop();
    stale.reject(new Error(`${label} was replaced by a newer turn before it finished`));
  }
  return new Promise((resolve, reject) => {
    const expireIn = (ms: number, failure: () => Error): void => {
      waiter.timer?.stop();
      waiter.timer = new AwakeTimer(() => {
        if (completionWaiters.get(sessionId) === waiter) completionWaiters.delete(sessionId);
        reject(failure());
      }, ms);
    };
    const waiter: CompletionWaiter = {
      active: false,
      resolve,
      reject,
      refresh() {
        if (timeoutMs === null) waiter.timer?.stop();
        else expireIn(timeoutMs, () => errorFactory?.() ?? new Error(`${label} timed out after ${timeoutMs / 1000}s`));
      },
      bearWith({ message, retryAt = 0 }) {
        const patience = timeoutMs ?? PATIENCE_MS;
        const isTooLong = retryAt - Date.now() > patience;
        if (isTooLong || waiter.setback === undefined)
          expireIn(isTooLong ? 0 : patience, () => new Error(waiter.setback));
        waiter.setback = message;
      },
    };
    completionWaiters.set(sessionId, waiter);
    waiter.refresh();
  });
}
