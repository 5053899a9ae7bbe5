/*
 * Shows the side chat of the thread in the dock and lets the user ask, stop, delete, keep or start
 * over. AsidePanel makes sure that a chat exists and marks its news as read; SideChatPanel draws
 * that chat from its stores and sends actions back to it. The chat lives in the workspace and not
 * in these components, so it goes on while the panel is unmounted. Keeping it or starting over
 * closes it, and a fresh chat takes its place under the same thread id.
 */
import { Ellipsis } from 'lucide-react';
import { useEffect, useMemo, useRef, useState } from 'react';
import { wasRefused } from '../../lib/conversation/unmade-calls.ts';
import { Card } from '../cards/card.tsx';
import { MessageField } from '../composer/message-field.tsx';
import { SettingsPickers } from '../composer/turn-pickers.tsx';
import { heardAnswer } from '../conversation/heard-words.ts';
import { Spoken, useNextCard } from '../conversation/spoken-line.tsx';
import { TurnView } from '../conversation/turn-view.tsx';
import { makeTurnReader, type Turn } from '../conversation/turns.ts';
import { IconButton } from '../ui/icon-button.tsx';
import { KeptChats } from './kept-chats.tsx';
import type { SideChat } from './side-chat.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Menu } from '../ui/menu.tsx';
import { dropSecondClick } from '../ui/second-click.ts';
import { StateLine } from '../ui/state-line.tsx';
import { useFollowedEnd } from './use-followed-end.ts';
import type { DockProps } from '../feature.ts';
import { inboxOf } from '../notifications/inbox.ts';
import { sideChatsOf } from './side-chats.ts';
import './aside.css';

/** A quick question in the dock, while the thread goes on. */
export function AsidePanel({ thread }: DockProps) {
  const workspace = useWorkspace();
  const sideChats = sideChatsOf(workspace);
  // Undefined on the first render for a thread without a chat; the panel stays empty until the
  // effect below has put one into the store.
  const chat = useStore(sideChats.all).get(thread.id);
  // Opening does nothing when the thread has its chat already. There is no cleanup that closes it,
  // since an answer may still be on its way when the panel goes.
  useEffect(() => sideChats.open(thread.id), [sideChats, thread.id]);
  // Whoever looks at a side chat has read its answers.
  useEffect(() => {
    // Clears what is there at opening and, through the subscription, what arrives for this chat
    // while the panel is mounted. The returned function ends the subscription, also when another
    // chat takes over.
    if (!chat) return;
    const inbox = inboxOf(workspace);
    void inbox.dismissSideChat(chat.id);
    return workspace.api.on('notification:show', (news) => {
      if (news.temporaryChatId === chat.id) void inbox.dismissSideChat(chat.id);
    });
  }, [workspace, chat]);
  // A fresh chat has a new id, so the key remounts the panel, and local state such as the followed
  // turn doesn't leak from the old chat into the new one.
  return chat ? <SideChatPanel key={chat.id} thread={thread} chat={chat} /> : null;
}

