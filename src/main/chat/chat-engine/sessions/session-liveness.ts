import { withTimeout } from '../../../../lib/async/timing.ts';
import type { AgentDriver } from '../../../../lib/types/driver.ts';
import type { SessionRecord } from '../../../../lib/types/session.ts';

export type SessionLiveness = 'busy' | 'idle' | 'wedged';

/** A harness that takes longer to say what it does has stopped answering. */
export const HARNESS_ANSWER_MS = 15_000;

/** The harness's own account, for drivers that can ask. One that fails or hangs is wedged. */
export async function probeSessionLiveness(
  driver: AgentDriver,
  record: SessionRecord,
  sessionId: string,
): Promise<SessionLiveness> {
  try {
    const busy = await withTimeout(
      Promise.resolve(driver.isSessionBusy?.(record.projectPath, sessionId)),
      HARNESS_ANSWER_MS,
      'The harness did not answer.',
    );
    return busy ? 'busy' : 'idle';
  } catch {
    return 'wedged';
  }
}
