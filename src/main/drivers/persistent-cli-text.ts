import type { PromptAttachment } from '../../lib/types/driver.ts';
import { isRecord } from '../../lib/validation.ts';

export interface OutboundMessage {
  text: string;
  attachments: PromptAttachment[];
}

/** What a harness without a memory is told when its turn starts again with a new instruction. */
export function restartedPrompt(previous: OutboundMessage, steer: OutboundMessage): OutboundMessage {
  return {
    text: [
      'Continue the active task using the steering update below. Reroruv restarted this stateless harness turn to deliver it.',
      `Active user request:\n${previous.text}`,
      `User steering update:\n${steer.text}`,
    ].join('\n\n'),
    attachments: [...previous.attachments, ...steer.attachments],
  };
}

/** A harness's tool result as text; nothing for what has none. */
export function serializeContent(value: unknown): string | undefined {
  if (typeof value === 'string') return value;
  if (Array.isArray(value)) return value.map(serializeContent).filter(Boolean).join('\n');
  if (!isRecord(value)) return undefined;
  if (typeof value['text'] === 'string') return value['text'];
  return typeof value['content'] === 'string' ? value['content'] : JSON.stringify(value);
}
