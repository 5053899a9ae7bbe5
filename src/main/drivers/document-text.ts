import { errorText } from '../../lib/error-text.ts';
import { lazy } from '../../lib/async/lazy.ts';
import type { PromptAttachment } from '../../lib/types/driver.ts';
import { Logger } from '../base/logger.ts';
import { createBackgroundIo } from '../system/background-io.ts';
import { documentAttachmentLabel, formatDocumentAsText, isDocumentAttachment } from './document-attachment-meta.ts';

const backgroundIo = lazy(createBackgroundIo);

/** What a message says of an attached document. Nothing for one that can't be read, and for any other file: the agent gets the file alone. */
export async function documentAsText(attachment: PromptAttachment): Promise<string | undefined> {
  if (!isDocumentAttachment(attachment)) return undefined;
  // Here, a large one would hold up every window for half a second.
  const text = await backgroundIo()({ kind: 'document', preview: false, attachment }).catch((error: unknown) =>
    Logger.error(`The text of ${documentAttachmentLabel(attachment)} is missing in a message:`, errorText(error)),
  );
  return text ? formatDocumentAsText(attachment, text) : undefined;
}
