import { needOf } from '../../lib/workspace/thread-needs.ts';
import { isThreadBusyStatus } from '../../lib/workspace/thread-status.ts';
import type { ScopeSlice } from '../../lib/types/scope.ts';
import type { ShownThread } from '../state/threads.ts';

/** A scope shows its threads by what they ask of the reader. */
export function sliceOf(thread: ShownThread): ScopeSlice {
  const { status } = thread;
  if (isThreadBusyStatus(status) || status === 'working-paused') return 'working';
  return needOf(thread) ? 'attention' : 'done';
}
