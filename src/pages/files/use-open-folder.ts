import { useCurrentThread } from '../conversation/use-current-thread.ts';
import type { WorkFolder } from './work-folder.ts';
import { useWorkspace } from '../state/workspace.ts';

/** The folder in which the open thread works. */
export function useOpenFolder(): WorkFolder | undefined {
  const { folders } = useWorkspace();
  const thread = useCurrentThread();
  return thread && folders.of(thread);
}
