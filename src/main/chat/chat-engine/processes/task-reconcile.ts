import { latestAgentTodo } from '../../../../lib/conversation/agent-task-list.ts';
import { isTodoToolPart } from '../../../../lib/conversation/tool-names.ts';
import type { AgentMessage } from '../../../../lib/types/agent-message.ts';
import type { AgentDriver } from '../../../../lib/types/driver.ts';
import type { SessionRecord } from '../../../../lib/types/session.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { visibleAnswer } from '../turns/turn-boundaries.ts';

const EARLIER_MESSAGES = 40;

/** Asks for a task list that tells the truth, and for nothing else. */
export function taskReconcilePrompt(labels: readonly string[]): string {
  return [
    `Your turn ended, but the task list you published still shows unfinished work: ${labels.join('; ')}.`,
    'The app shows that list as live task progress, so it now reads as abandoned work.',
    'Before you finish, publish the final list once more with the same task-list tool: mark every completed task completed, and drop or clear the tasks that are no longer planned.',
    'When the work is complete and only the list lagged, make that one call and add no prose: the app keeps and shows the final answer you have given, and drops what you add here instead of showing a second answer.',
    'Write text only after you did something material since that answer, such as a fix, a commit or a verification that changed the outcome. Then write a complete answer that stands on its own: restate the outcome you gave, and add the new work and its result, because that text replaces the earlier answer and is the only thing the user can annotate.',
    'Never mark a task complete that was not finished, and do not start new work just to satisfy the list.',
  ].join(' ');
}

/** The message up to which the turn's answer stands, when the turn, or its end, only put the task list in order. */
export function taskReconcileAnswerId(
  { state }: ChatEngine,
  driver: AgentDriver | undefined,
  record: SessionRecord,
  sessionId: string,
): string | undefined {
  if (state.taskReconcileTurns.delete(sessionId) && record.activeTurnOrigin === 'internal')
    return record.activeTurnUserMessageId;
  // What the driver remembers may be of an earlier turn.
  if (driver?.capabilities.reportsTaskReconcileAnswer !== true || !record.activeTurnUserMessageId) return undefined;
  return driver.taskReconcileAnswerId?.(sessionId);
}

/** The answer that was given before the list was put in order. Both lists come oldest first. */
export function taskReconcileAnswer(
  messages: readonly AgentMessage[],
  boundaryId: string,
  earlier: readonly AgentMessage[],
): AgentMessage | undefined {
  const boundary = messages.findIndex(({ id }) => id === boundaryId);
  const before = messages[boundary]?.createdAt;
  if (before === undefined) return undefined;
  return (
    messages.slice(0, boundary + 1).findLast((message) => visibleAnswer(message) !== '') ??
    earlier.findLast((message) => message.createdAt < before && visibleAnswer(message) !== '')
  );
}

/** The user keeps one answer: the first, unless the agent has worked on since and told of it. */
export async function keepOneAnswer(
  host: ChatEngine,
  { projectId, threadId, sessionId }: SessionRecord,
  turn: readonly AgentMessage[],
  boundaryId: string,
): Promise<void> {
  try {
    const { messages: earlier } = await host.threadManager.loadMessagePage(
      projectId,
      threadId,
      undefined,
      EARLIER_MESSAGES,
    );
    const answer = taskReconcileAnswer(turn, boundaryId, earlier);
    if (!answer) return;
    const after = turn.slice(turn.findIndex(({ id }) => id === boundaryId) + 1);
    // What follows answers something new.
    if (after.some(({ role, visibility }) => role === 'user' && visibility !== 'hidden')) return;
    const later = after.filter(({ role }) => role === 'assistant');
    const said = later.filter((message) => visibleAnswer(message) !== '');
    const worked = later.some(({ parts }) => parts.some((part) => part.type === 'tool' && !isTodoToolPart(part)));
    const replaced = worked && said.length > 0 ? [answer] : said;
    if (replaced.length === 0) return;
    await host.threadManager.upsertMessages(
      projectId,
      threadId,
      replaced.map((message) => ({ ...message, visibility: 'working_trace' as const })),
      sessionId,
    );
  } catch (error) {
    host.log.dev(
      'The answer before a task list was put in order could not be kept apart:',
      { projectId, threadId, sessionId },
      error,
    );
  }
}

/** What the ended turn's list still shows as open; nothing for a harness that asks by itself, or once it was asked. */
export function openTasks(
  host: ChatEngine,
  driver: AgentDriver | undefined,
  { sessionId }: SessionRecord,
  turn: readonly AgentMessage[],
): string[] {
  const { todoReconcileAttempts, planningSessions } = host.state;
  if (
    driver?.capabilities.reportsTaskReconcileAnswer ||
    planningSessions.has(sessionId) ||
    todoReconcileAttempts.has(sessionId)
  )
    return [];
  return latestAgentTodo(turn)?.items.flatMap(({ status, label }) => (status === 'completed' ? [] : [label])) ?? [];
}
