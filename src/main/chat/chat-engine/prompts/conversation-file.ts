import { withoutApiAccess } from '../../../../lib/assignment/api-access.ts';
import { formatConversationTranscript } from '../../../../lib/conversation/history-recap.ts';
import { errorText } from '../../../../lib/error-text.ts';
import type { AgentMessage } from '../../../../lib/types/agent-message.ts';
import type { Thread } from '../../../../lib/types/thread.ts';
import { maskMessages } from '../../../base/secret-masks.ts';
import type { StorageEngine } from '../../../storage/storage-engine.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { withoutTransportParts } from '../messages/chat-engine-message-merge.ts';

/** It goes with the thread's folder. */
const pathOf = ({ projectId, id }: Pick<Thread, 'projectId' | 'id'>) =>
  `projects/${projectId}/threads/${id}/conversation.txt`;

export const conversationFile = (storage: StorageEngine, thread: Pick<Thread, 'projectId' | 'id'>): string =>
  storage.resolve(pathOf(thread));

/** Where an agent that was told only the newest part of a conversation reads the rest of it, and nothing of any other. */
export async function writeConversationFile(
  { storage, log }: ChatEngine,
  thread: Pick<Thread, 'projectId' | 'id'>,
  messages: readonly AgentMessage[],
): Promise<string | undefined> {
  try {
    const transcript = formatConversationTranscript(shownOf(thread.id, messages), { maxResult: Infinity });
    await storage.writeRaw(pathOf(thread), transcript);
    return conversationFile(storage, thread);
  } catch (error) {
    log.error('A conversation could not be written down for its agent:', { threadId: thread.id }, errorText(error));
    return undefined;
  }
}

/** What the window shows: agents of other threads may find the file, so it holds no key that a message gave its own agent. */
const shownOf = (threadId: string, messages: readonly AgentMessage[]): AgentMessage[] =>
  maskMessages(threadId, messages.map(withoutTransportParts)).map((message) => ({
    ...message,
    parts: message.parts.map((part) => (part.type === 'text' ? { ...part, text: withoutApiAccess(part.text) } : part)),
  }));

/** Nothing while no agent has been sent to one. */
export const writtenConversationFile = async (
  { storage }: Pick<ChatEngine, 'storage'>,
  thread: Pick<Thread, 'projectId' | 'id'>,
): Promise<string | undefined> =>
  (await storage.rawSize(pathOf(thread))) === null ? undefined : conversationFile(storage, thread);

/** The agent of a copy may have been sent to the file of the source, which goes with that. */
export async function copyConversationFile(host: ChatEngine, source: Thread, copy: Thread): Promise<void> {
  if (await writtenConversationFile(host, source))
    await writeConversationFile(host, copy, await host.threadManager.loadMessageRecords(copy.projectId, copy.id));
}

/** What the user deletes is not read there any more. */
export async function shortenConversationFile(
  host: ChatEngine,
  thread: Pick<Thread, 'projectId' | 'id'>,
  kept: readonly AgentMessage[],
): Promise<void> {
  if (!(await writtenConversationFile(host, thread))) return;
  await host.storage.removeRaw(pathOf(thread));
  await writeConversationFile(host, thread, kept);
}
