import { errorText } from '../../../lib/error-text.ts';
import { FailureOfKind } from '../../../lib/providers/failure-of-kind.ts';
import { VANTLE_ACTIVE_LIMIT } from '../../../lib/vantles/service-refusals.ts';
import type { VantleRun } from '../../../lib/vantles/service-protocol.ts';

/** A Vantle takes few runs at once. Sessions that only wait for their user's next message give way to work. */
export async function startRun(
  start: () => Promise<VantleRun>,
  releaseIdleSessions: () => Promise<boolean>,
): Promise<VantleRun> {
  const isFull = (error: unknown): boolean => errorText(error) === VANTLE_ACTIVE_LIMIT;
  try {
    return await start().catch(async (error: unknown) => {
      if (isFull(error) && (await releaseIdleSessions())) return start();
      throw error;
    });
  } catch (error) {
    // One of them ends some time.
    throw isFull(error) ? new FailureOfKind('provider_unavailable', VANTLE_ACTIVE_LIMIT) : error;
  }
}
