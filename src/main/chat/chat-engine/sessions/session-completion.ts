import type { ChatEngine } from '../chat-engine.ts';
import type { CompletionWaiter } from '../engine-state.ts';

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
    clearTimeout(stale.timer);
    stale.reject(new Error(`${label} was replaced by a newer turn before it finished`));
  }
  return new Promise((resolve, reject) => {
    const waiter: CompletionWaiter = {
      active: false,
      resolve,
      reject,
      refresh() {
        clearTimeout(waiter.timer);
        if (timeoutMs === null) return;
        waiter.timer = setTimeout(() => {
          if (completionWaiters.get(sessionId) === waiter) completionWaiters.delete(sessionId);
          reject(errorFactory?.() ?? new Error(`${label} timed out after ${timeoutMs / 1000}s`));
        }, timeoutMs);
      },
    };
    completionWaiters.set(sessionId, waiter);
    waiter.refresh();
  });
}
