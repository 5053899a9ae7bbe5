import type { AgentEvent } from '../../../../lib/types/agent-event.ts';
import { updateCompletionWaiter } from '../turns/completion-waiters.ts';
import { EngineUnit } from '../engine-unit.ts';
import { noteProgress } from './provider-waits.ts';

/** Waits for the network and for providers, and what follows when they are over. */
export class ChatEngineRuntimeConnectivity extends EngineUnit {
  /** Called with every event of a session that somebody may wait for. */
  updateCompletionWaiter(event: AgentEvent): void {
    updateCompletionWaiter(this.host, event);
    noteProgress(this.host, event);
  }

  /** Work that nobody's turn owns is begun only where no other instance can be at it. */
  deferAutomaticResumeToLiveInstance(reason: string): boolean {
    if (!this.host.state.instances.hasOtherLiveInstance()) return false;
    this.host.log.info('Automatic resume left to another live instance', { reason });
    return true;
  }
}
