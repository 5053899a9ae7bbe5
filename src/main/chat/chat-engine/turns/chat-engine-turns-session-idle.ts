import { EngineUnit } from '../engine-unit.ts';
import { endTurn } from './turn-end.ts';

/** Everything that follows the end of a turn. */
export class ChatEngineTurnsSessionIdle extends EngineUnit {
  async onSessionIdle(sessionId: string): Promise<void> {
    const record = this.host.sessionRegistry.get(sessionId);
    if (record && !record.ephemeral) await endTurn(this.host, record);
  }
}
