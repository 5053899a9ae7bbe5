import type { SessionStatus } from '../../../../lib/types/session.ts';
import { mayPass } from '../../../database/sqlite-errors.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { publishWorkingNote, setSessionStatus } from '../sessions/shown-status.ts';

const RETRY_MS = 3_000;
const NOTE = 'The answer is not saved yet';

/**
 * On a full disk an answer waits for room: people have seen it, and nobody else has it. So does the end of its turn, which
 * others follow. The thread says so meanwhile.
 */
export async function storeOnceThereIsRoom<T>(
  host: ChatEngine,
  sessionId: string,
  store: () => Promise<T>,
): Promise<T> {
  /** What the note stands in for. The turn may have ended between two tries. */
  let status: SessionStatus | undefined;
  for (;;) {
    try {
      const stored = await store();
      if (status && isUnsaved(host, sessionId)) setSessionStatus(host, sessionId, status);
      return stored;
    } catch (error) {
      // A thread that was deleted, and the app's end, take the session with them.
      if (!mayPass(error) || !host.sessionRegistry.has(sessionId)) throw error;
      if (!isUnsaved(host, sessionId)) {
        host.log.error('An answer could not be stored and is tried again:', { sessionId }, error);
        status = host.sessionStatuses.get(sessionId) ?? { state: 'idle' };
        publishWorkingNote(host, sessionId, NOTE);
      }
      await new Promise((resolve) => setTimeout(resolve, RETRY_MS).unref());
    }
  }
}

/** A quit would lose the session's last answer. */
export const isUnsaved = ({ sessionStatuses }: ChatEngine, sessionId: string): boolean =>
  sessionStatuses.get(sessionId)?.note === NOTE;
