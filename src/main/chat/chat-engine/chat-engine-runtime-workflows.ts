import type { EngineEvent } from '../../../lib/types/agent-event.ts';
import { sendToRenderer } from '../../ipc/renderer-delivery.ts';
import { EngineUnit } from './engine-unit.ts';

/** What reaches the windows. */
export class ChatEngineRuntimeWorkflows extends EngineUnit {
  broadcast(event: EngineEvent): void {
    for (const { contents } of this.host.state.windows.all()) sendToRenderer(contents, 'agent:event', event);
  }
}
