import { withoutApiAccess } from '../../../lib/assignment/api-access.ts';
import { summarizeUserMessage } from '../../../lib/conversation/user-message-summary.ts';
import { cutText, lastText } from '../../../lib/text-bounds.ts';
import type { AssignmentPlan, AssignmentTask } from '../../../lib/types/planning/assignment.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';

const MAX_WORDS = 2_000;
/** Of all tasks together: a prompt that is too long reaches nobody. */
const MAX_TOLD = 40_000;

/**
 * What the user has told the workers of these tasks themselves, for whoever reviews a task or takes it over: its plan knows
 * nothing of it. Empty when they have said nothing.
 */
export async function wordsToWorkers(
  { database, threadManager }: ChatEngine,
  { projectId, coordinatorThreadId, createdAt }: AssignmentPlan,
  tasks: readonly AssignmentTask[],
): Promise<string> {
  const told: string[] = [];
  for (const { id, title, threadId = '' } of tasks.filter(({ owner }) => owner === 'worker')) {
    // Also those that were replaced since.
    const workers = database.all<{ id: string }>(
      `SELECT id FROM threads WHERE project_id = ?
        AND (id = ? OR (coordinator_thread_id = ? AND assignment_task_id = ? AND created_at >= ?)) ORDER BY created_at`,
      projectId,
      threadId,
      coordinatorThreadId,
      id,
      createdAt,
    );
    const threads = await Promise.all(workers.map((each) => threadManager.loadMessageRecords(projectId, each.id)));
    const messages = threads.flat();
    const said = messages
      .filter(({ role, unread, transportOrigin }) => role === 'user' && !unread && transportOrigin === 'user')
      .map(({ parts }) => cutText(withoutApiAccess(summarizeUserMessage(parts).content), MAX_WORDS, '…'))
      .map((words) => `- On “${title}”: ${words}`);
    if (said.length > 0) told.push(lastText(said.join('\n'), Math.floor(MAX_TOLD / tasks.length)));
  }
  if (told.length === 0) return '';
  return [
    'The user has told workers this themselves. Where it differs from the task or its checklist, it holds instead of them:',
    ...told,
  ].join('\n');
}
