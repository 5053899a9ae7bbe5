import { isRemoteVantleId, isVantleSessionId } from '../../../../lib/vantles/vantle.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { stopSession } from '../turns/stops.ts';
import { driverForRuntime } from '../turns/chat-engine-turns-dispatch.ts';

/** Ends every session at work here, because the user agreed to close the app over it. Never rejects. */
export async function terminateActiveConnections(host: ChatEngine): Promise<void> {
  const { sessionRegistry, sessionStatuses, log } = host;
  await Promise.all(
    [...sessionRegistry.values()].map(async ({ sessionId, driverId, accountId, projectPath, activeTurnVantleId }) => {
      if (isVantleSessionId(sessionId) || isRemoteVantleId(activeTurnVantleId)) return;
      const status = sessionStatuses.get(sessionId)?.state;
      if (status !== 'working' && status !== 'waiting') return;
      const driver = driverForRuntime(host, driverId, accountId);
      if (!driver) return;
      // Otherwise the end of the turn would be taken for a failure, and the turn sent again.
      stopSession(host, sessionId);
      try {
        if (driver.terminate) await driver.terminate(projectPath, sessionId);
        else await driver.abort(projectPath, sessionId);
      } catch (error) {
        log.dev('Forced-close termination of a harness session failed:', error);
      }
    }),
  );
}
