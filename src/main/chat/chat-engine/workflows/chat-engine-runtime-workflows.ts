import { access, constants } from 'node:fs/promises';
import { succeeds } from '../../../../lib/async/succeeds.ts';
import type { PromptAttachment } from '../../../../lib/types/driver.ts';
import { attachmentLabel, attachmentTarget, isRemoteAttachment } from '../../../drivers/attachment-reference.ts';
import type { ChatEngine } from '../chat-engine.ts';

/** The files of an earlier prompt that still exist: a missing one would fail the whole turn that goes on with it. */
export async function relayAttachments(
  { log }: ChatEngine,
  projectId: string,
  threadId: string,
  attachments: readonly PromptAttachment[],
): Promise<PromptAttachment[]> {
  const readable = await Promise.all(attachments.map(isReadableAttachment));
  const dropped = attachments.filter((_, index) => !readable[index]).map(attachmentLabel);
  if (dropped.length > 0) log.info('Dropped missing files from a continuation relay', { projectId, threadId, dropped });
  return attachments.filter((_, index) => readable[index]);
}

async function isReadableAttachment(attachment: PromptAttachment): Promise<boolean> {
  if (isRemoteAttachment(attachment) || attachment.url.startsWith('data:')) return true;
  return succeeds(attachmentTarget(attachment).then((path) => access(path, constants.R_OK)));
}
