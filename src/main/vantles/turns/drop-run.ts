import { setTimeout as sleep } from 'node:timers/promises';
import { errorText } from '../../../lib/error-text.ts';
import { VANTLE_RUN_MISSING } from '../../../lib/vantles/service-refusals.ts';
import type { VantleService } from '../client/vantle-service.ts';

const TRIES = 10;
const PAUSE_MS = 300;

/**
 * Ends a run that nobody follows any more and has its Vantle forget it: one that is left behind would count against what the
 * Vantle keeps. Fails when the Vantle is out of reach.
 */
export async function dropRun(
  service: Pick<VantleService, 'stop' | 'remove'>,
  vantleId: string,
  runId: string,
): Promise<void> {
  await service.stop(vantleId, runId).catch(() => undefined);
  for (let attempt = 1; ; attempt += 1) {
    try {
      return await service.remove(vantleId, runId);
    } catch (error) {
      if (errorText(error) === VANTLE_RUN_MISSING) return;
      // A program takes a moment to end, and cannot be forgotten before.
      if (attempt === TRIES) throw error;
      await sleep(PAUSE_MS);
    }
  }
}
