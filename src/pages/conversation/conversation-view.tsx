/*
 * Shows the open thread with its composer, or a page that offers a new thread and lists those that
 * wait for the person. Messages from the conversation's store are read into turns, and the newest
 * turn already read by the agent goes to the list and the lines below it. While only earlier
 * messages are loaded, or the thread runs elsewhere, those lines get less or make way for others.
 * Whatever belongs to one thread's visit is held in a component keyed by its id, while the
 * composer stands outside it.
 */
import { useEffect, useMemo, useState } from 'react';
import { isOrvoConversation, ORVO_PURPOSE } from '../../lib/assistants/orvo.ts';
import {
  ASSISTANT_SPACE_ID,
  GLOBAL_BROWSER_PROJECT_ID,
  INBOX_PROJECT_ID,
  type Thread,
} from '../../lib/types/thread.ts';
import type { ForeignRun } from '../../lib/types/thread-transfer.ts';
import { isClosedOverQuestion } from '../../lib/workspace/thread-needs.ts';
import { Composer } from '../composer/composer.tsx';
import { HeldLine } from '../composer/held-line.tsx';
import { NextMessages } from '../composer/next-messages.tsx';
import type { Conversation } from '../state/conversation.ts';
import type { OpenThread } from '../state/open-thread.ts';
import { useSelected, useStore } from '../state/store.ts';
import { waitingThreads } from '../state/waiting.ts';
import { useWorkspace } from '../state/workspace.ts';
import { ThreadItem } from '../threads/thread-item.tsx';
import { moveThroughItems } from '../ui/move-through-items.ts';
import { Ready } from '../ui/ready.tsx';
import { FailedLine, StateLine, WorkingLine } from '../ui/state-line.tsx';
import { useKeys } from '../ui/use-keys.ts';
import { ForeignRunLine, useForeignRun } from './foreign-run.tsx';
import { JumpList } from './jump-list.tsx';
import { RunningLine } from './running-line.tsx';
import { SpokenLine, useNextCard } from './spoken-line.tsx';
import { useToldBelow } from './told-below.ts';
import { TurnList } from './turn-list.tsx';
import { AnswerWords, answerForm } from './answer-words.ts';
import { makeTurnReader } from './turns.ts';
import { useCurrentThread } from './use-current-thread.ts';

export function ConversationView() {
  const thread = useCurrentThread();
  // The current thread and the open one come from different places. Only when their ids agree is
  // the conversation drawn, so one thread never appears with another's messages.
  const open = useStore(useWorkspace().open);
  return (
    <main className="talk">
      {thread && open?.threadId === thread.id ? (
        <ConversationWithComposer thread={thread} open={open} />
      ) : (
        <NothingOpen />
      )}
    </main>
  );
}

/** The composer stays from one thread to the next: making its pickers anew takes as long as drawing a conversation. */
export function ConversationWithComposer({ thread, open }: { thread: Thread; open: OpenThread }) {
  // Asked for out here because it also decides about the composer, which goes away while the
  // thread runs elsewhere.
  const foreignRun = useForeignRun(thread.id);
  return (
    <>
      <Open key={thread.id} thread={thread} open={open} foreignRun={foreignRun} />
      {!foreignRun && <Composer thread={thread} />}
    </>
  );
}

function NothingOpen() {
  const workspace = useWorkspace();
  const keys = useKeys();
  const needy = waitingThreads(useStore(workspace.threads.known), useStore(workspace.waiting.cards));
  // Null means that nobody is typing ahead. An empty string already counts as a thread that is
  // coming.
  const isOneComing = useStore(workspace.earlyWords.typed) !== null;
  return (
    <div className="scroll">
      <div className="lone">
        <div className="col">
          {isOneComing ? (
            <WorkingLine>Opening a new thread</WorkingLine>
          ) : (
            <StateLine
              mark="todo"
              action={
                <button type="button" className="plain" onClick={() => void workspace.newThread()}>
                  New thread<kbd>{keys('new-thread')}</kbd>
                </button>
              }
            >
              No thread is open.
            </StateLine>
          )}
          {needy.length > 0 && (
            <section className="needy" aria-label="Needs you" onKeyDown={moveThroughItems}>
              <h2>Needs you</h2>
              {needy.map((thread, at) => (
                <ThreadItem key={thread.id} thread={thread} first={!at} open={false} explained />
              ))}
            </section>
          )}
          <Ready mounted={0} />
        </div>
      </div>
    </div>
  );
}

/**
 * One array for every thread without cards, so the selector gives back the same value each time
 * instead of a new one that looks like a change.
 */
const NO_CARDS = [] as const;

/**
 * Mounted anew for each thread through its key, so the state below starts afresh and the cleanups
 * run when the person goes to another thread.
 */
