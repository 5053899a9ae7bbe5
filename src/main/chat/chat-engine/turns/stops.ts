import { timeOfMessageId } from '../../../../lib/ids.ts';
import type { ChatEngine } from '../chat-engine.ts';

/** Words for a thread that no agent has yet. */
export interface OnItsWay {
  threadId: string;
  /** A stop that was asked for after this is meant for them. */
  since: number;
}

/** Why a prompt opened no turn. */
export class StoppedEarlyError extends Error {
  override readonly name = 'StoppedEarlyError';

  constructor() {
    super('The turn was stopped before it started.');
  }
}

/** What waits for it stays as it is, as if the app had ended there. A refusal would be written down as a failure of the words. */
export const nextStart = new Promise<never>(() => {});

/** Whatever its harness still says belongs to a turn that is over. Answers the way back, for a stop that reached nobody. */
export function stopSession({ state }: ChatEngine, sessionId: string): () => void {
  const stop = Symbol(sessionId);
  state.userAbortedSessions.set(sessionId, stop);
  return () => {
    // Somebody may have stopped it again meanwhile.
    if (state.userAbortedSessions.get(sessionId) === stop) state.userAbortedSessions.delete(sessionId);
  };
}

/** The session's last turn was stopped, and its next one has yet to take over. */
export function isStopped({ state }: ChatEngine, sessionId: string): boolean {
  return state.userAbortedSessions.has(sessionId);
}

/** Nobody waits any more for what was asked in the session's turn. */
export function isCutShort(host: ChatEngine, sessionId: string): boolean {
  return isStopped(host, sessionId) || !host.sessionRegistry.has(sessionId);
}

/** Reaches whatever is on its way into the thread, be it here already or not. Nothing takes that back. */
export function stopThread(host: ChatEngine, threadId: string, askedAt: number): void {
  host.state.threadStops.set(threadId, Math.max(askedAt, lastStop(host, threadId)));
}

/** Since when the user's words are on their way. */
export function writtenAt(userMessageId: string): number {
  return timeOfMessageId(userMessageId) ?? Date.now();
}

/** Since when the app's own words are: the next stop reaches them, however late it arrives. */
export function lastStop({ state, threadManager }: ChatEngine, threadId: string): number {
  const stops = [state.threadStops.get(threadId) ?? 0, threadManager.findThread(threadId)?.settings?.lastStopAt ?? 0];
  // A clock may have been set back since.
  return Math.max(0, ...stops.filter((at) => at <= Date.now()));
}

export function wasStoppedSince(host: ChatEngine, { threadId, since }: OnItsWay): boolean {
  return since < lastStop(host, threadId);
}

export function refuseIfStopped(host: ChatEngine, words: OnItsWay, sessionId = ''): void {
  if (isStopped(host, sessionId) || wasStoppedSince(host, words)) throw new StoppedEarlyError();
}

/** From here on, a stop of the session is meant for the turn that these words open. */
export function takeOverSession(host: ChatEngine, sessionId: string, words: OnItsWay): void {
  refuseIfStopped(host, words);
  host.state.userAbortedSessions.delete(sessionId);
  host.state.workedSessions.delete(sessionId);
}
