import type { AgentEvent } from '../../../lib/types/agent-event.ts';
import type { AgentDriver } from '../../../lib/types/driver.ts';
import { EngineUnit } from './engine-unit.ts';
import { notAvailable } from './not-available.ts';

/** The driver and folder of a turn, and what drivers report. */
export class ChatEngineTurns extends EngineUnit {
  async resolve(_projectId: string, _driverId: string, _threadId?: string, _accountId?: string): Promise<{ driver: AgentDriver; projectPath: string }> {
    throw notAvailable('Choosing a harness');
  }

  async resolveProjectPath(_projectId: string): Promise<string> {
    throw notAvailable('The folder of a project');
  }

  handleDriverEvent(_driverId: string, _event: AgentEvent, _driver?: AgentDriver): void {
    throw notAvailable('Following a harness');
  }

  /** Every driver the engine holds. */
  allDrivers(): AgentDriver[] {
    return [...this.host.drivers.values(), ...this.host.state.accountDrivers.values()];
  }

  driverHoldsTurn(sessionId: string, driverId: string, driver?: AgentDriver): boolean {
    try {
      return (driver ?? this.host.drivers.get(driverId))?.hasActiveTurn?.(sessionId) ?? false;
    } catch {
      return false;
    }
  }

  /** Tells the other instances when the set of threads that work here has changed. */
  announceTurnActivityChange(): void {}

  /** The nudge with the request the turn has not answered yet. */
  async continuationTurnRequest(_projectId: string, _threadId: string, _nudge: string): Promise<{ text: string; attachments: [] }> {
    throw notAvailable('Continuing a turn');
  }
}
