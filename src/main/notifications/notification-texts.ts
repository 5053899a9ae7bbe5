/*
 * Puts notifications into words and gives them the ids and names the windows need. For a thread,
 * the source and kind are worked out first, and the kind then picks a row of `TEXTS`, which fills
 * in title and body from one prepared `Subject`. Side chats and independent audits have builders
 * of their own with fixed wording, as their outcome is not a thread status. All three fall back to
 * the app's name when the project has none, and shorten a failure to one line through `reasonOf`.
 */
import { APP_NAME, APP_SLUG } from '../../lib/brand.ts';
import { failureInWords } from '../../lib/failure-words.ts';
import type { NotificationPayload, NotificationSource } from '../../lib/types/notification.ts';
import { ASSISTANT_SPACE_ID, INBOX_PROJECT_ID, type Thread } from '../../lib/types/thread.ts';
import { isStalled, undoneBy } from '../../lib/workspace/thread-needs.ts';
import { threadStatusPolicy } from '../../lib/workspace/thread-status.ts';

/**
 * Counted in UTF-16 units and before the ellipsis, so a cut headline has at most 241.
 */
const MAX_HEADLINE = 240;

/**
 * The part of a project that a notification shows. An empty name is allowed and means that none
 * was found.
 */
export interface ProjectFace {
  name: string;
  color?: string;
}

export function sourceOf({
  projectId,
  assistantId,
}: Pick<Thread, 'projectId' | 'assistantId'>): Exclude<NotificationSource, 'temporary-chat'> {
  // Tested first, so a thread in the inbox project counts as chat even if it has an `assistantId`.
  if (projectId === INBOX_PROJECT_ID) return 'chat';
  return projectId === ASSISTANT_SPACE_ID || assistantId ? 'assistant' : 'project';
}

/** `subject` names the assistant's task that the thread is about, where there is one. */
export function notificationPayload(thread: Thread, project: ProjectFace, subject = ''): NotificationPayload {
  const { id: threadId, projectId, status, updatedAt, assistantId } = thread;
  const source = sourceOf(thread);
  const name = project.name || APP_NAME;
  // A subject given for a thread of another source is ignored.
  const assistant = source === 'assistant' ? subject : '';
  const place = source === 'chat' ? 'Chat' : source === 'assistant' ? 'Assistant' : name;
  const title = thread.title.trim();
  // An audit that failed has left nothing to read, and asks whether to begin again.
  const isAsking = isStalled(thread) || (status === 'spec' && thread.auditState === 'offered');
  // Asking outranks the status: a `spec` thread with an offered audit becomes `attention`, not
  // `spec`. A status without a kind of its own falls to `error`.
  const kind = isAsking ? 'attention' : (threadStatusPolicy(status).notificationKind ?? 'error');
  const detail = thread.lastError?.trim();
  // Everything the rows of `TEXTS` may draw on. `who` is the assistant's subject if there is one,
  // and otherwise the place, so a title always has something to start with.
  const about = {
    who: assistant || place,
    title,
    assistant,
    name,
    undone: undoneBy(thread),
    headline: headlineOf(detail),
    isAssistant: source === 'assistant',
  };
  // The id is built from status and `updatedAt`, so the same state of a thread gives the same id
  // again, while a new status or a later update gives a new one.
  return {
    id: `${APP_SLUG}-${projectId}-${threadId}-${status}-${updatedAt}`,
    kind,
    ...TEXTS[kind](about),
    ...(kind === 'error' && detail && { errorDetail: detail }),
    projectId,
    threadId,
    ...(assistantId && { assistantId }),
    source,
    projectName: name,
    ...(project.color && { projectColor: project.color }),
  };
}

/**
 * `undone` and `headline` are undefined, not empty, when there is nothing to say, because the rows
 * choose their fallback with `??`.
 */
interface Subject {
  who: string;
  title: string;
  assistant: string;
  name: string;
  undone: string | undefined;
  headline: string | undefined;
  isAssistant: boolean;
}

type Text = Pick<NotificationPayload, 'title' | 'body'>;

/**
 * For project "Atlas" and thread "Fix login", `completed` gives "Atlas Done" with "Fix login
 * finished in Atlas.", unless `undone` has a text, which then is the body. In the same way a
 * headline replaces the general sentence of `error`.
 */