function Open({
  thread,
  open: { conversation, changes },
  foreignRun,
}: {
  thread: Thread;
  open: OpenThread;
  foreignRun: ForeignRun | undefined;
}) {
  const workspace = useWorkspace();
  const { threads, waiting, navigation } = workspace;
  // The same form serves both ways: the list draws with it through the context, and the spoken
  // line takes its said.
  const words = answerForm(workspace, thread);

  const load = useStore(conversation.load);
  const { messages, grewAtStart } = useStore(conversation.shown);
  // The reader is made once for each visit and kept, so the turns of one thread are never read
  // with the reader of another.
  const [read] = useState(makeTurnReader);
  const turns = useMemo(() => read(messages), [read, messages]);
  // Words that the agent has not read yet stand behind what it is at.
  const current = turns.findLast(({ ask }) => !ask?.message.unread);
  const cards = useSelected(waiting.cards, (all) => all.get(thread.id) ?? NO_CARDS);
  useNextCard(cards, 'The agent asks you something else.');
  // Read only on the first draw, so the place to return to stays the same while the person scrolls
  // on.
  const [leftAt] = useState(() => navigation.leftAt(thread.id));
  // True when messages newer than the loaded ones exist. The last turn in hand is then not the
  // latest, so the lines below get no turn at all.
  const isPast = load.state === 'ready' && load.hasNewer;
  const toldBelow = useToldBelow(thread, conversation, current);

  // Whoever looks at a thread has read it, but answered nothing.
  useEffect(() => {
    // A thread that waits for an approval or an answer stays unread, however often it is looked
    // at.
    const isAsked = thread.status === 'awaiting_approval' || isClosedOverQuestion(thread);
    // Runs at once and whenever the window gets the focus, since a thread that is drawn in a
    // window behind others hasn't been seen. One already read is not marked again.
    const look = () => {
      if (!thread.read && !isAsked && document.hasFocus()) void threads.markRead(thread);
    };
    look();
    addEventListener('focus', look);
    return () => removeEventListener('focus', look);
  }, [thread, threads]);
  // Does nothing on arrival; only the cleanup counts. It tells navigation that the thread was
  // left, with the id it was opened under.
  useEffect(() => () => navigation.leave(thread.id), [navigation, thread.id]);

  return (
    <>
      {load.state === 'loading' && (
        <div className="scroll">
          <div className="lone">
            <div className="col">
              <WorkingLine>Opening the conversation</WorkingLine>
            </div>
          </div>
        </div>
      )}
      {load.state === 'failed' && (
        <div className="scroll">
          <div className="lone">
            <div className="col">
              <FailedLine onRetry={() => void conversation.read()}>{load.message}</FailedLine>
              <Ready mounted={0} />
            </div>
          </div>
        </div>
      )}
      {load.state === 'ready' &&
        (turns.length || cards.length ? (
          <AnswerWords value={words}>
            <TurnList
              turns={turns}
              current={current}
              thread={thread}
              conversation={conversation}
              changes={changes}
              cards={cards}
              toldBelow={isPast || foreignRun ? undefined : toldBelow}
              hasOlder={load.hasOlder}
              hasNewer={load.hasNewer}
              grewAtStart={grewAtStart}
              leftAt={leftAt}
            />
          </AnswerWords>
        ) : (
          <Empty thread={thread} />
        ))}
      {load.state === 'ready' && <Ready mounted={messages.length} />}
      <JumpList thread={thread} conversation={conversation} />
      {isPast && <PastLine conversation={conversation} />}
      {foreignRun ? (
        <ForeignRunLine thread={thread} run={foreignRun} turn={isPast ? undefined : current} />
      ) : (
        <>
          <RunningLine thread={thread} conversation={conversation} turn={isPast ? undefined : current} cards={cards} />
          <HeldLine threadId={thread.id} />
        </>
      )}
      <NextMessages thread={thread} conversation={conversation} />
      <SpokenLine
        thread={thread}
        conversation={conversation}
        changes={changes}
        turn={isPast ? undefined : current}
        said={words.said}
      />
    </>
  );
}

/**
 * The way back from earlier messages: goToEnd asks the conversation for its newest ones, and the
 * strip goes once nothing newer is left to load.
 */
function PastLine({ conversation }: { conversation: Conversation }) {
  return (
    <div className="strip" role="status">
      <div className="col">
        <span className="m" />
        <span className="now cut">These are earlier messages.</span>
        <span className="push" />
        <button type="button" className="quiet" onClick={() => void conversation.goToEnd()}>
          Go to the newest
        </button>
      </div>
    </div>
  );
}

/** What people bring to Orvo. */
const EXAMPLES = [
  'Tell me every Monday what changed in my projects.',
  'Find out which of our dependencies are out of date, and update the safe ones.',
];

/**
 * Stands in place of the turns when a loaded thread has neither turns nor cards. The order of the
 * cases matters: Orvo's own purpose is tried before the general words for the assistant space.
 */
function Empty({ thread }: { thread: Thread }) {
  const { projects, drafts, composer } = useWorkspace();
  const isOrvo = isOrvoConversation(thread);
  // Puts the example into the draft and hands the result to the composer's focus; nothing is sent.
  // Without a composer the optional call stops before its argument, so the draft stays as it was.
  const write = (text: string) => composer.current?.focus(drafts.add(thread, text));
  // The list may not have come yet or may lack the project; the sentence then says “this folder”.
  const project = useSelected(projects.list, (list) => list?.find((each) => each.id === thread.projectId));
  return (
    <div className="scroll">
      <div className="lone">
        <div className="col">
          <StateLine mark="todo">
            {thread.projectId === INBOX_PROJECT_ID
              ? 'Ask anything, or attach a file. This chat has no project.'
              : thread.projectId === GLOBAL_BROWSER_PROJECT_ID
                ? 'Ask about this page, or say what you want done on it.'
                : isOrvo
                  ? ORVO_PURPOSE
                  : thread.projectId === ASSISTANT_SPACE_ID
                    ? 'Say below what it should do.'
                    : `Say below what you want done in ${project?.name ?? 'this folder'}.`}
          </StateLine>
          {isOrvo && (
            <ul className="examples" aria-label="For example">
              {EXAMPLES.map((text) => (
                <li key={text}>
                  <button type="button" className="quiet" onClick={() => write(text)}>
                    {text}
                  </button>
                </li>
              ))}
            </ul>
          )}
        </div>
      </div>
    </div>
  );
}
