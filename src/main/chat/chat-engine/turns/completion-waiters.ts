/*
 * Settles the promise-like waiter a session may have in the engine state, driven by the events
 * reported for that session. Signs of output mark the waiter active and refresh it, an error
 * rejects it, and idle decides between result and failure from what was gathered before. Events
 * for a session without a waiter change nothing.
 */
import type { AgentEvent } from '../../../../lib/types/agent-event.ts';
import type { ChatEngine } from '../chat-engine.ts';
import type { CompletionWaiter } from '../engine-state.ts';

const FAILED = 'Agent session failed';

/** The app ends before the turn does; what it was for can go on at the next start. */
export class AppClosingError extends Error {
  override readonly name = 'AppClosingError';

  constructor() {
    super('Reroruv is shutting down');
  }
}

/** A conversation could not be summarised between two turns. */
export class SummaryFailedError extends Error {
  override readonly name = 'SummaryFailedError';
}

/** Takes the waiter out before it is settled, so that it is settled once. */
export function clearCompletionWaiter({ state }: ChatEngine, sessionId: string): CompletionWaiter | undefined {
  const waiter = state.completionWaiters.get(sessionId);
  waiter?.timer?.stop();
  state.completionWaiters.delete(sessionId);
  return waiter;
}

/** For a run that somebody stopped. */
export function rejectCompletionWaiter(host: ChatEngine, sessionId: string, message: string): void {
  clearCompletionWaiter(host, sessionId)?.reject(new Error(message));
}

export function updateCompletionWaiter(host: ChatEngine, event: AgentEvent): void {
  if (event.type === 'catalog.updated') return;
  const { sessionId } = event;
  const waiter = host.state.completionWaiters.get(sessionId);
  if (!waiter) return;
  switch (event.type) {
    case 'message.completed':
      // A later message without structured output leaves the earlier value in place; one that
      // carries its own replaces it.
      if (event.structuredOutput !== undefined) waiter.structuredOutput = event.structuredOutput;
      return showActive(waiter);
    case 'message.part.updated':
    case 'message.part.delta':
      return showActive(waiter);
    case 'session.error':
      // With `||`, an empty error text also becomes the FAILED message.
      return rejectCompletionWaiter(host, sessionId, event.error || FAILED);
    case 'session.idle':
      return resolveWaiter(host, sessionId);
    case 'session.status': {
      const { state, issue } = event.status;
      // Idle can come as this status and as `session.idle`; whichever is second finds no waiter
      // and returns early.
      if (state === 'idle') return resolveWaiter(host, sessionId);
      if (state === 'error') return rejectCompletionWaiter(host, sessionId, issue?.message || FAILED);
      if (state === 'waiting' && issue) return waiter.bearWith(issue);
      return showActive(waiter);
    }
  }
}

function showActive(waiter: CompletionWaiter): void {
  waiter.active = true;
  // Fresh activity clears the setback, which would otherwise turn the next idle into a rejection.
  delete waiter.setback;
  waiter.refresh();
}

function resolveWaiter(host: ChatEngine, sessionId: string): void {
  const waiter = clearCompletionWaiter(host, sessionId);
  // Checked before `active`: a run that produced output and then met a setback still rejects with
  // the setback's text.
  if (waiter?.setback !== undefined) waiter.reject(new Error(waiter.setback));
  else if (waiter?.active) waiter.resolve(waiter.structuredOutput);
  else waiter?.reject(new Error('Agent session ended without producing any output'));
}