const TEXTS: Record<'completed' | 'attention' | 'spec' | 'error', (subject: Subject) => Text> = {
  completed: (subject) => ({
    title: subject.assistant || `${subject.who} Done`,
    body: subject.undone ?? (subject.isAssistant ? ended(subject) : sentence(subject, 'finished in', 'Finished in')),
  }),
  attention: (subject) => ({
    title: `${subject.who} needs attention`,
    body: subject.isAssistant
      ? `${subject.title} is waiting for your input.`
      : sentence(subject, 'is waiting for your input in', 'Waiting for your input in'),
  }),
  spec: (subject) => ({
    title: `${subject.who} spec is ready`,
    body: subject.isAssistant
      ? `${subject.title} has a reviewable engineering artifact ready.`
      : sentence(
          subject,
          'has a reviewable engineering artifact ready in',
          'A reviewable engineering artifact is ready in',
        ),
  }),
  error: (subject) => ({
    title: `${subject.who} hit an error`,
    body:
      subject.headline ??
      (subject.isAssistant
        ? `${subject.assistant || subject.title} stopped with an error.`
        : sentence(subject, 'stopped with an error in', 'Stopped with an error in')),
  }),
};

/** The conversation with Orvo is called as Orvo is. */
const ended = ({ title, assistant }: Subject): string => (title === assistant ? 'Has answered you.' : title);

/**
 * Avoids naming the same thing twice: with an empty title, or one equal to the project's name,
 * "Atlas finished in Atlas." becomes "Finished in Atlas."
 */
function sentence({ title, name }: Subject, ofThread: string, alone: string): string {
  return title && title !== name ? `${title} ${ofThread} ${name}.` : `${alone} ${name}.`;
}

export type OutcomeKind = 'completed' | 'error';

/**
 * The id carries the time instead of a status, so each answer in the same side chat is an entry of
 * its own. An error detail passed with `completed` is dropped. When there is a detail, its first
 * line is the body and the whole text goes along as `errorDetail`.
 */
export function temporaryChatPayload(
  { projectId, id: threadId, title }: Thread,
  temporaryChatId: string,
  kind: OutcomeKind,
  project: ProjectFace,
  errorDetail = '',
  now = Date.now(),
): NotificationPayload {
  const name = project.name || APP_NAME;
  const detail = errorDetail.trim();
  return {
    id: `${APP_SLUG}-${projectId}-${threadId}-temp-${temporaryChatId}-${now}`,
    ...(kind === 'completed'
      ? {
          kind: 'chat-completed',
          title: 'Chat response available',
          body: `${title}   your chat response is ready in ${name}.`,
        }
      : {
          kind,
          title: 'Chat response failed',
          body: reasonOf(detail) || `${title}   your chat response stopped with an error in ${name}.`,
        }),
    ...(kind === 'error' && detail && { errorDetail: detail }),
    projectId,
    threadId,
    temporaryChatId,
    source: 'temporary-chat',
    projectName: name,
    ...(project.color && { projectColor: project.color }),
  };
}

/**
 * Built like the payload of a side chat, with the time in the id, so a second audit of a thread
 * does not replace the entry of the first. `source` is always `project`, whatever the thread
 * belongs to.
 */
export function independentAuditPayload(
  { projectId, id: threadId, title }: Thread,
  kind: OutcomeKind,
  project: ProjectFace,
  errorDetail = '',
  now = Date.now(),
): NotificationPayload {
  const name = project.name || APP_NAME;
  const detail = errorDetail.trim();
  return {
    id: `${APP_SLUG}-${projectId}-${threadId}-independent-audit-${now}`,
    kind,
    ...(kind === 'completed'
      ? { title: 'Independent audit ready', body: `${title}: the audit report is ready in ${name}.` }
      : {
          title: 'Independent audit failed',
          body: reasonOf(detail) || `${title}: the audit stopped with an error in ${name}.`,
        }),
    ...(kind === 'error' && detail && { errorDetail: detail }),
    projectId,
    threadId,
    source: 'project',
    projectName: name,
    ...(project.color && { projectColor: project.color }),
  };
}

function headlineOf(detail: string | undefined): string | undefined {
  const line = reasonOf(detail ?? '');
  // Undefined lets the `??` in the `error` text go on to its general sentence; an empty string
  // would leave the body blank.
  if (line === '') return undefined;
  return line.length > MAX_HEADLINE ? `${line.slice(0, MAX_HEADLINE).trimEnd()}…` : line;
}

/** One line, in the words of the window. */
function reasonOf(detail: string): string {
  // A detail that `failureInWords` has no words for is used as it stands. Only the text before the
  // first line break is kept, so a stack trace stays out of the body.
  return (failureInWords(detail) ?? detail).split(/\r?\n/, 1)[0]?.trim() ?? '';
}
