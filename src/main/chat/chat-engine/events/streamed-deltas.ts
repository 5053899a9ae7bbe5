import type { PartDeltaEvent } from '../../../../lib/types/agent-event.ts';
import type { SessionRecord } from '../../../../lib/types/session.ts';

/** Half of what one line of the log may hold; a longer one would be left out there. */
const MAX_JOINED_LENGTH = 8_192;
/** No longer than windows wait for the same text. */
const FLUSH_INTERVAL_MS = 16;

interface WaitingDelta {
  record: SessionRecord;
  event: PartDeltaEvent;
}

/** Joins the words of a stream on their way to its log, which would otherwise get a line for each. */
export class StreamedDeltas {
  readonly #write: (record: SessionRecord, event: PartDeltaEvent) => void;
  /** By session id. */
  readonly #waiting = new Map<string, WaitingDelta>();
  #timer: ReturnType<typeof setTimeout> | undefined;

  constructor(write: (record: SessionRecord, event: PartDeltaEvent) => void) {
    this.#write = write;
  }

  add(record: SessionRecord, event: PartDeltaEvent): void {
    const { sessionId } = event;
    const waiting = this.#waiting.get(sessionId);
    if (waiting && waiting.record === record && continues(waiting.event, event)) {
      waiting.event = { ...event, delta: waiting.event.delta + event.delta };
    } else {
      this.flush(sessionId);
      this.#waiting.set(sessionId, { record, event });
    }
    if (!this.#timer) this.#timer = setTimeout(() => this.flushAll(), FLUSH_INTERVAL_MS);
  }

  /** Before anything else of the session is written. */
  flush(sessionId: string): void {
    const waiting = this.#waiting.get(sessionId);
    if (!waiting) return;
    this.#waiting.delete(sessionId);
    const { record, event } = waiting;
    for (let at = 0; at < event.delta.length; at += MAX_JOINED_LENGTH)
      this.#write(record, { ...event, delta: event.delta.slice(at, at + MAX_JOINED_LENGTH) });
  }

  flushAll(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    for (const sessionId of this.#waiting.keys()) this.flush(sessionId);
  }
}

function continues(earlier: PartDeltaEvent, next: PartDeltaEvent): boolean {
  return (
    earlier.partId === next.partId &&
    earlier.field === next.field &&
    earlier.messageId === next.messageId &&
    earlier.delta.length + next.delta.length <= MAX_JOINED_LENGTH
  );
}
