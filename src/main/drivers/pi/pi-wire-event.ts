import type { AgentSessionEvent } from '@earendil-works/pi-coding-agent';
import type { UnknownRecord } from '../../../lib/validation.ts';

/** An event of Pi's library as its RPC mode writes it: without the whole message that comes with every few words. */
export function toWireEvent(event: AgentSessionEvent): UnknownRecord {
  if (event.type !== 'message_update') return { ...event };
  const update = event.assistantMessageEvent;
  const block = update.type === 'toolcall_start' ? update.partial.content[update.contentIndex] : undefined;
  const call = block?.type === 'toolCall' && { id: block.id, toolName: block.name };
  return { type: event.type, assistantMessageEvent: { ...update, ...call, partial: undefined } };
}
