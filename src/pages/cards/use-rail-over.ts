import { useSelected, useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';

/** Whether the rail lies over the conversation, whose cards then stand there. */
export function useRailOver(): boolean {
  const { place, floats } = useWorkspace().navigation;
  const isOpen = useSelected(place, ({ rail }) => rail);
  return useStore(floats) && isOpen;
}
