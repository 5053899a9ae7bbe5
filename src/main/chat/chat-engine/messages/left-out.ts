import { createHash } from 'node:crypto';
import { LEFT_OUT } from '../../../../lib/types/agent-message.ts';
import { succeeds } from '../../../../lib/async/succeeds.ts';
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
