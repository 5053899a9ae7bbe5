/*
 * Follows the place in navigation and gives the thread stored under its id, or undefined without
 * an id or entry.
 */
import type { Thread } from '../../lib/types/thread.ts';
import { useSelected } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';

export function useCurrentThread(): Thread | undefined {
  const { navigation, threads } = useWorkspace();
  const id = useSelected(navigation.place, (place) => place.threadId);
  return useSelected(threads.all, (all) => (id ? all.get(id) : undefined));
}
