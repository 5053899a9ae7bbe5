import type { AgentEvent, PartDeltaEvent } from '../../../../lib/types/agent-event.ts';
import { hasSecretMasks, maskContent, maskText, openSecretLength } from '../../../base/secret-masks.ts';

/** A driver's listener that hands on its parts without the secrets of their thread. */
export function maskingListener(
  threadOf: (sessionId: string) => string | undefined,
  deliver: (event: AgentEvent) => void,
): (event: AgentEvent) => void {
  /** By session id: the end of a stream, kept back until it is known not to begin a secret. */
  const held = new Map<string, PartDeltaEvent>();
  return (event) => {
    if (event.type === 'catalog.updated' || event.type === 'usage.updated') return deliver(event);
    const { sessionId } = event;
    const threadId = threadOf(sessionId);
    const before = held.get(sessionId);
    held.delete(sessionId);
    if (event.type !== 'message.part.delta' || !hasSecretMasks(threadId)) {
      if (before) deliver(before);
      const isMasked = event.type === 'message.part.updated' && hasSecretMasks(threadId);
      return deliver(isMasked ? { ...event, part: maskContent(threadId, event.part) } : event);
    }
    const continues = before?.partId === event.partId && before.field === event.field;
    if (before && !continues) deliver(before);
    const text = maskText(threadId, (continues ? before.delta : '') + event.delta);
    const safe = text.length - openSecretLength(threadId, text);
    if (safe < text.length) held.set(sessionId, { ...event, delta: text.slice(safe) });
    if (safe > 0) deliver({ ...event, delta: text.slice(0, safe) });
  };
}
