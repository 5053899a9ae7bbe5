import { join } from 'node:path';
import type { TurnSendOptions } from '../../../lib/types/driver.ts';
import { attachmentBytes, attachmentTarget, isRemoteAttachment } from '../attachment-reference.ts';
import { materializeAttachment } from '../attachment-staging.ts';
import { inlineSvgAttachments, isSvgAttachment } from '../attachment-text.ts';
import { documentAsText } from '../document-text.ts';
import type { PiImage, PiPrompt } from './pi-client.ts';
import type { PiElsewhere } from './pi-elsewhere.ts';

/**
 * Pi takes text, pictures and the paths of local files. A picture goes both ways, so that a model which is not given it
 * still knows where it lies; a document's text comes along, since Pi's tools cannot read one.
 */
export async function composePiPrompt(
  { sessionId, text, attachments }: Pick<TurnSendOptions, 'sessionId' | 'text' | 'attachments'>,
  projectPath: string,
  elsewhere?: Pick<PiElsewhere, 'placeAttachment'>,
): Promise<PiPrompt> {
  const pieces = [await inlineSvgAttachments(attachments)];
  const images: PiImage[] = [];
  for (const attachment of attachments.filter((each) => !isSvgAttachment(each))) {
    const staged = elsewhere
      ? attachment
      : await materializeAttachment(attachment, join(projectPath, '.tdl/tmp/attachments'));
    const path =
      elsewhere && !isRemoteAttachment(staged)
        ? await elsewhere.placeAttachment(sessionId, staged)
        : await attachmentTarget(staged);
    const isImage = staged.mime.toLowerCase().startsWith('image/') && !isRemoteAttachment(staged);
    pieces.push(`Attached ${isImage ? 'image file' : 'file'}: ${path}`);
    if (isImage) {
      images.push({ type: 'image', data: (await attachmentBytes(staged)).toString('base64'), mimeType: staged.mime });
    } else pieces.push((await documentAsText(staged)) ?? '');
  }
  return { message: [...pieces, text].filter(Boolean).join('\n\n'), ...(images.length > 0 && { images }) };
}
