import { setTimeout as sleep } from 'node:timers/promises';
import { errorText } from '../../../lib/error-text.ts';
import { Logger } from '../../base/logger.ts';
import { VANTLE_RUN_MISSING, VANTLE_RUN_STILL_WORKING } from '../../../lib/vantles/service-refusals.ts';
import type { VantleService } from '../client/vantle-service.ts';
import { LOST, RECONNECT_MS } from './run-reach.ts';

const TRIES = 10;
const PAUSE_MS = 300;
const LONGEST_PAUSE_MS = 300_000;

type Service = Pick<VantleService, 'stop' | 'remove'>;
type LastingService = Service & Pick<VantleService, 'disown'>;

/**
 * Ends a run that nobody follows any more and has its Vantle forget it: one that is left behind would count against what the
 * Vantle keeps. Fails when the Vantle is out of reach.
 */
export async function dropRun(service: Service, vantleId: string, runId: string): Promise<void> {
  await service.stop(vantleId, runId).catch(() => undefined);
  for (let attempt = 1; ; attempt += 1) {
    try {
      return await service.remove(vantleId, runId);
    } catch (error) {
      const reason = errorText(error);
      if (reason === VANTLE_RUN_MISSING) return;
      // A program takes a moment to end, and cannot be forgotten before. Any other failure would only come again.
      if (reason !== VANTLE_RUN_STILL_WORKING || attempt === TRIES) throw error;
      await sleep(PAUSE_MS);
    }
  }
}

/**
 * The same for a run that must not go on, be it that the next start of the app ends it. While its Vantle is out of reach the
 * caller does not wait for that.
 */
export async function dropRunForSure(service: LastingService, vantleId: string, runId: string): Promise<void> {
  try {
    await service.disown(vantleId, runId);
  } catch (error) {
    // It ends also where a full disk takes no word of it.
    Logger.error('A run that must end could not be noted', { vantleId, runId, error: errorText(error) });
  }
  await dropRun(service, vantleId, runId).catch((error: unknown) => {
    Logger.dev('A run was left on its Vantle for now', { vantleId, runId, error: errorText(error) });
    void dropLater(service, vantleId, runId);
  });
}

async function dropLater(service: Service, vantleId: string, runId: string): Promise<void> {
  for (let pauseMs = RECONNECT_MS; ; pauseMs = Math.min(2 * pauseMs, LONGEST_PAUSE_MS)) {
    await sleep(pauseMs, undefined, { ref: false });
    const error = await dropRun(service, vantleId, runId).then(() => undefined, errorText);
    if (error === undefined || LOST.has(error)) return;
  }
}
