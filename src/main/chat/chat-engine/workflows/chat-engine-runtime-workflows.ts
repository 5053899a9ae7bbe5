/*
 * Sorts a prompt's attachments into those that can still be read and those that cannot, reports
 * the latter by label in the log and through `tellLeftOut`, and returns the rest.
 */
import { access, constants } from 'node:fs/promises';
import { succeeds } from '../../../../lib/async/succeeds.ts';
import type { PromptAttachment } from '../../../../lib/types/driver.ts';
import { attachmentLabel, attachmentTarget, isRemoteAttachment } from '../../../drivers/attachment-reference.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { tellLeftOut } from '../messages/left-out.ts';

/** The files of an earlier prompt that still exist: a missing one would fail the whole turn that goes on with it. */
export async function relayAttachments(
  host: ChatEngine,
  projectId: string,
  threadId: string,
  attachments: readonly PromptAttachment[],
): Promise<PromptAttachment[]> {
  // Results keep the order of the attachments, so both filters below can pair them by index:
  // `[true, false, true]` reports the second and returns the first and third.
  const readable = await Promise.all(attachments.map(isReadableAttachment));
  const dropped = attachments.filter((_, index) => !readable[index]).map(attachmentLabel);
  if (dropped.length > 0) {
    host.log.info('Dropped missing files from a continuation relay', { projectId, threadId, dropped });
    await tellLeftOut(host, projectId, threadId, [`Files that are not there any more: ${dropped.join(', ')}`]);
  }
  return attachments.filter((_, index) => readable[index]);
}

async function isReadableAttachment(attachment: PromptAttachment): Promise<boolean> {
  // Neither kind is looked up on disk, so a remote one passes even if it is gone.
  if (isRemoteAttachment(attachment) || attachment.url.startsWith('data:')) return true;
  // A file that exists but may not be read counts as missing too.
  return succeeds(attachmentTarget(attachment).then((path) => access(path, constants.R_OK)));
}
