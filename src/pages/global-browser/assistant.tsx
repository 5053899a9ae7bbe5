/*
 * Shows the conversation that belongs to one tab of the global browser and makes it the window's
 * open thread while it is on screen. The tab holds the thread's id; `Assistant` looks the thread
 * up by it, fetches it where the store lacks it, and hands it to `Conversation`, which opens it
 * aside and binds the tab's page to it. Where there is no thread, `beginConversation` makes one
 * and writes its id onto the tab. Closing, renaming and copying the id go through a menu.
 */
import { Ellipsis } from 'lucide-react';
import { useEffect } from 'react';
import { NO_APPEARANCE } from '../../lib/browser/library.ts';
import { GLOBAL_BROWSER_PROJECT_ID, type Thread } from '../../lib/types/thread.ts';
import { menuPoint } from '../browser/menu-point.ts';
import { useTabState, type Tab } from '../browser/tab-row.ts';
import { ConversationWithComposer } from '../conversation/conversation-view.tsx';
import { useSelected, useStore } from '../state/store.ts';
import { useWorkspace, type Workspace } from '../state/workspace.ts';
import { endingWork } from '../threads/ending-work.ts';
import { ownFilesGo } from '../threads/own-files.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { FailedAnswer, StateLine } from '../ui/state-line.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import { askFirst, askForName } from './editing.ts';
import { globalTabsOf } from './global-tabs.ts';

export async function beginConversation(workspace: Workspace, tab: Tab): Promise<void> {
  // The scope is awaited before a thread is made in the global browser's project; if this call
  // rejects, no thread is made and the tab stays as it was.
  await workspace.api.invoke('browser:ensureScope');
  const thread = await workspace.threads.create({ projectId: GLOBAL_BROWSER_PROJECT_ID, providerId: 'default' });
  // A creation that yields nothing leaves the tab without a thread id, so the button that asks can
  // be tried again.
  if (thread) globalTabsOf(workspace).change(tab.tabId, { assistantThreadId: thread.id });
}

/** The conversation of a tab. It is the window's open thread while it is shown; then the one from before is again. */
export function Assistant({ tab }: { tab: Tab | undefined }) {
  const workspace = useWorkspace();
  const { api, threads, navigation, notices } = workspace;
  const threadId = tab?.assistantThreadId ?? '';
  const thread = useSelected(threads.all, (all) => all.get(threadId));
  const sought = useAnswer(threadId, async () => {
    // Calls out only for an id that the store doesn't hold. If nothing is found either, `thread`
    // stays undefined, the line with "Ask" appears, and a new conversation then replaces the stale
    // id on the tab.
    const found =
      threadId && !threads.get(threadId) && (await api.invoke('thread:get', GLOBAL_BROWSER_PROJECT_ID, threadId));
    // The answer itself carries no value: putting the thread into the store is what lets
    // `useSelected` above find it.
    if (found) threads.put([found]);
  });
  useEffect(() => {
    const { threadId: before } = navigation.place.get();
    return () => {
      // No current thread counts as the global browser's own, so the earlier thread comes back
      // then too. If a thread of another project is open by now, it is left alone.
      const isBorrowed =
        (workspace.currentThread()?.projectId ?? GLOBAL_BROWSER_PROJECT_ID) === GLOBAL_BROWSER_PROJECT_ID;
      // Whoever was led to its card stays with it.
      if (isBorrowed && !navigation.cardFocus.get()) navigation.openThreadAside(before);
    };
  }, [workspace, navigation]);

  // Without a tab there is nothing to write the new thread's id onto, so the line then comes
  // without a button.
  const begin = tab && (
    <button
      type="button"
      className="plain"
      onClick={() => void notices.attempt(() => beginConversation(workspace, tab))}
    >
      Ask
    </button>
  );
  // A thread in the store is shown even if the lookup failed. While the lookup is still pending
  // the space stays empty, so "Nothing was asked" doesn't flash up before the answer is known.
  return (
    <div className="talk tab-assistant">
      {tab && thread ? (
        <Conversation tab={tab} thread={thread} />
      ) : sought?.failure ? (
        <FailedAnswer of={sought} />
      ) : (
        sought && (
          <StateLine mark="todo" action={begin}>
            {tab ? 'Nothing was asked about this tab yet.' : 'Open a tab to ask about it.'}
          </StateLine>
        )
      )}
    </div>
  );
}

function Conversation({ tab, thread }: { tab: Tab; thread: Thread }) {
  const workspace = useWorkspace();
  const { api, navigation, notices } = workspace;
  const open = useStore(workspace.open);
  const hasPage = useTabState(tab.tabId) !== undefined;
  // The flag is cleared before the thread opens, so when the cleanup in `Assistant` finds it set,
  // that happened after this point.
  useEffect(() => {
    navigation.cardFocus.set(false);
    navigation.openThreadAside(thread.id);
  }, [navigation, thread.id]);
  // Binding waits until the tab has state, and runs again if that state goes and comes back, or if
  // the thread or tab changes.
  useEffect(() => {
    if (hasPage) void notices.attempt(() => api.invoke('browser:bindAssistantPage', thread.id, tab.tabId));
  }, [api, notices, hasPage, thread.id, tab.tabId]);
  const showMenu = (at: [number, number]): void =>
    void notices.attempt(() => showConversationMenu(workspace, thread, at));
  // The conversation is held back until the window's open thread is this one; otherwise the state
  // of the thread open before would be drawn under this thread's title.
  return (
    <>
      <div className="toolbar">
        <b className="cut">{thread.titleSource === 'default' ? 'Assistant' : thread.title}</b>
        <span className="push" />
        <IconButton
          label="More for this conversation"
          icon={Ellipsis}
          onClick={(event) => showMenu(menuPoint(event))}
        />
      </div>
      {open?.threadId === thread.id && <ConversationWithComposer thread={thread} open={open} />}
    </>
  );
}

async function showConversationMenu(workspace: Workspace, thread: Thread, at: [number, number]): Promise<void> {
  const { api, threads } = workspace;
  // The point is spread into two arguments, x and y. A menu that yields no choice matches none of
  // the tests below, so nothing happens.
  const choice = await api.invoke('browser:agentTabMenu', { title: thread.title }, ...at);
  if (choice?.action === 'copyThreadId') await navigator.clipboard.writeText(thread.id);
  if (choice?.action === 'close') {
    // Both lookups finish before the question is put, so that it can name what ends and what is
    // lost.
    const [ending, lost] = await Promise.all([endingWork(workspace, [thread]), ownFilesGo(workspace, [thread])]);
    // `lost` is joined straight onto a full stop, so it has to bring its own leading space. With
    // two sentences in `ending` and nothing in `lost`, the text is those two, then "Its messages
    // go for good. The tab stays."
    const text = [...ending, `Its messages go for good.${lost} The tab stays.`].join(' ');
    askFirst(workspace, 'Close', 'Close this conversation?', text, () => threads.delete(thread));
  }
  if (choice?.action === 'rename')
    askForName(workspace, {
      title: 'Rename',
      now: { name: thread.title, ...NO_APPEARANCE },
      nameOnly: true,
      save: ({ name }) => void threads.rename(thread, name),
    });
}
