/*
 * Puts the owner of a conversation behind its title. ThreadOwner renders nothing when no assistant
 * is found, a button to the assistant's page for most conversations, and a menu for those that
 * isOrvoConversation accepts. That menu switches between these conversations, starts a new one or
 * opens the page.
 */
import { ChevronDown } from 'lucide-react';
import { isOrvoConversation, ORVO_THREAD_ID } from '../../lib/assistants/orvo.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Menu } from '../ui/menu.tsx';
import { AssistantMark } from './assistant-mark.tsx';
import { assistantsOf } from './assistants.ts';

/** Behind the title of an assistant's conversation: whose it is, and the way to their page. */
export function ThreadOwner({ thread }: { thread: Thread }) {
  const workspace = useWorkspace();
  const assistants = assistantsOf(workspace);
  // The result is not used, but the subscription is needed: get reads the assistant without one,
  // so a list that arrives later would not render this again.
  useStore(assistants.list);
  const assistant = assistants.get(thread.assistantId);
  if (!assistant) return null;
  if (isOrvoConversation(thread)) return <OrvoConversations thread={thread} />;
  return (
    <button
      type="button"
      className="quiet"
      title={`Show ${assistant.name}`}
      onClick={() => workspace.navigation.openPage('assistant', assistant.id)}
    >
      <AssistantMark assistant={assistant} />
      <span className="cut">{assistant.name}</span>
    </button>
  );
}

function OrvoConversations({ thread }: { thread: Thread }) {
  const workspace = useWorkspace();
  const { navigation, threads } = workspace;
  // The thread with ORVO_THREAD_ID comes first, whatever its age: its side of the subtraction
  // gives 0 - 1. Between two others that part is 0, and the later activity wins, so 80 stands
  // before 50. The open thread is in the list too, and gets the check mark.
  const others = [...useStore(threads.all).values()]
    .filter(isOrvoConversation)
    .toSorted(
      (one, other) =>
        Number(other.id === ORVO_THREAD_ID) - Number(one.id === ORVO_THREAD_ID) ||
        other.lastActivity - one.lastActivity,
    );
  return (
    <Menu
      align="start"
      entries={[
        ...others.map(({ id, title }, key) => ({
          key,
          label: title,
          checked: id === thread.id,
          run: () => navigation.openThread(id),
        })),
        {
          label: 'New conversation',
          apart: true,
          run: () => void assistantsOf(workspace).newOrvoConversation(),
        },
        { label: 'How Orvo works', run: () => navigation.openPage('assistant', thread.assistantId) },
      ]}
      trigger={
        <button type="button" className="quiet">
          Conversations
          <ChevronDown className="i" />
        </button>
      }
    />
  );
}
