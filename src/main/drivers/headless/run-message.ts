import type { AgentEvent } from '../../../lib/types/agent-event.ts';
import type { AgentMessage, AgentPart } from '../../../lib/types/agent-message.ts';
import type { CliParseResult } from '../../../lib/types/driver.ts';

/** An answer as it grows from a harness's records. Every change comes back as what the driver has to apply. */
export class RunMessage {
  readonly sessionId: string;
  readonly id: string;
  readonly #createdAt: number;
  readonly #parts = new Map<string, AgentPart>();

  constructor(sessionId: string, id: string, createdAt = Date.now()) {
    this.sessionId = sessionId;
    this.id = id;
    this.#createdAt = createdAt;
  }

  get parts(): AgentPart[] {
    return [...this.#parts.values()];
  }

  part(id: string): AgentPart | undefined {
    return this.#parts.get(id);
  }

  snapshot(fields: Partial<AgentMessage> = {}): AgentMessage {
    return { id: this.id, role: 'assistant', parts: this.parts, createdAt: this.#createdAt, ...fields };
  }

  /** Replaces the part with this one's id, or adds it: at the end, but for the parts that are to follow it. */
  put(part: AgentPart, follows?: (other: AgentPart) => boolean): CliParseResult {
    const later = follows && !this.#parts.has(part.id) ? this.parts.filter(follows) : [];
    for (const { id } of later) this.#parts.delete(id);
    for (const each of [part, ...later]) this.#parts.set(each.id, each);
    return { messages: [this.snapshot()], events: [{ type: 'message.part.updated', sessionId: this.sessionId, part }] };
  }

  /** Streams words into a part, which is made for the first of them. */
  append(
    type: 'text' | 'reasoning',
    partId: string,
    delta: string,
    field: 'text' | 'summary' = 'text',
  ): CliParseResult {
    if (delta === '') return {};
    const { sessionId, id: messageId } = this;
    const known = this.#parts.get(partId);
    const last = known ? undefined : this.parts.at(-1);
    const part =
      known?.type === 'text' || known?.type === 'reasoning'
        ? known
        : { id: partId, messageID: messageId, type, text: '' };
    // A thought that is read from a file comes after the words it led to.
    const opened = known
      ? {}
      : this.put(part, (other) => type === 'reasoning' && other.type === 'text' && other === last);
    const before = field === 'text' ? part.text : 'summary' in part ? (part.summary ?? '') : '';
    this.#parts.set(partId, { ...part, [field]: before + delta });
    return joinResults(opened, {
      events: [{ type: 'message.part.delta', sessionId, messageId, partId, field, delta }],
    });
  }

  /** What still runs when its process has ended would look as if it ran for ever. */
  abortOpenTools(): CliParseResult {
    return joinResults(
      ...this.parts.flatMap((part) =>
        part.type === 'tool' && (part.state.status === 'pending' || part.state.status === 'running')
          ? [this.put({ ...part, state: { ...part.state, status: 'aborted' } })]
          : [],
      ),
    );
  }
}

/** Snapshots are applied before all events, so a result that streams words is never followed by one with a snapshot. */
export function joinResults(...results: readonly (CliParseResult | undefined)[]): CliParseResult {
  const nativeSessionId = results.findLast((result) => result?.nativeSessionId)?.nativeSessionId;
  return {
    ...(nativeSessionId && { nativeSessionId }),
    messages: results.flatMap((result) => result?.messages ?? []),
    events: results.flatMap((result): AgentEvent[] => result?.events ?? []),
  };
}
