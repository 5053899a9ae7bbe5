/*
 * Names runs for display from the stores of assistants and threads, following later renames.
 */
import type { Thread } from '../../lib/types/thread.ts';
import { isAssistantRunThread } from '../../lib/workspace/thread-roles.ts';
import { useSelected } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { assistantsOf } from './assistants.ts';

/** Whose run it is, and of which task. */
export function useRunName(assistantId: string | undefined, task: string | undefined): string {
  const { list } = assistantsOf(useWorkspace());
  const assistant = useSelected(list, (all) => all?.value?.find(({ id }) => id === assistantId)?.name);
  // The set drops a task named like its assistant: 'Scout' and 'Scout' give 'Scout', not 'Scout:
  // Scout'. With neither known the result is empty.
  return [...new Set([assistant, task])].filter(Boolean).join(': ');
}

/** The title of a run tells only when it began. */
export function useThreadName(thread: Thread): string {
  const { threads } = useWorkspace();
  const task = useSelected(threads.all, (all) => all.get(thread.assistantTaskId ?? '')?.title);
  const name = useRunName(thread.assistantId, task);
  // An empty name falls through to the thread's title, as does any thread that is not a run.
  return (isAssistantRunThread(thread) && name) || thread.title;
}
