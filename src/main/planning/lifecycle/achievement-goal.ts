import { cutText } from '../../../lib/text-bounds.ts';
import type { Thread } from '../../../lib/types/thread.ts';
import type { ThreadManager } from '../../threads/thread-manager.ts';

const MAX_GOAL = 20_000;
/** Whoever judges by it would otherwise take the first demands for all. */
const CUT = '… [The rest of this request is in the conversation.]';

/** What an Achievement works toward that was given no goal: the user's own words. Empty when there are none. */
export async function goalFromConversation(
  threads: Pick<ThreadManager, 'loadUserMessages'>,
  { projectId, id, title }: Thread,
): Promise<string> {
  const asked = (await threads.loadUserMessages(projectId, id)).findLast(
    ({ isAction, content }) => !isAction && content.trim() !== '',
  );
  if (!asked) return '';
  const name = title.trim();
  const goal = [name && `Thread: ${name}`, `Latest request from the user:\n${asked.content}`];
  return cutText(goal.filter(Boolean).join('\n\n'), MAX_GOAL, CUT);
}
