import { EngineUnit } from './engine-unit.ts';
import { notAvailable } from './not-available.ts';

/** Everything that follows the end of a turn. */
export class ChatEngineTurnsSessionIdle extends EngineUnit {
  async onSessionIdle(_sessionId: string): Promise<void> {
    throw notAvailable('Ending a turn');
  }
}
