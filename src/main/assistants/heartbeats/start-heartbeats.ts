/*
 * Wires the heartbeat scheduler to the running app: storage, the check for the incumbent instance,
 * the IPC channels and the quit hook. The scheduler gets the chat engine only through the `ping`
 * callback, which turns a heartbeat into one call on the driver of its account. The promise
 * resolves after `start()` has, so a caller is handed a scheduler that has been started.
 */
import type { Heartbeat } from '../../../lib/types/heartbeat.ts';
import { INBOX_PROJECT_ID } from '../../../lib/types/thread.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import type { Core } from '../../core/core.ts';
import { serveHeartbeats } from './heartbeat-channels.ts';
import { HeartbeatSchedulerService } from './heartbeat-scheduler-service.ts';
import { resolveProjectPath } from '../../chat/chat-engine/changes/turn-paths.ts';

export async function startHeartbeats({
  ipc,
  storage,
  instances,
  chatEngine,
  onQuit,
}: Core): Promise<HeartbeatSchedulerService> {
  const heartbeats = new HeartbeatSchedulerService({
    storage,
    isOwner: () => instances.isIncumbentInstance(),
    ping: (heartbeat) => sendHeartbeatPing(chatEngine, heartbeat),
  });
  serveHeartbeats(ipc, heartbeats);
  // Registered before `start()` is awaited, so a quit that comes meanwhile already finds the
  // handler.
  onQuit('before', 'heartbeats', () => heartbeats.stop());
  await heartbeats.start();
  return heartbeats;
}

/** Exactly the chosen model answers, in the folder of the chats: a ping has no thread. */
async function sendHeartbeatPing(
  chatEngine: ChatEngine,
  { harnessId, accountId, providerId, modelId, inferenceMode, contextWindow, thinkingLevel }: Heartbeat,
): Promise<void> {
  const driver = await chatEngine.units['providers-accounts'].driverForAccount(harnessId, accountId);
  const folder = await resolveProjectPath(chatEngine, INBOX_PROJECT_ID);
  await driver.ensureReady(folder);
  // An optional setting that is absent leaves no key at all, rather than one that holds undefined.
  await driver.sendHeartbeatPing(folder, {
    settings: {
      harnessId,
      providerId,
      modelId,
      ...(accountId !== undefined && { accountId }),
      ...(inferenceMode && { inferenceMode }),
      ...(contextWindow !== undefined && { contextWindow }),
      thinkingLevel: thinkingLevel ?? 'minimal',
      permissionLevel: 'auto_review',
    },
  });
}
