import { errorText } from '../../../lib/error-text.ts';
import { VANTLE_ACTIVE_LIMIT } from '../../../lib/vantles/service-refusals.ts';
import type { VantleRun } from '../../../lib/vantles/service-protocol.ts';

/** A Vantle takes few runs at once. Sessions that only wait for their user's next message give way to work. */
export async function startRun(
  start: () => Promise<VantleRun>,
  releaseIdleSessions: () => Promise<boolean>,
): Promise<VantleRun> {
  try {
    return await start();
  } catch (error) {
    if (errorText(error) === VANTLE_ACTIVE_LIMIT && (await releaseIdleSessions())) return start();
    throw error;
  }
}
