import type { AttachmentScope, PathlessAttachment } from './page-api.ts';
import { channel } from './channel.ts';

/** Files without a path on disk travel whole through memory. */
export const MAX_PATHLESS_ATTACHMENT_BYTES = 32 * 1024 * 1024;

/** Requests of the page bridge itself. No contract lists them, so no page can make them with arguments of its own. */
export const bridgeInvokes = {
  'file:registerSelection':
    channel<(selection: string | PathlessAttachment, scope?: AttachmentScope) => string | null>(),
  'network:restored': channel<() => void>(),
  'network:lost': channel<() => void>(),
};

export const bridgeSends = {
  'projectFiles:startDrag':
    channel<(projectId: string, paths: string[], scopeBucketId?: string, threadId?: string) => void>(),
};
