import { createHash, randomUUID } from 'node:crypto';
import { previewTargetId, type PreviewFolder, type PreviewTarget } from '../../../lib/design/preview-identity.ts';

export const SCREEN_TAB_PREFIX = 'browser:screen:';
export const BOARD_TAB_PREFIX = 'browser:board:';

export const newTabId = (prefix = 'browser:'): string => prefix + randomUUID();

/** One composition always has the same hidden tab, also after the window's page has loaded anew. */
export const compositionBoardTabId = ({ projectId, threadId, directory }: PreviewFolder): string =>
  BOARD_TAB_PREFIX + digestOf(projectId, threadId, directory);

/** And one screen of a design the same tab. */
export const designScreenTabId = (screen: PreviewTarget): string =>
  SCREEN_TAB_PREFIX + digestOf(previewTargetId(screen));

const digestOf = (...parts: string[]): string =>
  createHash('sha256').update(parts.join('\0')).digest('hex').slice(0, 32);
