/*
 * Lets a window load parts of a turn's stream for one thread. The single handler checks the query
 * first, then waits for the thread, and asks the conversations with the IDs that the wait gave
 * back. The query is rebuilt field by field, so what the window sent beyond the known fields goes
 * no further.
 */
import { assertRecord, validateBoolean, validateBoundedInteger, validateBoundedString } from '../../lib/validation.ts';
import type { TurnStreamParts, TurnStreamQuery } from '../chat/chat-engine/events/working-trace.ts';
import type { HandlerFunctions } from '../core/handler-context.ts';
import type { TrustedIpcMain } from '../ipc/trusted-ipc-main.ts';
import { optional } from '../ipc/validation/fields.ts';

interface ThreadStreamContext {
  ipc: Pick<TrustedIpcMain, 'handle'>;
  waitForThreadReady: HandlerFunctions['waitForThreadReady'];
  conversations: {
    loadTurnStreamParts(projectId: string, threadId: string, query: TurnStreamQuery): Promise<TurnStreamParts>;
  };
}

/** What a window that comes late is shown of the turn in flight. */
export function registerThreadStreamHandlers({ ipc, waitForThreadReady, conversations }: ThreadStreamContext): void {
  ipc.handle('thread:loadStreamParts', async (_event, projectId, threadId, query) => {
    // Checked before the wait, so a malformed query fails without waiting for the thread.
    const checked = validateTurnStreamQuery(query);
    const ids = await waitForThreadReady(projectId, threadId);
    return conversations.loadTurnStreamParts(ids.projectId, ids.threadId, checked);
  });
}

function validateTurnStreamQuery(value: unknown): TurnStreamQuery {
  // No query is an empty one, which leaves each choice to loadTurnStreamParts.
  if (value === undefined || value === null) return {};
  const query = assertRecord(value, 'Stream query');
  // Takes the label first and returns the check, the form in which optional wants its third
  // argument.
  const time = (label: string) => (given: unknown) => validateBoundedInteger(given, label, 0, Number.MAX_SAFE_INTEGER);
  const flag = (label: string) => (given: unknown) => validateBoolean(given, label);
  return {
    ...optional(query, 'limit', (limit) => validateBoundedInteger(limit, 'Stream page limit', 1, 100)),
    // Harnesses name their parts as they like.
    ...optional(query, 'beforeId', (id) => validateBoundedString(id, 'Stream part ID', 1, 1_024)),
    ...optional(query, 'changedSince', time('Stream cursor')),
    ...optional(query, 'turnEndTs', time('Turn end')),
    ...optional(query, 'completedTurns', flag('Completed turns')),
    ...optional(query, 'summaryOnly', flag('Summary only')),
  };
}
