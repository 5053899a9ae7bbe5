/*
 * Draws the section of the assistants in the left column. It groups the threads of the assistant
 * space by assistant, gives each assistant its line, and puts below it those threads that need the
 * reader or are open. Tasks without an assistant follow at the end. Dragging a line ends in
 * Assistants.sort, and both ways to a new assistant set the begun store.
 */
import { IconButton } from '../ui/icon-button.tsx';
import './assistants.css';
import { CalendarClock, Plus } from 'lucide-react';
import { brokeOff, needOf } from '../../lib/workspace/thread-needs.ts';
import { isAssistantSetupThread } from '../../lib/workspace/thread-roles.ts';
import { ORVO_ASSISTANT_ID } from '../../lib/assistants/assistant.ts';
import { ASSISTANT_SPACE_ID, type Thread } from '../../lib/types/thread.ts';
import { useSelected, useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { ThreadItem } from '../threads/thread-item.tsx';
import { Mark } from '../ui/mark.tsx';
import { putBeside, useLineOrder } from '../ui/use-line-order.ts';
import { AssistantItem } from './assistant-item.tsx';
import { assistantsOf, isTask } from './assistants.ts';

/** Below Chats: the standing helpers, Orvo first. */
export function AssistantsSection() {
  const workspace = useWorkspace();
  const assistants = assistantsOf(workspace);
  const answer = useStore(assistants.list);
  const all = useStore(workspace.threads.all);
  // Null while a sheet is open, so that a thread beneath the sheet is not marked as open along
  // with the assistant whose page is shown.
  const openId = useSelected(workspace.navigation.place, ({ threadId, sheet }) => (sheet ? null : threadId));
  // The subject may name a tab too: "kim knowledge" still marks the line of "kim".
  const shownId = useSelected(workspace.navigation.place, ({ sheet }) =>
    sheet?.kind === 'page' && sheet.page === 'assistant' ? sheet.subject?.split(' ')[0] : undefined,
  );
  // The selector needs data-line, which AssistantItem sets on movable lines alone. The dropped id
  // is then placed among those that around returns, so pinned and built-in ones keep their place.
  const order = useLineOrder('.item[data-line]', (id, beside, after) => {
    const assistant = assistants.get(id);
    if (assistant) void assistants.sort(putBeside(assistants.around(assistant), id, beside, after));
  });
  // Null means that nothing has been answered yet. A failed first load does set an answer, so the
  // line for trying again is still drawn.
  if (!answer) return null;
  // A thread without an assistant falls under the empty key, where the last group of lines below
  // looks for it.
  const threads = Map.groupBy(
    [...all.values()]
      .filter(({ projectId }) => projectId === ASSISTANT_SPACE_ID)
      .map((thread) => workspace.threads.shown(thread)),
    ({ assistantId = '' }) => assistantId,
  );
  const lines = (led: readonly Thread[]) =>
    led.map((thread) => <ThreadItem key={thread.id} thread={thread} open={thread.id === openId} led />);
  return (
    <section aria-label="Assistants" {...order}>
      <div className="project">
        <CalendarClock className="i look" aria-hidden />
        <h2 title="They work for you by the clock, or when you ask">
          <span className="name">Assistants</span>
        </h2>
        <span className="doings">
          <IconButton label="New assistant" icon={Plus} onClick={() => assistants.begun.set(true)} />
        </span>
      </div>
      {answer.failure !== undefined && (
        <button type="button" className="item" title={answer.failure} onClick={() => void assistants.load()}>
          <Mark name="fail" />
          <span className="name">They can’t be read. Try again</span>
        </button>
      )}
      {answer.value?.map((assistant, index) => {
        const own = threads.get(assistant.id) ?? [];
        // Present just where a thread of the group bears Orvo's id. Such a line counts as open by
        // its thread; for the others the page that is shown decides.
        const main = own.find(({ id }) => id === ORVO_ASSISTANT_ID);
        // The main thread is left out of the lines below, as the assistant's own line already
        // stands for it.
        return [
          <AssistantItem
            key={assistant.id}
            assistant={assistant}
            threads={own}
            main={main}
            open={main ? main.id === openId : assistant.id === shownId}
            first={!index}
          />,
          ...lines(own.filter((thread) => thread !== main && isCalled(thread, openId))),
        ];
      })}
      {lines((threads.get('') ?? []).filter(isTask))}
      {answer.value?.length === 0 && (
        <button type="button" className="item more past" onClick={() => assistants.begun.set(true)}>
          <span className="name">None yet. Set one up</span>
        </button>
      )}
    </section>
  );
}

/** It has a line of its own while it needs the reader, or is open. What broke off of a setup is nowhere else to be found. */
const isCalled = (thread: Thread, openId: string | null): boolean =>
  needOf(thread) !== undefined ||
  thread.id === openId ||
  (isAssistantSetupThread(thread) && !thread.read && brokeOff(thread));
