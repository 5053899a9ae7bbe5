/*
 * Draws the button that leads from a dependent thread to the one it belongs to, with a label that
 * tells a kept side chat from a worker.
 */
import { CornerUpLeft } from 'lucide-react';
import type { Thread } from '../../lib/types/thread.ts';
import { isKeptSideChat } from '../../lib/workspace/thread-roles.ts';
import { useSelected } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { IconButton } from '../ui/icon-button.tsx';

/** From a thread that belongs to another one to that one. */
export function Lead({ thread }: { thread: Thread }) {
  const workspace = useWorkspace();
  const { coordinatorThreadId = '', projectId } = thread;
  // Selecting the title alone follows a renaming. A lead that is not in the store, or has no
  // title, becomes “another thread”.
  const title = useSelected(workspace.threads.all, (all) => all.get(coordinatorThreadId)?.title);
  const label = `${isKeptSideChat(thread) ? 'Kept with' : 'Works for'} ${title ? `“${title}”` : 'another thread'}`;
  return (
    <IconButton
      label={label}
      icon={CornerUpLeft}
      onClick={() => void workspace.openFrom(projectId, coordinatorThreadId)}
    />
  );
}
