import type { PageApi } from '../../lib/ipc/page-api.ts';
import { runsOnVantle } from '../../lib/vantles/vantle.ts';
import { isThreadBusyStatus } from '../../lib/workspace/thread-status.ts';
import { settingsOfTurn, turnRightsOf } from '../../lib/workspace/turn-model.ts';
import type { AgentMessage, FilePart, ReplyPart } from '../../lib/types/agent-message.ts';
import type { MessageDetails } from '../../lib/types/prompt-reference.ts';
import type { Thread } from '../../lib/types/thread.ts';
import type { Answered, Draft } from './drafts.ts';
import { wordsOfComments } from './element-comments.ts';
import { referencesOf } from './prompt-references.ts';
import { saysTheSame } from './says-the-same.ts';
import { isAtWork } from './threads.ts';

/**
 * A turn that a Vantle runs by itself takes no further words, nor does a document that is being written, and what is meant
 * for another agent is not for this one.
 */
export function takesNoWords(thread: Thread): boolean {
  if (!isAtWork(thread)) return false;
  if (thread.status === 'planning') return true;
  const running = settingsOfTurn(thread);
  return runsOnVantle(running) || running?.harnessId !== thread.settings?.harnessId;
}

/** A running turn keeps its model, which reads what steers it. */
export function isForLaterModel(thread: Thread): boolean {
  if (!isThreadBusyStatus(thread.status) || takesNoWords(thread)) return false;
  const [running, chosen] = [settingsOfTurn(thread), thread.settings];
  return (['providerId', 'modelId', 'thinkingLevel'] as const).some((name) => running?.[name] !== chosen?.[name]);
}

/** A running turn goes on with what it was allowed, also where the person has thought better of it. */
export function isForLaterRights(thread: Thread): boolean {
  const { settings = {}, turnModel } = thread;
  return (
    isAtWork(thread) &&
    turnModel?.permissionLevel !== undefined &&
    !saysTheSame(turnRightsOf(turnModel), turnRightsOf(settings))
  );
}

/** A message on its way from the composer to an agent. */
interface OutgoingMessage {
  text: string;
  files: readonly FilePart[];
  details: MessageDetails & { userMessageId: string };
  answers: Answered | undefined;
  replaces: string | undefined;
}

export function outgoingMessage(draft: Draft, id: string): OutgoingMessage {
  const files = draft.files.map(({ path, name, mime }, index): FilePart => ({
    type: 'file',
    id: `${id}-file-${index}`,
    messageID: id,
    mime,
    url: fileUrl(path),
    filename: name,
  }));
  const text = draft.text || wordsOfComments(draft.comments);
  const { answers, replaces, begunAt } = draft;
  const details = { userMessageId: id, ...(begunAt !== undefined && { begunAt }), ...referencesOf(draft) };
  return { text, files, details, answers, replaces };
}

/** As it stands in the thread until that has it. */
export function asShown(
  { text, files, details, answers }: OutgoingMessage,
  thread: Thread | undefined,
  isNext: boolean,
): AgentMessage {
  const { userMessageId: id, promptReferences = [] } = details;
  return {
    id,
    role: 'user',
    origin: 'user',
    parts: [
      ...(answers && thread ? [quoteOf(answers, id, thread)] : []),
      ...(text ? [{ type: 'text' as const, id: `${id}-text`, messageID: id, text }] : []),
      ...files,
    ],
    references: [...promptReferences],
    createdAt: Date.now(),
    ...(isNext && { unread: 'turn' }),
  };
}

/** A message that is asked to wait leaves a running turn alone. Answers the id under which it is kept: a reply may go to another conversation. */
export async function deliver(
  api: PageApi,
  thread: Thread,
  message: OutgoingMessage,
  isAskedToWait: boolean,
): Promise<string> {
  const { text, files, details, answers, replaces } = message;
  // The turn may have begun after the message had left the composer.
  const isNext = isAskedToWait || (takesNoWords(thread) && !replaces && !details.taskReferences?.length);
  const attachments = files.map(({ mime, url, filename }) => ({ mime, url, ...(filename && { filename }) }));
  if (answers) {
    const from = { projectId: thread.projectId, threadId: thread.id, title: thread.title };
    const delivered = await api.invoke('agent:sendDirectReply', {
      ...details,
      fromProjectId: from.projectId,
      fromThreadId: from.threadId,
      target: { ...from, ...answers },
      text,
      attachments,
      ...(replaces && { replaces }),
      ...(isNext && { isNext }),
    });
    return delivered.id;
  }
  const ids = [thread.projectId, thread.id] as const;
  const words = [text, attachments, details] as const;
  if (replaces) await api.invoke('agent:sendInstead', replaces, ...ids, thread.settings ?? {}, ...words);
  else if (isNext || isThreadBusyStatus(thread.status))
    await api.invoke(isNext ? 'agent:sendNext' : 'agent:steerPrompt', ...ids, ...words);
  else await api.invoke('agent:sendPrompt', ...ids, thread.settings ?? {}, ...words);
  return details.userMessageId;
}

function quoteOf(
  { messageId, ...speaker }: Answered,
  id: string,
  { projectId, id: threadId, title }: Thread,
): ReplyPart {
  return {
    type: 'reply',
    id: `direct-reply-${id}-reply`,
    messageID: id,
    projectId,
    threadId,
    title,
    repliedMessageId: messageId,
    ...speaker,
  };
}

function fileUrl(path: string): string {
  const parts = path.replaceAll('\\', '/').split('/').map(encodeURIComponent).join('/');
  return path.startsWith('/') ? `file://${parts}` : `file:///${parts.replace('%3A', ':')}`;
}
