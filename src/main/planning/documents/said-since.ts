import { withoutApiAccess } from '../../../lib/assignment/api-access.ts';
import { summarizeUserMessage } from '../../../lib/conversation/user-message-summary.ts';
import { plainText } from '../../../lib/search/words.ts';
import { cutText, lastText } from '../../../lib/text-bounds.ts';
import type { AgentMessage } from '../../../lib/types/agent-message.ts';
import type { ThreadManager } from '../../threads/thread-manager.ts';

/** Of all messages together: a prompt that is too long reaches nobody. */
const MAX_TOLD = 40_000;
/** What each of them has of it in any case. */
const LEAST_TOLD = 200;
const CUT = '… [The rest of this message is too long to be told here.]';

/** The user's words in a message, as another agent may read them. */
export const wordsIn = ({ parts }: AgentMessage): string =>
  withoutApiAccess(summarizeUserMessage(parts).content).trim();

/** How long each text may be so that all of them fit. What the short ones leave, the others have. */
export function roomForEach(texts: readonly string[], room: number): number {
  const lengths = texts.map(({ length }) => length).toSorted((one, other) => one - other);
  let left = room;
  const tooLong = lengths.findIndex((length, index) => {
    const fits = length <= left / (lengths.length - index);
    if (fits) left -= length;
    return !fits;
  });
  return tooLong < 0 ? Infinity : Math.floor(left / (lengths.length - tooLong));
}

/** Messages one below the other. Where there is no room for all, the longest are cut, and say so. */
export function toldTogether(messages: readonly string[]): string {
  const most = Math.max(LEAST_TOLD, roomForEach(messages, MAX_TOLD - messages.length));
  return lastText(messages.map((message) => cutText(message, most, CUT)).join('\n'), MAX_TOLD);
}

/** Signs and spaces get lost where an agent quotes somebody. */
const bare = (text: string): string => plainText(text).replaceAll(/[^\p{L}\p{N}]+/gu, '');

/** Whether they are the user's own, from the thread since then. */
export async function hasSaid(
  words: string,
  threads: Pick<ThreadManager, 'loadMessageRecords'>,
  projectId: string,
  threadId: string,
  since: number,
): Promise<boolean> {
  const quoted = bare(words);
  const said = (await threads.loadMessageRecords(projectId, threadId)).filter(
    ({ transportOrigin, createdAt }) => transportOrigin === 'user' && createdAt >= since,
  );
  return quoted !== '' && said.some((message) => bare(wordsIn(message)).includes(quoted));
}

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
  const told = toldTogether(said.map((words) => `- ${words}`));
  return `The user has said this in the thread since they approved the document. Where it differs, it holds instead:\n${told}`;
}
