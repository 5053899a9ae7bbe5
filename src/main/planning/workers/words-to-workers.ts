import type { AgentMessage } from '../../../lib/types/agent-message.ts';
import type { TurnCheckpoint } from '../../../lib/types/checkpoint.ts';
import type { AssignmentPlan, AssignmentTask } from '../../../lib/types/planning/assignment.ts';
import type { ChatEngine } from '../../chat/chat-engine/chat-engine.ts';
import { toldTogether, wordsIn } from '../documents/said-since.ts';

const MOST_NAMED = 40;

/**
 * What the workers of these tasks were told beyond their plan, for whoever reviews a task or takes it over: by the user
 * themselves, and by the app where nobody answered. An undo says as much as words. Empty when there was nothing.
 */
export async function wordsToWorkers(
  { checkpointManager, database, threadManager }: ChatEngine,
  { projectId, coordinatorThreadId, createdAt }: AssignmentPlan,
  tasks: readonly AssignmentTask[],
): Promise<string> {
  const told: string[] = [];
  const undone: string[] = [];
  const unanswered: string[] = [];
  for (const { id, title, status, threadId = '' } of tasks.filter(({ owner }) => owner === 'worker')) {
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
    // Where the task is open, they want it done in another way.
    if (status !== 'completed') continue;
    const turns = await Promise.all(workers.map((each) => checkpointManager.list(projectId, each.id)));
    const files = undoneFiles(turns.flat());
    const more = files.length > MOST_NAMED ? ` and ${files.length - MOST_NAMED} more` : '';
    if (files.length > 0) undone.push(`- Of “${title}”: ${files.slice(0, MOST_NAMED).join(', ')}${more}`);
  }
  return [
    ...headed(
      'The user has told workers this themselves. Where it differs from the task or its checklist, it holds instead of them:',
      told,
    ),
    ...headed(
      'The user has undone what workers changed in these files. That it is missing is no fault, and nobody does it again unless they ask for it:',
      undone,
    ),
    ...headed(
      'Workers asked for this and nobody answered in time, so they went on as follows. The user has decided none of it:',
      unanswered,
    ),
  ].join('\n');
}

/** Those in which nothing is left of the work. */
function undoneFiles(turns: readonly Pick<TurnCheckpoint, 'changes' | 'rolledBackPaths'>[]): string[] {
  const undone = new Set(turns.flatMap(({ rolledBackPaths = [] }) => rolledBackPaths));
  const left = turns.flatMap(({ changes, rolledBackPaths = [] }) =>
    changes.flatMap(({ path }) => (rolledBackPaths.includes(path) ? [] : path)),
  );
  return [...undone.difference(new Set(left))].toSorted();
}

const isUnattended = ({ parts }: AgentMessage): boolean =>
  parts.some((part) => part.type === 'user-presentation' && part.presentation.isUnattended);

const headed = (heading: string, lines: readonly string[]): string[] =>
  lines.length > 0 ? [heading, toldTogether(lines)] : [];
