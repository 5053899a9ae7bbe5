import { findAgent } from '../../../../lib/agents.ts';
import { textOfParts } from '../../../../lib/conversation/text-of-parts.ts';
import type { AgentMessage, AgentPart } from '../../../../lib/types/agent-message.ts';
import type { Thread } from '../../../../lib/types/thread.ts';
import { isVantleSessionId } from '../../../../lib/vantles/vantle.ts';
import { cutOffNote } from '../../../drivers/prompt-text.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { requestsAtTheEnd, unansweredRequests, withoutRelays } from './continuation-request.ts';

/**
 * The words at the end of a conversation whose last turn was cut off. The person has read them, and may speak of them, while
 * most harnesses forget what they had not finished.
 */
export function unfinishedAnswer(harnessId: string, messages: readonly AgentMessage[]): string {
  const last = lastSaid(messages);
  if (last?.role !== 'assistant' || keepsUnfinished(harnessId, messages.slice(messages.indexOf(last)))) return '';
  // After a deletion the last answer may be a whole one.
  return cutOffNote(textOfParts(unfinishedParts(last)));
}

/** An unseen prompt that got no answer stands after the answer before it, which was whole. */
const lastSaid = (messages: readonly AgentMessage[]): AgentMessage | undefined =>
  messages.findLast(
    ({ role, unread, visibility, parts }) =>
      !unread && (role === 'user' || (visibility !== 'hidden' && parts.length > 0)),
  );

/** The same, unless the agent had just finished them when it was stopped. */
export async function forgottenAnswer(
  host: ChatEngine,
  thread: Thread,
  driverId: string,
  messages: readonly AgentMessage[],
): Promise<string> {
  const last = lastSaid(messages);
  const note = unfinishedAnswer(driverId, messages);
  return note && last && (await holdsAnswer(host, thread, driverId, last)) ? '' : note;
}

/** Whether the thread's agent itself still has all of it. */
export async function holdsAnswer(
  host: ChatEngine,
  thread: Thread,
  driverId: string,
  answer: AgentMessage,
): Promise<boolean> {
  const session = await sessionOf(host, thread, driverId);
  return (await session?.driver.holdsAnswer?.(session.projectPath, session.sessionId, answer)) ?? false;
}

/** Nothing where another agent, one on another machine, or one in a folder that the thread has left, has worked last. */
async function sessionOf(
  { units }: ChatEngine,
  { projectId, id: threadId, sessionId, sessionHarnessId, sessionAccountId }: Thread,
  driverId: string,
) {
  if (!sessionId || isVantleSessionId(sessionId) || sessionHarnessId !== driverId) return undefined;
  const { driver, projectPath } = await units.turns.resolve(projectId, driverId, threadId, sessionAccountId);
  const isHere = (await driver.holdsSession?.(projectPath, sessionId)) ?? true;
  return isHere ? { driver, projectPath, sessionId } : undefined;
}

/** The agent knows what it had said before it called a tool. */
export const unfinishedParts = ({ parts }: AgentMessage): AgentPart[] =>
  parts.slice(parts.findLastIndex(({ type }) => type === 'tool') + 1);

/** What the user had said since the last answer, and the agent that was stopped then dropped unread. */
export async function droppedRequests(
  host: ChatEngine,
  thread: Thread,
  driverId: string,
  messages: readonly AgentMessage[],
): Promise<AgentMessage[]> {
  const requests = unansweredRequests(messages);
  const session = requests.length > 0 ? await sessionOf(host, thread, driverId) : undefined;
  if (!session) return [];
  const { driver, projectPath, sessionId } = session;
  const holds = async (request?: AgentMessage) =>
    !request || ((await driver.holdsPrompt?.(projectPath, sessionId, request.id)) ?? true);
  // Where it has worked since, it has read the first of them, and what reached it by a card or among the words to go on with.
  // Others behind the first may have waited for the end of a call.
  const isRead = (request: AgentMessage) =>
    request.parts.some(({ type }) => type === 'user-presentation') ||
    messages.some((order) => withoutRelays([request], order).length === 0);
  const worked = requests.slice(0, requests.length - requestsAtTheEnd(messages).length);
  const read = worked.findLastIndex((request, index) => index === 0 || isRead(request)) + 1;
  // Where one was read, those before it were told with it.
  let first = requests.length;
  while (first > read && !(await holds(requests[first - 1]))) first -= 1;
  return requests.slice(first);
}

/** Whether the turn of this answer was stopped, or failed. An undone one has another status, and still its reason. */
export function wasCutOff(
  { database }: ChatEngine,
  threadId: string,
  { createdAt }: Pick<AgentMessage, 'createdAt'>,
): boolean {
  const turn = database.get<{ status: string; stopReason: string | null }>(
    `SELECT json_extract(data, '$.status') AS status, json_extract(data, '$.stopReason') AS stopReason
      FROM turn_checkpoints WHERE thread_id = ? AND created_at <= ? ORDER BY created_at DESC LIMIT 1`,
    threadId,
    createdAt,
  );
  return turn?.status === 'interrupted' || turn?.status === 'failed' || typeof turn?.stopReason === 'string';
}

/** Whether an agent still knows an answer that was cut off. `since` begins with it. */
export function keepsUnfinished(harnessId: string, since: readonly AgentMessage[]): boolean {
  const next = since.findIndex(({ role }) => role === 'user');
  const hasFailed = since.slice(0, next === -1 ? undefined : next).some(({ error }) => error !== undefined);
  return findAgent(harnessId)?.keepsUnfinishedAnswers === true && !hasFailed;
}