function SideChatPanel({ thread, chat }: Pick<DockProps, 'thread'> & { chat: SideChat }) {
  const workspace = useWorkspace();
  const { threads, navigation, notices } = workspace;
  const sideChats = sideChatsOf(workspace);
  const messages = useStore(chat.messages);
  const busy = useStore(chat.busy);
  const cards = useStore(chat.cards);
  useNextCard(cards, 'The side chat asks you something else.');
  // Same order as the chat uses when it sends: its own choice, then the thread's, then nothing.
  // The pickers thus show what the next question will be sent with.
  const settings = useStore(chat.settings) ?? thread.settings ?? {};
  // The initializer gives this mounted panel one reader and keeps it across renders; the memo
  // below calls it again when the messages change.
  const [read] = useState(makeTurnReader);
  const turns = useMemo(() => read(messages), [read, messages]);
  const last = turns.at(-1);
  // Only what is answered while this is open is news.
  const [followed, setFollowed] = useState<string>();
  // Set during render, which React allows as long as it settles: once the ids match, the condition
  // is false. With q1 running, followed becomes q1, and when busy ends its answer is spoken. A
  // chat opened with q1 already finished has followed undefined and stays silent.
  if (busy && last && last.id !== followed) setFollowed(last.id);
  const answer = !busy && last && last.id === followed ? heardEnd(last, chat) : '';
  const text = useStore(chat.typed);
  const scroller = useFollowedEnd(turns);
  const form = useRef<HTMLFormElement>(null);
  const isCalled = useStore(navigation.dockFocus);
  useEffect(() => {
    // The flag is a request for focus that is used up here. A waiting card goes before the text
    // field, because the answer can't go on without it.
    if (!isCalled) return;
    const card = scroller.current?.querySelector<HTMLElement>('.card');
    (card ?? form.current?.querySelector('textarea'))?.focus();
    navigation.dockFocus.set(false);
  }, [navigation, isCalled, scroller]);

  const ask = () => void chat.ask();
  // Ask and Stop take each other's place, and Ask rests until something is typed.
  const writeOn = () => form.current?.querySelector('textarea')?.focus();
  const keep = async (kind: 'own' | 'attached') => {
    // Taken before the wait, so that openMade can be told what the user did while the thread was
    // being made.
    const hasGoneOn = navigation.watch();
    const made = await chat.toThread(kind);
    // Nothing was made, because the call failed or an earlier click is still at work. The chat
    // must stay open then, or its messages would be lost.
    if (!made) return;
    // Closed once the thread exists. The store opens an empty chat for the same thread at once,
    // and a half-typed question is carried over.
    sideChats.close(thread.id);
    threads.put([made]);
    // A thread of its own is opened; an attached one leaves the user here, with a notice that
    // offers to open it.
    if (kind === 'own') return void workspace.openMade(made, hasGoneOn);
    notices.add({
      kind: 'info',
      message: `“${made.title}” is kept with this thread.`,
      action: { label: 'Open it', run: () => navigation.openThread(made.id) },
    });
  };

  return (
    <>
      <div className="sum">
        <b>Side chat</b>
        <span className="push" />
        {turns.length > 0 && !busy && (
          <>
            <button type="button" className="quiet" onClick={() => void keep('attached')}>
              Keep it here
            </button>
            <button type="button" className="quiet" onClick={() => void keep('own')}>
              Make it a thread
            </button>
            <button
              type="button"
              className="quiet"
              onClick={() => {
                // The flag outlives this panel: the one mounted for the fresh chat finds it set
                // and puts the cursor into its field.
                navigation.dockFocus.set(true);
                sideChats.close(thread.id);
              }}
            >
              Start over
            </button>
          </>
        )}
      </div>
      <div ref={scroller} className="scroll side-chat" role="region" aria-label="Side chat" tabIndex={0}>
        <div>
          <KeptChats thread={thread} />
          {!turns.length && (
            <div className="dock-state">
              <StateLine mark="todo">
                Ask something without disturbing the thread. The agent is told the newest part of it.
              </StateLine>
            </div>
          )}
          {turns.map((turn, index) => (
            <TurnView
              key={turn.id}
              turn={turn}
              first={index === 0}
              folder={thread.workingDirectory}
              running={busy && index === turns.length - 1}
              aside
              actions={!busy && turn.ask && <MessageActions chat={chat} messageId={turn.ask.message.id} />}
            >
              {index === turns.length - 1 &&
                cards.length > 0 &&
                cards.map((card) => <Card key={card.id} card={card} thread={thread} />)}
            </TurnView>
          ))}
          {turns.length > 0 && !busy && (
            <p className="fact side-chat-end">This chat goes when the window closes, unless you keep it.</p>
          )}
        </div>
      </div>
      <Spoken words={cards.length > 0 ? 'The side chat asks you something.' : answer} />
      <form
        ref={form}
        className="composer"
        onSubmit={(event) => {
          // Without this the browser would submit the form itself and load the page anew.
          event.preventDefault();
          ask();
          // Sending empties the field and swaps the button for Stop, so focus goes to the text
          // field and doesn't vanish with the button.
          writeOn();
        }}
      >
        <div className="col">
          <MessageField
            thread={thread}
            label="Side question"
            value={text}
            placeholder="Ask a quick question"
            onChange={(next) => chat.typed.set(next)}
            onSend={ask}
          />
          <div className="controls">
            <SettingsPickers settings={settings} onChange={chat.settings.set.bind(chat.settings)} />
            <span className="send" onClickCapture={dropSecondClick}>
              {busy ? (
                <button
                  type="button"
                  className="plain"
                  onClick={() => {
                    // The chat notes the question as stopped before it tells the engine, so the
                    // failure that follows isn't reported.
                    void chat.abort();
                    writeOn();
                  }}
                >
                  Stop
                </button>
              ) : (
                <button type="submit" className="primary" disabled={!text.trim()}>
                  Ask
                </button>
              )}
            </span>
          </div>
        </div>
      </form>
    </>
  );
}

/** What the agent said before it was cut short is no answer. */
function heardEnd(turn: Turn, { stopped }: SideChat): string {
  // An answer counts as cut in two cases: its question is in the chat's stopped set, or its last
  // item is a tool call whose state reads as refused. Earlier tool calls aren't looked at.
  const end = turn.items.at(-1);
  const isCut = (turn.ask && stopped.has(turn.ask.message.id)) || (end?.kind === 'tool' && wasRefused(end.part.state));
  return isCut ? 'The side chat was stopped.' : heardAnswer(turn);
}

/**
 * Deletes from the question of a turn downwards, so the question itself goes too. The panel offers
 * it while no answer is running.
 */
function MessageActions({ chat, messageId }: { chat: SideChat; messageId: string }) {
  return (
    <Menu
      entries={[{ label: 'Delete from here on', run: () => void chat.deleteFrom(messageId) }]}
      trigger={<IconButton label="More for this message" icon={Ellipsis} title="More" />}
    />
  );
}
