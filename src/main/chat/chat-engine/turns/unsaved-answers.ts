import type { SessionStatus } from '../../../../lib/types/session.ts';
import { mayPass } from '../../../database/sqlite-errors.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { workingSince } from '../sessions/shown-status.ts';

const RETRY_MS = 3_000;

/**
 * On a full disk an answer waits for room: people have seen it, and nobody else has it. So does the end of its turn, which
 * others follow. The thread says so meanwhile.
 */
export async function storeOnceThereIsRoom<T>(
  host: ChatEngine,
  sessionId: string,
  store: () => Promise<T>,
): Promise<T> {
  const { unsavedAnswers } = host.state;
  const write = Symbol(sessionId);
  try {
    for (;;) {
      try {
        return await store();
      } catch (error) {
        // A thread that was deleted, and the app's end, take the session with them.
        if (!mayPass(error) || !host.sessionRegistry.has(sessionId)) throw error;
        if (!unsavedAnswers.has(write))
          host.log.error('An answer could not be stored and is tried again:', { sessionId }, error);
        unsavedAnswers.set(write, sessionId);
        show(host, sessionId);
        await new Promise((resolve) => setTimeout(resolve, RETRY_MS).unref());
      }
    }
  } finally {
    if (unsavedAnswers.delete(write)) show(host, sessionId);
  }
}

/** What the windows show of its session meanwhile, whose turn may be over. */
export const unsavedStatus = (host: ChatEngine, sessionId: string): SessionStatus | undefined =>
  host.state.unsavedAnswers.values().some((unsaved) => unsaved === sessionId)
    ? { state: 'working', note: 'The answer is not saved yet', ...workingSince(host, sessionId) }
    : undefined;

function show(host: ChatEngine, sessionId: string): void {
  const status = unsavedStatus(host, sessionId) ?? host.sessionStatuses.get(sessionId) ?? { state: 'idle' };
  host.broadcast({ type: 'session.status', sessionId, status });
}
