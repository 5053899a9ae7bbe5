import { createHash, randomUUID } from 'node:crypto';

export const AGENT_TAB_PREFIX = 'browser:agent:';

export const newTabId = (prefix = 'browser:'): string => prefix + randomUUID();

/** One composition always has the same hidden tab, also after the window's page has loaded anew. */
export function compositionBoardTabId(board: { projectId: string; threadId: string; directory: string }): string {
  const digest = createHash('sha256').update([board.projectId, board.threadId, board.directory].join('\0'));
  return `browser:board:${digest.digest('hex').slice(0, 32)}`;
}
