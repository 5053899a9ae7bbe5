import { CornerUpLeft } from 'lucide-react';
import type { Thread } from '../../lib/types/thread.ts';
import { useSelected } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { IconButton } from '../ui/icon-button.tsx';

/** From a thread that works for another one to that one. */
export function Lead({ thread }: { thread: Thread }) {
  const workspace = useWorkspace();
  const { coordinatorThreadId = '', projectId } = thread;
  const title = useSelected(workspace.threads.all, (all) => all.get(coordinatorThreadId)?.title);
  const label = title ? `Works for “${title}”` : 'Works for another thread';
  return (
    <IconButton
      label={label}
      icon={CornerUpLeft}
      onClick={() => void workspace.openFrom(projectId, coordinatorThreadId)}
    />
  );
}
