import { appendPartDelta, mergeParts } from '../../../lib/conversation/agent-part-merge.ts';
import type { AgentEvent } from '../../../lib/types/agent-event.ts';
import type { AgentMessage, AgentPart } from '../../../lib/types/agent-message.ts';

/** OpenCode stores a text when it is finished. Until then it is kept here, so that a killed server takes no word back. */
export class UnsavedWords {
  readonly #bySession = new Map<string, Map<string, AgentPart>>();

  note(event: AgentEvent): void {
    if (event.type === 'message.part.delta') {
      const parts = this.#bySession.get(event.sessionId);
      const part = parts?.get(event.partId);
      if (part) parts?.set(part.id, appendPartDelta(part, event.field, event.delta));
    } else if (event.type === 'message.part.updated') {
      const { sessionId, part } = event;
      if (part.type !== 'text' && part.type !== 'reasoning') return;
      const parts = this.#bySession.get(sessionId) ?? new Map<string, AgentPart>();
      // A part is told twice: empty when it begins, and whole when it is stored.
      if (parts.has(part.id) && part.text !== '') parts.delete(part.id);
      else if (part.text === '') parts.set(part.id, part);
      if (parts.size > 0) this.#bySession.set(sessionId, parts);
      else this.forget(sessionId);
    }
  }

  /** As the harness's own, which tells the app to keep the words when a later read lacks them. */
  addTo(sessionId: string, message: AgentMessage): AgentMessage {
    const unsaved = [...(this.#bySession.get(sessionId)?.values() ?? [])].filter(
      (part) => part.messageID === message.id && 'text' in part && part.text !== '',
    );
    if (unsaved.length === 0) return message;
    return { ...message, origin: 'harness', visibility: 'conversation', parts: mergeParts(message.parts, unsaved) };
  }

  forget(sessionId: string): void {
    this.#bySession.delete(sessionId);
  }
}
