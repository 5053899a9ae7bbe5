import { isThreadBusyStatus } from '../../lib/workspace/thread-status.ts';
import type { ScopeSlice } from '../../lib/types/scope.ts';
import type { Thread } from '../../lib/types/thread.ts';

/** A scope shows its threads by what they ask of the reader. */
export function sliceOf({ status }: Thread): ScopeSlice {
  if (isThreadBusyStatus(status) || status === 'working-paused') return 'working';
  return status === 'awaiting_approval' ? 'attention' : 'done';
}
