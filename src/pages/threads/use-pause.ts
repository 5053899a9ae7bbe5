import type { Thread } from '../../lib/types/thread.ts';
import type { Pause } from '../state/pauses.ts';
import { useSelected } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';

/** Why the thread rests, and until when; undefined while it does not. */
export function usePause(thread: Pick<Thread, 'id' | 'status'> | undefined): Pause | undefined {
  return useSelected(useWorkspace().pauses.all, (all) =>
    thread?.status === 'working-paused' ? all.get(thread.id) : undefined,
  );
}
