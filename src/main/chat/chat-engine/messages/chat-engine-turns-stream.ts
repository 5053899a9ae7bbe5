import type { EngineEvent, PartDeltaEvent } from '../../../../lib/types/agent-event.ts';
import { sendToRenderer } from '../../../ipc/renderer-delivery.ts';
import { EngineUnit } from '../engine-unit.ts';

/** About one frame of a display. */
const FLUSH_INTERVAL_MS = 16;

/** What waits for the next flush about one part, one session's usage or one session's state. */
export interface StreamSlot {
  latest?: EngineEvent;
  /** Text that came after `latest`, by field. */
  deltas: Map<string, PartDeltaEvent>;
}

/** Harnesses stream faster than anybody can look: windows get the newest state of each part once a frame. */
export class ChatEngineTurnsStream extends EngineUnit {
  /** Hundreds come a second, so this touches no window. */
  queueStreamBroadcast(news: EngineEvent): void {
    const { state } = this.host;
    const event = placed(state.writtenLengths, news);
    const key = slotKey(event);
    let slot = state.pendingStreamBroadcasts.get(key);
    if (!slot) state.pendingStreamBroadcasts.set(key, (slot = { deltas: new Map() }));
    if (event.type === 'message.part.delta') {
      const waiting = slot.deltas.get(event.field);
      slot.deltas.set(event.field, waiting ? { ...waiting, delta: waiting.delta + event.delta } : event);
    } else {
      slot.latest = event;
      // A snapshot holds the text of every delta before it.
      slot.deltas.clear();
    }
    state.streamBroadcastTimer ??= setTimeout(() => this.#flushWhenWritten(), FLUSH_INTERVAL_MS);
  }

  /** A log that is being made or rewritten holds its words back for a frame. */
  #flushWhenWritten(): void {
    const { state, units } = this.host;
    units.turns.writeStreamedWords();
    if (state.unwrittenStreamLines.size === 0) this.flushStreamBroadcasts();
    else state.streamBroadcastTimer = setTimeout(() => this.#flushWhenWritten(), FLUSH_INTERVAL_MS);
  }

  /** What a window shows is in its log, and so outlives a crash. */
  flushStreamBroadcasts(): void {
    const { state, units } = this.host;
    units.turns.writeStreamedWords();
    if (state.streamBroadcastTimer) clearTimeout(state.streamBroadcastTimer);
    state.streamBroadcastTimer = null;
    const slots = [...state.pendingStreamBroadcasts.values()];
    state.pendingStreamBroadcasts.clear();
    for (const { latest, deltas } of slots) {
      if (latest) this.deliver(latest);
      for (const delta of deltas.values()) this.deliver(delta);
    }
  }

  /** To every window here, and to the instances that show the thread too. */
  deliver(event: EngineEvent): void {
    for (const { contents } of this.host.state.windows.all()) sendToRenderer(contents, 'agent:event', event);
    // Only the instance that asks can take the answer.
    if (event.type !== 'imageDescriptor.error' && event.type !== 'imageDescriptor.resolved')
      this.host.state.eventBus.publishAgentEvent(event);
  }
}

/** Such an event is replaced by the next of its kind. */
export function isStreamEvent(event: EngineEvent): boolean {
  switch (event.type) {
    case 'message.part.updated':
    case 'message.part.delta':
    case 'usage.updated':
      return true;
    case 'session.status':
      return event.status.state === 'working';
    default:
      return false;
  }
}

/** Says of words where in their part they stand. */
function placed(lengths: Map<string, Map<string, number>>, event: EngineEvent): EngineEvent {
  if (event.type === 'message.part.updated' && (event.part.type === 'text' || event.part.type === 'reasoning')) {
    const { part, sessionId } = event;
    const known = lengths.getOrInsertComputed(sessionId, () => new Map<string, number>());
    const texts = { text: part.text, summary: part.type === 'reasoning' ? part.summary : undefined };
    // A snapshot that is cut short takes nothing away.
    for (const [field, text = ''] of Object.entries(texts))
      known.set(`${field} ${part.id}`, Math.max(known.get(`${field} ${part.id}`) ?? 0, text.length));
  }
  if (event.type !== 'message.part.delta') return event;
  const known = lengths.get(event.sessionId);
  const key = `${event.field} ${event.partId}`;
  const at = known?.get(key);
  if (at === undefined) return event;
  known?.set(key, at + event.delta.length);
  return { ...event, at };
}

function slotKey(event: EngineEvent): string {
  if (event.type === 'message.part.updated') return partKey(event.sessionId, event.part.messageID, event.part.id);
  if (event.type === 'message.part.delta') return partKey(event.sessionId, event.messageId, event.partId);
  if (event.type === 'usage.updated') return `${event.type}\0${event.sessionId}\0${event.messageId}`;
  return `${event.type}\0${'sessionId' in event ? event.sessionId : ''}`;
}

function partKey(sessionId: string, messageId: string, partId: string): string {
  return `part\0${sessionId}\0${messageId}\0${partId}`;
}
