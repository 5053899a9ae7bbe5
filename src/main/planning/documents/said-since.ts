import { withoutApiAccess } from '../../../lib/assignment/api-access.ts';
import { summarizeUserMessage } from '../../../lib/conversation/user-message-summary.ts';
import { cutText, lastText } from '../../../lib/text-bounds.ts';
import type { AgentMessage } from '../../../lib/types/agent-message.ts';
import type { ThreadManager } from '../../threads/thread-manager.ts';

const MAX_WORDS = 2_000;
/** Of all messages together: a prompt that is too long reaches nobody. */
export const MAX_TOLD = 40_000;

/** The user's words in a message, as another agent may read them. */
export const wordsIn = ({ parts }: AgentMessage): string =>
  cutText(withoutApiAccess(summarizeUserMessage(parts).content).trim(), MAX_WORDS, '…');

/**
 * For an agent that goes by a document and hears nothing else of the thread: what its user has said since they agreed to it.
 * Empty when there was nothing.
 */
export async function saidSince(
  threads: Pick<ThreadManager, 'loadMessageRecords'>,
  projectId: string,
  threadId: string,
  agreedAt = 0,
): Promise<string> {
  const said = (await threads.loadMessageRecords(projectId, threadId))
    .filter(({ transportOrigin, unread, createdAt }) => transportOrigin === 'user' && !unread && createdAt >= agreedAt)
    .flatMap((message) => wordsIn(message) || []);
  if (said.length === 0) return '';
  const told = lastText(said.map((words) => `- ${words}`).join('\n'), MAX_TOLD);
  return `The user has said this in the thread since they approved the document. Where it differs, it holds instead:\n${told}`;
}
