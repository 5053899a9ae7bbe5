/*
 * Answers each request for a turn's start with a rejected promise, never with undefined.
 */
import type { ChatEngine } from './chat-engine.ts';
import { notAvailable } from './not-available.ts';

export async function currentTurnStartTs(_host: ChatEngine, _projectId: string, _threadId: string): Promise<number | undefined> {
  throw notAvailable('The beginning of a turn');
}
