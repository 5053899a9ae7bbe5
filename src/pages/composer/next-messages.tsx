/*
 * Draws a strip for each message that waits behind a turn, with its text and what becomes of it.
 * The messages come from the conversation's store, and the thread's state decides the rest: while
 * it is at work they wait for the turn's end, otherwise they can be sent by hand. Taking one back
 * is possible in both cases.
 */
import type { Thread } from '../../lib/types/thread.ts';
import { askOf } from '../conversation/turns.ts';
import type { Conversation } from '../state/conversation.ts';
import { useStore } from '../state/store.ts';
import { isAtWork } from '../state/threads.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Mark } from '../ui/mark.tsx';

/** Messages that leave the running turn alone. What is written below them is a new one. */
export function NextMessages({ thread, conversation }: { thread: Thread; conversation: Conversation }) {
  const { unreadMessages, harnesses } = useWorkspace();
  const rows = useStore(harnesses.rows);
  // The chosen agent is named only when it differs from the session's and is among the rows.
  // Before there is a session, or while the rows are not there, the line goes without a name.
  const { settings, sessionHarnessId } = thread;
  // It goes to whoever is chosen then.
  const other =
    sessionHarnessId &&
    settings?.harnessId !== sessionHarnessId &&
    rows?.find(({ id }) => id === settings?.harnessId)?.name;
  return useStore(conversation.next).map((message) => (
    <div key={message.id} className="strip" role="status" aria-live="off">
      <div className="col">
        <Mark name="pause" label="Waits" />
        <span className="now cut">{askOf(message).text || 'Files'}</span>
        <span className="fact">
          {isAtWork(thread) ? `Sent${other ? ` to ${other}` : ''} when this turn has ended` : 'Not sent yet'}
        </span>
        <span className="push" />
        {!isAtWork(thread) && (
          <button type="button" className="quiet" onClick={() => void unreadMessages.send(thread, message)}>
            Send it now
          </button>
        )}
        <button type="button" className="quiet" onClick={() => void unreadMessages.takeBack(thread, message)}>
          Take it back
        </button>
      </div>
    </div>
  ));
}
