import type { NotificationPayload, NotificationSound } from '../../lib/types/notification.ts';
import { GLOBAL_BROWSER_PROJECT_ID, type ThreadStatus } from '../../lib/types/thread.ts';
import { dispatcherOf } from '../../lib/workspace/dispatch-chain.ts';
import { sideChatsOf } from '../aside/side-chats.ts';
import type { Workspace } from '../state/workspace.ts';
import { playNotes } from '../ui/play-notes.ts';

/** A burst of news makes one sound. */
const SOUND_INTERVAL_MS = 2_500;
const VOLUME = 0.08;
/** In hertz: good news rises, trouble falls. */
const NOTES: Record<NotificationSound, readonly number[]> = {
  success: [660, 880],
  issue: [660, 495],
  default: [660, 880],
};

type Subject = Pick<NotificationPayload, 'kind' | 'projectId' | 'threadId' | 'temporaryChatId'>;

interface Shown extends Subject {
  /** How the thread stood then; absent where that is not known, or a side chat's own news. */
  status: ThreadStatus | undefined;
}

/** News of agents: heard, and shown unless the reader looks at what it is about. */
export function followAlerts(workspace: Workspace): void {
  const { api, notices, navigation, settings, threads } = workspace;
  let lastAt = -Infinity;
  const sound = (kind: NotificationSound): void => {
    const wanted = kind === 'default' || settings.config.get()?.inAppNotificationSound[kind];
    if (!wanted || performance.now() - lastAt < SOUND_INTERVAL_MS) return;
    lastAt = performance.now();
    playNotes(NOTES[kind], VOLUME);
  };
  api.on('notification:playSound', sound);
  const isInView = ({ kind, projectId, threadId, temporaryChatId }: Subject): boolean => {
    const { sheet, threadId: open, dock, rail } = navigation.place.get();
    // The global browser shows the conversation of a tab in its side.
    const isBeside = projectId === GLOBAL_BROWSER_PROJECT_ID && sheet?.kind === 'page';
    const isAbout = !temporaryChatId && sheet?.kind === 'page' && sheet.subject?.split(' ')[0] === threadId;
    // Another page about a thread, as its plan, tells what waits for the reader there, but not how a turn has ended.
    if (isAbout && (isBeside || kind === 'attention' || kind === 'spec')) return true;
    return open === threadId && (!sheet || isBeside) && (!temporaryChatId || (dock === 'aside' && !rail));
  };
  /** The rail lists what waits and what has ended. */
  const isInRail = ({ kind, temporaryChatId }: Subject): boolean =>
    navigation.place.get().rail && (!temporaryChatId || kind === 'attention') && kind !== 'error';
  const shown = new Map<string, Shown>();
  const dismissWhere = (isOver: (news: Shown) => boolean): void => {
    for (const [id, news] of shown) {
      if (!isOver(news)) continue;
      shown.delete(id);
      notices.dismiss(id);
    }
  };
  navigation.place.subscribe(() => dismissWhere((news) => isInView(news) || isInRail(news)));
  api.on('thread:deleted', ({ id }) => dismissWhere(({ threadId }) => threadId === id));
  // One that failed may be tried again, and one that asks be answered, in another window.
  threads.all.subscribe(() =>
    dismissWhere(({ threadId, status }) => {
      const now = threads.get(threadId)?.status;
      return now !== undefined && status !== undefined && now !== status;
    }),
  );
  // No notice tells of them: their cards stand in the conversation that set them to work.
  let before = threads.known.get();
  threads.known.subscribe(() => {
    const now = threads.known.get();
    const { sheet, threadId: open } = navigation.place.get();
    for (const thread of now.values()) {
      const status = before.get(thread.id)?.status;
      const isNews = thread.status === 'awaiting_approval' && status !== undefined && status !== thread.status;
      if (isNews && dispatcherOf(thread) && (sheet || thread.id !== open))
        notices.say(`${thread.title} asks you something.`, `thread-${thread.id}`);
    }
    before = now;
  });
  const tell = (id: string, news: Shown, message: string, open: () => void): void => {
    const { kind } = news;
    sound(kind === 'error' || kind === 'attention' ? 'issue' : 'success');
    if (isInRail(news)) return notices.say(message, id);
    shown.set(id, news);
    notices.add({
      id,
      kind: kind === 'error' ? 'error' : kind === 'attention' ? 'asks' : 'info',
      message,
      action: { label: 'Open', run: open },
    });
  };
  // What a side chat asks leaves its thread as it is.
  const { asking } = sideChatsOf(workspace);
  let asked: readonly string[] = [];
  asking.subscribe(() => {
    const [earlier, now] = [asked, (asked = asking.get())];
    dismissWhere((news) => Boolean(news.temporaryChatId) && news.kind === 'attention' && !now.includes(news.threadId));
    for (const threadId of now) {
      const thread = threads.get(threadId);
      if (!thread || earlier.includes(threadId)) continue;
      const { projectId, title } = thread;
      const news: Shown = { kind: 'attention', projectId, threadId, temporaryChatId: 'side', status: undefined };
      const message = `The side chat of “${title}” asks you something.`;
      if (!isInView(news)) tell(`side-chat-${threadId}`, news, message, () => workspace.openSideChat(threadId));
    }
  });
  api.on('notification:show', (news, focused) => {
    if (!focused || isInView(news)) return;
    const { kind, title, body, threadId } = news;
    // The reason of a failure does not tell whose it is.
    const name = threads.get(threadId)?.title;
    const place = name && !`${title} ${body}`.includes(name) ? ` in “${name}”` : '';
    const isWhole = kind !== 'error' && name !== undefined && body.startsWith(`${name} `) && body.endsWith('.');
    const message = isWhole ? body : `${title}${place}: ${body}`;
    const { status } = threads.get(threadId) ?? {};
    tell(`thread-${threadId}`, { ...news, status: news.temporaryChatId ? undefined : status }, message, () => {
      void workspace.openNews(news);
    });
  });
}
