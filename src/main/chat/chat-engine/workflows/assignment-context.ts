import type { AssignmentTaskReference } from '../../../../lib/types/prompt-reference.ts';
import type { Thread } from '../../../../lib/types/thread.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { notAvailable } from '../not-available.ts';

/**
 * What the agent of an Assignment is told beside the user's words: to whom they were passed on, or how its task goes on. Asked once
 * for each prompt, since the workers of tagged tasks get the words by it.
 */
export async function assignmentContextOf(
  host: ChatEngine,
  thread: Thread,
  text: string,
  taskReferences: readonly AssignmentTaskReference[] = [],
): Promise<string> {
  const workers = host.units['assignment-workers'];
  if (thread.assignmentRole === 'worker') return (await workers?.workerAssignmentTurnDirective(thread)) ?? '';
  if (thread.assignmentRole !== 'coordinator') return '';
  await host.units.assignment?.allowFurtherTries(thread.projectId, thread.id);
  if (taskReferences.length === 0) return '';
  if (!workers) throw notAvailable('Passing words on to workers');
  return workers.routeTaggedAssignmentWorkers(thread, text, taskReferences);
}
