import { succeeds } from '../../lib/async/succeeds.ts';
import { withTimeout } from '../../lib/async/timing.ts';

const LONGEST_START_MS = 10_000;

/**
 * Never rejects. The user may be asked something before a turn can begin, and the threads behind it don't wait for the answer.
 */
export async function atMostAStart(start: Promise<unknown>): Promise<void> {
  await succeeds(withTimeout(start, LONGEST_START_MS, ''));
}
