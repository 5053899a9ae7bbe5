import { EngineUnit } from './engine-unit.ts';
import { notAvailable } from './not-available.ts';

/** The engine's end at quit, and the release of what idle projects hold. */
export class ChatEngineLifecycleShutdown extends EngineUnit {
  async dispose(): Promise<void> {
    throw notAvailable('Stopping the conversation engine');
  }

  /** Never rejects. */
  async terminateActiveConnections(): Promise<void> {
    throw notAvailable('Closing the connections of harnesses');
  }

  /** Never rejects. */
  async terminateActiveWork(): Promise<void> {
    throw notAvailable('Stopping the work of harnesses');
  }

  /** After every registration of a session. */
  syncIdleReaper(): void {}
}
