import type { AgentMessage } from '../../../lib/types/agent-message.ts';
import type { AssignmentPlan, AssignmentTask } from '../../../lib/types/planning/assignment.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import { toldTogether, wordsIn } from '../documents/said-since.ts';

/**
 * What the workers of these tasks were told beyond their plan, for whoever reviews a task or takes it over: by the user
 * themselves, and by the app where nobody answered. Empty when there was nothing.
 */
export async function wordsToWorkers(
  { database, threadManager }: ChatEngine,
  { projectId, coordinatorThreadId, createdAt }: AssignmentPlan,
  tasks: readonly AssignmentTask[],
): Promise<string> {
  const told: string[] = [];
  const unanswered: string[] = [];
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
    const messages = threads.flat().filter(({ role, unread }) => role === 'user' && !unread);
    const lineOf = (message: AgentMessage) => `- On “${title}”: ${wordsIn(message)}`;
    told.push(...messages.filter(({ transportOrigin }) => transportOrigin === 'user').map(lineOf));
    unanswered.push(...messages.filter(isUnattended).map(lineOf));
  }
  return [
    ...headed(
      'The user has told workers this themselves. Where it differs from the task or its checklist, it holds instead of them:',
      told,
    ),
    ...headed(
      'Workers asked for this and nobody answered in time, so they went on as follows. The user has decided none of it:',
      unanswered,
    ),
  ].join('\n');
}

const isUnattended = ({ parts }: AgentMessage): boolean =>
  parts.some((part) => part.type === 'user-presentation' && part.presentation.isUnattended);

const headed = (heading: string, lines: readonly string[]): string[] =>
  lines.length > 0 ? [heading, toldTogether(lines)] : [];
