import type { ChatEngine } from '../chat-engine.ts';
import { opensTurn } from './turn-boundaries.ts';

const NEAR_BOUNDARY_ROWS = 12;
const WIDE_BOUNDARY_ROWS = 80;

/** When the newest prompt that opened a turn was written; nothing when only continuations are near. */
export async function currentTurnStartTs(
  host: ChatEngine,
  projectId: string,
  threadId: string,
): Promise<number | undefined> {
  for (const rows of [NEAR_BOUNDARY_ROWS, WIDE_BOUNDARY_ROWS]) {
    const { messages, hasOlder } = await host.threadManager.loadMessagePage(projectId, threadId, undefined, rows);
    const boundary = messages.findLast(opensTurn);
    if (boundary) return boundary.createdAt || undefined;
    if (!hasOlder) return undefined;
  }
  return undefined;
}
