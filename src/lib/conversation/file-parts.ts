import type { AgentPart } from '../types/agent-message.ts';
import type { PromptAttachment } from '../types/driver.ts';

/** What a message of the user's shows of the files that came with it. */
export function fileParts(messageID: string, attachments: readonly PromptAttachment[]): AgentPart[] {
  return attachments.map(({ mime, url, filename }, index) => ({
    id: `${messageID}-file-${index}`,
    messageID,
    type: 'file',
    mime,
    url,
    ...(filename !== undefined && { filename }),
  }));
}
