/*
 * Shows in one section what ended without being read. Threads come from the store of threads and
 * news from the inbox, and each is filtered so that a thread the store knows isn't told a second
 * time by its news. Reading a line marks the thread, dismisses the news, or does both, and the
 * section vanishes when both lists are empty.
 */
import { X } from 'lucide-react';
import { useEffect, type ReactNode } from 'react';
import type { InboxNotification } from '../../lib/types/notification.ts';
import { failureInWords } from '../../lib/failure-words.ts';
import { brokeOff, isUnseen, needOf } from '../../lib/workspace/thread-needs.ts';
import { isOrchestrationChildThread } from '../../lib/workspace/thread-roles.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { ThreadItem } from '../threads/thread-item.tsx';
import { LineWithActs } from '../ui/line-with-acts.tsx';
import { Mark } from '../ui/mark.tsx';
import { moment } from '../ui/times.ts';
import { useNow } from '../ui/use-now.ts';
import { sideChatsOf } from '../aside/side-chats.ts';
import { unattendedOf } from '../unattended/unattended.ts';
import { inboxOf } from './inbox.ts';

const TITLE = 'Ended, not read yet';

/** Threads that ended unseen, and the news that no line of a thread tells: of side chats, and of threads too old for the lists. */
export function Unread() {
  const workspace = useWorkspace();
  const { api, threads } = workspace;
  const inbox = inboxOf(workspace);
  const chats = useStore(sideChatsOf(workspace).all);
  // The event is a signal to load the whole inbox again, and what it carries isn't used. The
  // function that api.on returns ends the subscription at clean-up.
  useEffect(() => {
    void inbox.load();
    return api.on('notification:show', () => void inbox.load());
  }, [api, inbox]);
  // Those of the runs that nobody watched stand among what happened meanwhile.
  const runs = new Set(useStore(unattendedOf(workspace).runs).map(({ runThreadId }) => runThreadId));
  // A thread that broke off counts while it is unread, unless it is the child of an orchestration.
  // Of these, threads with a need other than 'look' are left out, as are runs listed as
  // unattended.
  const ended = [...useStore(threads.all).values()]
    .filter((thread) => isUnseen(thread) || (brokeOff(thread) && !thread.read && !isOrchestrationChildThread(thread)))
    .filter((thread) => (needOf(thread) ?? 'look') === 'look' && !runs.has(thread.id))
    .sort((a, b) => b.lastActivity - a.lastActivity);
  // A side chat that was closed has nothing left to show.
  const news = useStore(inbox.news).filter(({ threadId, temporaryChatId }) =>
    temporaryChatId ? chats.get(threadId)?.id === temporaryChatId : !threads.get(threadId),
  );
  // The effect above keeps running while nothing is drawn, so later news can bring the section
  // back.
  if (!ended.length && !news.length) return null;

  // News of a side chat carries a threadId too. Without this test, that thread would be marked as
  // read for what its side chat did.
  const markRead = ({ projectId, threadId, temporaryChatId }: InboxNotification) => {
    if (!temporaryChatId) void threads.markRead({ projectId, id: threadId });
  };
  // Threads are marked from the lists of this render, but inbox.clear asks the app to empty the
  // whole inbox, including news that the filter above hides.
  const clear = () => {
    for (const thread of ended) void threads.markRead(thread);
    news.forEach(markRead);
    void inbox.clear();
  };
  return (
    <section aria-label={TITLE} className="unread">
      <header>
        <h2>{TITLE}</h2>
        <button type="button" className="quiet" onClick={clear}>
          Mark all as read
        </button>
      </header>
      {ended.map((thread, index) => (
        <Line key={thread.id} name={thread.title} onRead={() => void threads.markRead(thread)}>
          <ThreadItem thread={thread} first={!index} open={false} explained />
        </Line>
      ))}
      {news.map((each) => (
        <Line
          key={each.id}
          name={each.title}
          onRead={() => {
            // The read mark of the thread and the entry in the inbox are separate, so both are
            // settled here.
            markRead(each);
            void inbox.dismiss(each);
          }}
        >
          <NewsItem news={each} />
        </Line>
      ))}
    </section>
  );
}

function Line({ name, onRead, children }: { name: string; onRead: () => void; children: ReactNode }) {
  return (
    <LineWithActs name={name} acts={[{ label: 'Mark as read', icon: X, run: onRead }]}>
      {children}
    </LineWithActs>
  );
}

/**
 * Hovering shows the error detail where there is one. The visible line tries to put the body in
 * plainer words and keeps the body itself when there are none.
 */
function NewsItem({ news }: { news: InboxNotification }) {
  const workspace = useWorkspace();
  const now = useNow(60_000);
  const failed = news.kind === 'error';
  return (
    <button
      type="button"
      className={failed ? 'item ended' : 'item fresh'}
      title={news.errorDetail ?? news.body}
      onClick={() => void workspace.openNews(news)}
    >
      <Mark name={failed ? 'fail' : 'fresh'} />
      <span className="name">{news.title}</span>
      <span className="fact">{moment(news.timestamp, now)}</span>
      <span className="excerpt">{failureInWords(news.body) ?? news.body}</span>
    </button>
  );
}
