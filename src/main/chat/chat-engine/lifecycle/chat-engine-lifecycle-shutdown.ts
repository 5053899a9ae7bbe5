import { isRemoteVantleId, isVantleSessionId } from '../../../../lib/vantles/vantle.ts';
import { EngineUnit } from '../engine-unit.ts';
import { stopSession } from '../turns/stops.ts';
import { driverForRuntime } from '../turns/chat-engine-turns-dispatch.ts';

/** The engine's end at quit, and the release of what idle projects hold. */
export class ChatEngineLifecycleShutdown extends EngineUnit {
  /** Ends every session at work here, because the user agreed to close the app over it. Never rejects. */
  async terminateActiveConnections(): Promise<void> {
    const { sessionRegistry, sessionStatuses, log } = this.host;
    await Promise.all(
      [...sessionRegistry.values()].map(async ({ sessionId, driverId, accountId, projectPath, activeTurnVantleId }) => {
        if (isVantleSessionId(sessionId) || isRemoteVantleId(activeTurnVantleId)) return;
        const status = sessionStatuses.get(sessionId)?.state;
        if (status !== 'working' && status !== 'waiting') return;
        const driver = driverForRuntime(this.host, driverId, accountId);
        if (!driver) return;
        // Otherwise the end of the turn would be taken for a failure, and the turn sent again.
        stopSession(this.host, sessionId);
        try {
          if (driver.terminate) await driver.terminate(projectPath, sessionId);
          else await driver.abort(projectPath, sessionId);
        } catch (error) {
          log.dev('Forced-close termination of a harness session failed:', error);
        }
      }),
    );
  }

  /** Before an update is installed, whatever comes of it. Never rejects. */
  async terminateActiveWork(): Promise<void> {
    try {
      await this.host.units['lifecycle-shutdown'].terminateActiveConnections();
    } catch (error) {
      this.host.log.error('Could not stop active sessions before a forced install', error);
    }
  }
}
