import { createHash, randomUUID } from 'node:crypto';
import { AGENT_TAB_PREFIX } from '../../../lib/browser/tab-id.ts';
import { previewTargetId, type PreviewFolder, type PreviewTarget } from '../../../lib/design/preview-identity.ts';

export const SCREEN_TAB_PREFIX = 'browser:screen:';
export const BOARD_TAB_PREFIX = 'browser:board:';

export const newTabId = (prefix = 'browser:'): string => prefix + randomUUID();

/** An agent's own tab is the same after a restart, too, when its row is still there. */
export const agentTabId = ({ projectId, threadId }: { projectId: string; threadId: string }): string =>
  AGENT_TAB_PREFIX + digestOf(projectId, threadId);

/** One composition always has the same hidden tab, also after the window's page has loaded anew. */
export const compositionBoardTabId = ({ projectId, threadId, directory }: PreviewFolder): string =>
  BOARD_TAB_PREFIX + digestOf(projectId, threadId, directory);

/** And one screen of a design the same tab. */
export const designScreenTabId = (screen: PreviewTarget): string =>
  SCREEN_TAB_PREFIX + digestOf(previewTargetId(screen));

const digestOf = (...parts: string[]): string =>
  createHash('sha256').update(parts.join('\0')).digest('hex').slice(0, 32);
