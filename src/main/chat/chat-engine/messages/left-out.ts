import { createHash } from 'node:crypto';
import { LEFT_OUT } from '../../../../lib/types/agent-message.ts';
import { succeeds } from '../../../../lib/async/succeeds.ts';
import type { Thread } from '../../../../lib/types/thread.ts';
import { isUnderWay } from '../../../../lib/workspace/thread-status.ts';
import { publishedMessage } from '../../inline-artifact.ts';
import type { ChatEngine } from '../chat-engine.ts';

/** Says in the thread what its agent goes without. */
export async function tellLeftOut(
  { threadManager }: Pick<ChatEngine, 'threadManager'>,
  projectId: string,
  threadId: string,
  what: readonly string[],
): Promise<void> {
  if (what.length === 0) return;
  const body = what.join('\n');
  // The same in the next turn takes its place there.
  const name = createHash('sha256').update(`${threadId}\0${body}`).digest('hex').slice(0, 32);
  const message = publishedMessage(
    (messageID) => [
      { type: 'user-presentation', id: `${messageID}-said`, messageID, presentation: { action: LEFT_OUT, body } },
    ],
    name,
  );
  // The log has it, too.
  await succeeds(threadManager.upsertMessages(projectId, threadId, [message]));
}

/** Otherwise the agent of a copy that was made in the middle of a turn takes what was asked there for open, and does it once more. */
export async function tellWorkElsewhere(
  { threadManager }: Pick<ChatEngine, 'threadManager'>,
  source: Thread,
  fork: Thread,
  copied: ReadonlyMap<string, string>,
): Promise<void> {
  if (!isUnderWay(source.status)) return;
  const said = await threadManager.loadMessageRecords(source.projectId, source.id);
  const asked = said.findLast(({ role, unread }) => role === 'user' && !unread);
  if (!asked || !copied.has(asked.id)) return;
  const text = `This was being done in “${source.title}” when the thread was copied, and goes on there.`;
  const message = publishedMessage((messageID) => [{ type: 'text', id: `${messageID}-said`, messageID, text }]);
  await threadManager.upsertMessages(fork.projectId, fork.id, [message]);
}
