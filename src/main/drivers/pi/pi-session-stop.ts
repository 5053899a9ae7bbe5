import { setTimeout as sleep } from 'node:timers/promises';
import { succeeds } from '../../../lib/async/succeeds.ts';
import { withTimeout } from '../../../lib/async/timing.ts';
import type { PiClient } from './pi-client.ts';
import type { StopReason } from './pi-markers.ts';
import type { PiUnitHost } from './pi-units.ts';

const PROBE_TIMEOUT_MS = 2_000;
const ABORT_TIMEOUT_MS = 5_000;
const ENFORCEMENT_WINDOW_MS = 10_000;
const ENFORCEMENT_INTERVAL_MS = 500;
const NO_ANSWER = 'Pi did not answer';

/**
 * Ends a session's run and its workers, and leaves nothing that could take the work up again. Pi's own abort reaches the
 * run alone; the workers belong to the extension, which reads the stop request.
 */
export async function stopSession(host: PiUnitHost, sessionId: string, reason: StopReason): Promise<void> {
  const { turns, uiRequests, tdlFiles, rpcSessions, subagentStreams } = host.units;
  const hasWork =
    turns.hasActiveTurn(sessionId) ||
    subagentStreams.hasLiveChildSession(sessionId) ||
    uiRequests.hasPendingUiRequest(sessionId);
  if (!hasWork) return turns.finished(sessionId);
  await turns.stop(sessionId, reason, async (turn) => {
    rpcSessions.client(sessionId)?.recallAnswers();
    const isTold = await succeeds(
      withTimeout(tdlFiles.publishStopRequest(sessionId, reason), ABORT_TIMEOUT_MS, NO_ANSWER),
    );
    if (reason === 'user') subagentStreams.settleChildStreams(sessionId, 'aborted');
    else subagentStreams.handOver(sessionId);
    const client = rpcSessions.client(sessionId);
    if (!client) return;
    const aborted = isTold ? abort(host, client, turn?.delivery) : Promise.reject(new Error(NO_ANSWER));
    // Behind the abort, or the run would go on from its dismissed cards.
    await Promise.race([aborted.catch(() => undefined), sleep(0)]);
    uiRequests.cancelPendingDialogs(sessionId);
    try {
      await withTimeout(aborted, ABORT_TIMEOUT_MS, NO_ANSWER);
      void enforceStoppedSession(host, sessionId, client);
    } catch {
      host.log.info('Pi did not answer the abort request; terminating the session process', { sessionId });
      // One on a machine out of reach ends once that is back.
      if (rpcSessions.client(sessionId) === client)
        await Promise.race([rpcSessions.disposeClient(sessionId), sleep(ABORT_TIMEOUT_MS, undefined, { ref: false })]);
    }
  });
}

/** The run, its turn and its other workers go on. */
export async function stopSubagent(host: PiUnitHost, sessionId: string, childSessionId: string): Promise<void> {
  const { tdlFiles, subagentStreams, uiRequests } = host.units;
  await tdlFiles.publishStopRequest(sessionId, 'user', childSessionId).catch((cause: unknown) => {
    throw new Error('The sub-agent could not be told to stop, and works on.', { cause });
  });
  subagentStreams.settleChildStreams(sessionId, 'aborted', childSessionId);
  uiRequests.cancelPendingDialogs(sessionId, childSessionId);
}

/** A prompt that is still on its way would start its run after the abort. */
async function abort(host: PiUnitHost, client: PiClient, delivery: Promise<unknown> | undefined): Promise<void> {
  client.setAutoRetry(false).catch((error: unknown) => host.log.dev('Pi auto-retry disarm after stop failed:', error));
  if (delivery) await withTimeout(delivery, PROBE_TIMEOUT_MS, NO_ANSWER);
  // Nothing may come between the two.
  await Promise.all([emptyQueue(host, client), client.abort()]);
}

/** Before a run is cut off. Pi would take what waits for the run's next step into the conversation, and answer nothing. */
export async function emptyQueue(host: PiUnitHost, client: PiClient): Promise<void> {
  await client.clearQueue().catch((error: unknown) => host.log.dev('Pi queue removal failed:', error));
}

/** Ends the process of a Pi that works on after it was stopped. */
async function enforceStoppedSession(host: PiUnitHost, sessionId: string, client: PiClient): Promise<void> {
  const { rpcSessions, turns } = host.units;
  // A turn that the user has begun since is none of the stop's business.
  const isEnforced = () => rpcSessions.client(sessionId) === client && !turns.hasActiveTurn(sessionId);
  for (const deadline = Date.now() + ENFORCEMENT_WINDOW_MS; Date.now() < deadline;) {
    await sleep(ENFORCEMENT_INTERVAL_MS, undefined, { ref: false });
    if (!isEnforced()) return;
    const state = await withTimeout(client.getState(), PROBE_TIMEOUT_MS, NO_ANSWER).catch(() => undefined);
    if (state && !state.isStreaming && !state.isCompacting) return;
  }
  if (isEnforced()) await rpcSessions.disposeClient(sessionId);
}
