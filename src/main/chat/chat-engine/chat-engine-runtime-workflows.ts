import type { EngineEvent } from '../../../lib/types/agent-event.ts';
import { isStreamEvent } from './chat-engine-turns-stream.ts';
import { EngineUnit } from './engine-unit.ts';

/** What reaches the windows. */
export class ChatEngineRuntimeWorkflows extends EngineUnit {
  /** Never waits. A page sees what led to an event before the event itself. */
  broadcast(event: EngineEvent): void {
    const { turns, 'turns-stream': stream } = this.host.units;
    if (event.type === 'session.status') turns.announceTurnActivityChange();
    if (isStreamEvent(event)) return stream.queueStreamBroadcast(event);
    stream.flushStreamBroadcasts();
    stream.deliver(event);
  }
}
