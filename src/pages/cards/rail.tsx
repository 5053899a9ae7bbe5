/*
 * Lists what waits for the user beside the open thread: side chats that ask, then threads that
 * need an answer, then threads that are paused, at work or hold an unsent draft. Rail derives
 * these lists from the workspace's stores on each render and keeps no state of its own. SideCall
 * and Call draw the waiting entries with their cards, so an answer given there goes through the
 * same Card component. RailHead is a separate bar that closes the rail.
 */
import { X } from 'lucide-react';
import { needOf } from '../../lib/workspace/thread-needs.ts';
import type { Thread } from '../../lib/types/thread.ts';
import type { SideChat } from '../aside/side-chat.ts';
import { sideChatsOf } from '../aside/side-chats.ts';
import { useThreadName } from '../assistants/run-name.ts';
import { useSelected, useStore } from '../state/store.ts';
import { threadsAtWork } from '../state/threads.ts';
import { callingThreads, markOfCard, waitingSince } from '../state/waiting.ts';
import { useWorkspace } from '../state/workspace.ts';
import { ThreadItem } from '../threads/thread-item.tsx';
import { IconButton } from '../ui/icon-button.tsx';
import { Mark } from '../ui/mark.tsx';
import { wait } from '../ui/times.ts';
import { moveThroughItems } from '../ui/move-through-items.ts';
import { useNow } from '../ui/use-now.ts';
import { Card } from './card.tsx';
import { Slot } from '../ui/slot.tsx';

/**
 * Passes false to toggleRail, which asks for the closed state rather than for the opposite of the
 * current one.
 */
export function RailHead() {
  const { navigation } = useWorkspace();
  return (
    <header className="bar head-dock head-rail">
      <b>Needs you</b>
      <span className="fact">longest wait first</span>
      <span className="push" />
      <IconButton label="Close" icon={X} title="Close  Esc" onClick={() => navigation.toggleRail(false)} />
    </header>
  );
}

/** Every card that waits, answered without leaving the open thread. */
export function Rail() {
  const workspace = useWorkspace();
  const {
    threads,
    navigation,
    pauses,
    waiting: { cards, ranOut },
  } = workspace;
  const all = useStore(threads.known);
  const openId = useSelected(navigation.place, (place) => place.threadId);
  const waiting = callingThreads(all, useStore(cards), useStore(ranOut));
  // The two lists serve different ends: waiting decides whether "Nobody waits for you." may
  // appear, while asking holds only the threads that get a Call. A thread with another need
  // therefore suppresses that message without being listed among the calls.
  const asking = waiting.filter((thread) => needOf(thread) === 'answer');
  const sideChats = sideChatsOf(workspace);
  // Looks up both the thread and its side chat for an id, and leaves the id out if either is
  // missing, so SideCall can rely on having both.
  const beside = useStore(sideChats.asking).flatMap((id) => {
    const [thread, chat] = [all.get(id), sideChats.all.get().get(id)];
    return thread && chat ? { thread, chat } : [];
  });
  const paused = useStore(pauses.all);
  // Spreading the values makes a new array, so sorting doesn't disturb the store's map. The latest
  // activity comes first, and the groups below inherit that order because filter keeps it.
  const latest = [...all.values()].sort((a, b) => b.lastActivity - a.lastActivity);
  // The set compares threads by reference, so it finds only the very objects that threadsAtWork
  // returned.
  const atWork = new Set(threadsAtWork(all));
  // A paused thread whose pause has an until is left out of the first group. The open thread is
  // left out of the drafts alone and may still stand in the other two. The filters work
  // independently, so they don't by themselves keep a thread from appearing twice. Groups without
  // threads are dropped along with their headings.
  const groups = [
    {
      title: 'Paused',
      // The others stand among what goes on by itself.
      threads: latest.filter((thread) => thread.status === 'working-paused' && !paused.get(thread.id)?.until),
    },
    { title: 'At work', threads: latest.filter((thread) => atWork.has(thread)) },
    { title: 'Begun, not sent', threads: latest.filter((thread) => thread.drafting && thread.id !== openId) },
  ].filter((group) => group.threads.length > 0);
  return (
    <aside className="dock rail" aria-label="Needs you">
      <div className="scroll" onKeyDown={moveThroughItems}>
        {!waiting.length && !beside.length && (
          <section>
            <div className="state">
              <Mark name="done" />
              <span className="said">Nobody waits for you.</span>
            </div>
          </section>
        )}
        {beside.map(({ thread, chat }) => (
          <SideCall key={chat.id} thread={thread} chat={chat} />
        ))}
        {asking.map((thread) => (
          <Call key={thread.id} thread={thread} open={thread.id === openId} />
        ))}
        <Slot name="RailSection" props={{}} />
        {groups.map((group) => (
          <section key={group.title} aria-label={group.title}>
            <h2>{group.title}</h2>
            {group.threads.map((thread, index) => (
              <ThreadItem key={thread.id} thread={thread} first={!index} open={false} explained />
            ))}
          </section>
        ))}
      </div>
    </aside>
  );
}

/**
 * One shared array stands for "no cards". A new [] in the selector would be a different value on
 * each read, even though nothing had changed.
 */
const NO_CARDS = [] as const;

/**
 * Takes its cards from the side chat's own store, not from the workspace's waiting cards as Call
 * does. The cards still get the parent thread, and none of them is given the focus.
 */
function SideCall({ thread, chat }: { thread: Thread; chat: SideChat }) {
  const workspace = useWorkspace();
  const cards = useStore(chat.cards);
  const name = `Side chat of ${useThreadName(thread)}`;
  return (
    <section aria-label={name}>
      <button type="button" className="from" title={name} onClick={() => workspace.openSideChat(thread.id)}>
        <span className="name">{name}</span>
      </button>
      {cards.map((card) => (
        <Card key={card.id} card={card} thread={thread} />
      ))}
    </section>
  );
}

/**
 * Unless floats is set, the open thread shows a short line here in place of its cards. With floats
 * set, its cards are drawn here and the first one gets the focus. Threads that aren't open show
 * their cards without taking it.
 */
function Call({ thread, open }: { thread: Thread; open: boolean }) {
  const workspace = useWorkspace();
  const cards = useSelected(workspace.waiting.cards, (map) => map.get(thread.id) ?? NO_CARDS);
  // The wait shown is this time minus the start of the waiting, so it needs a clock that moves on
  // while the cards stay the same.
  const now = useNow(1_000);
  const floats = useStore(workspace.navigation.floats);
  const name = useThreadName(thread);
  return (
    <section aria-label={name}>
      <button
        type="button"
        className="from"
        title={thread.title}
        onClick={() => workspace.navigation.openThread(thread.id)}
      >
        {open && <Mark name={markOfCard(cards[0])} />}
        <span className="name">{name}</span>
        <span className="fact">{wait(now - waitingSince(thread, cards))}</span>
      </button>
      {open && !floats ? (
        <p className="fact">Open at the left</p>
      ) : (
        cards.map((card, at) => <Card key={card.id} card={card} thread={thread} focus={open && at === 0} />)
      )}
    </section>
  );
}
