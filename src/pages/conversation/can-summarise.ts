import type { Thread } from '../../lib/types/thread.ts';
import { isAtWork } from '../state/threads.ts';
import type { Workspace } from '../state/workspace.ts';

/** Whether the agent can sum up what was said, to make room for more. */
export function canSummarise(thread: Thread, { harnesses }: Workspace): boolean {
  const harness = harnesses.rows.get()?.find(({ id }) => id === thread.settings?.harnessId);
  return Boolean(!isAtWork(thread) && thread.sessionId && harness?.supportsManualCompaction);
}
