/*
 * Offers the instructions that an assistant's conversation has produced as a card to save. Three
 * components narrow it down: the first checks that this thread is open and at rest, the second
 * finds the newest recap among the messages and drops it once settled, the third shows what would
 * change. Saving hands the recap to the assistants object; the card keeps no copy of it.
 */
import { useEffect, useState } from 'react';
import { assistantKnowledgeComplete } from '../../lib/assistants/assistant.ts';
import {
  type AssistantRecap,
  patchOfRecap,
  readAssistantRecap,
  recapIsSettled,
  scheduleOfRecap,
} from '../../lib/assistants/recap.ts';
import { assistantDeliveryChannelLabel, assistantPriorityLabel } from '../../lib/assistants/reporting.ts';
import { describeSchedule } from '../../lib/assistants/schedule.ts';
import type { AgentMessage } from '../../lib/types/agent-message.ts';
import type { Assistant } from '../../lib/types/assistant.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { CardFrame } from '../cards/card-frame.tsx';
import { Markdown } from '../conversation/markdown/markdown.tsx';
import type { Conversation } from '../state/conversation.ts';
import { useStore } from '../state/store.ts';
import { isAtWork } from '../state/threads.ts';
import { useWorkspace } from '../state/workspace.ts';
import { utilitiesOf } from '../utilities/utilities.ts';
import { assistantsOf } from './assistants.ts';

/** What the agent presented at the end of an interview, for the reader to save. */
export function RecapOffer({ thread }: { thread: Thread }) {
  const workspace = useWorkspace();
  const assistants = assistantsOf(workspace);
  // The result is not used: the subscription renders this anew when the list changes, so that the
  // lookup below is made again.
  useStore(assistants.list);
  const assistant = assistants.get(thread.assistantId);
  const open = useStore(workspace.open);
  // While the thread is at work a newer recap may still be on its way, so nothing is offered. The
  // inner component exists because its hook needs a conversation, which is certain only after this
  // line.
  if (!assistant || open?.threadId !== thread.id || isAtWork(thread)) return null;
  return <Latest thread={thread} assistant={assistant} conversation={open.conversation} />;
}

function Latest({
  thread,
  assistant,
  conversation,
}: {
  thread: Thread;
  assistant: Assistant;
  conversation: Conversation;
}) {
  const { messages } = useStore(conversation.shown);
  const presented = latestRecap(messages);
  // Judged against the assistant as it is now and the time of the message, so the card goes away
  // without any state of its own.
  if (!presented || recapIsSettled(presented.recap, presented.at, assistant)) return null;
  // Keyed by message: a newer recap gets a fresh card, which is not busy and is announced again.
  return <RecapCard key={presented.id} thread={thread} assistant={assistant} recap={presented.recap} />;
}

interface Presented {
  id: string;
  at: number;
  recap: AssistantRecap;
}

/**
 * Goes backwards and stops at the first message that can be read as a recap. Later messages
 * without one do not withdraw it.
 */
function latestRecap(messages: readonly AgentMessage[]): Presented | undefined {
  for (const { id, role, createdAt, completedAt = createdAt, parts } of messages.toReversed()) {
    // Text parts are joined by line breaks and other parts add nothing. For a message of another
    // role this is false, and no recap is looked for.
    const text = role === 'assistant' && parts.flatMap((part) => (part.type === 'text' ? part.text : [])).join('\n');
    const recap = text ? readAssistantRecap(text) : undefined;
    if (recap) return { id, at: completedAt, recap };
  }
  return undefined;
}

function RecapCard({ thread, assistant, recap }: { thread: Thread; assistant: Assistant; recap: AssistantRecap }) {
  const workspace = useWorkspace();
  const { notices } = workspace;
  const assistants = assistantsOf(workspace);
  // Empty until the list has been read; the plan is worked out again when it arrives.
  const library = useStore(utilitiesOf(workspace).list)?.value ?? [];
  const [busy, setBusy] = useState(false);
  // Serves the display alone. Save passes on the recap itself, not this plan.
  const plan = patchOfRecap(recap, assistant, library);
  const name = plan.name ?? assistant.name;
  const isFirst = !assistantKnowledgeComplete(assistant);
  // Defaults fill in for undefined only: what the recap does not mention is shown as the assistant
  // has it, while a null priority stays null and is left out of the line.
  const { connections = [], delivery = assistant.delivery, priority = assistant.priority } = plan;
  const schedule = scheduleOfRecap(recap, assistant);
  const title = isFirst ? `Let ${name} work like this?` : `Change ${name} like this?`;
  // No agent stands still for it, so nothing else tells those who hear the window that it waits.
  useEffect(() => notices.say(title, 'recap'), [notices, title]);
  // Save stays disabled while this is under way, so a second press cannot send the recap twice.
  const save = async () => {
    setBusy(true);
    await assistants.saveRecap(thread, recap);
    setBusy(false);
  };
  return (
    <CardFrame
      mark="review"
      label="Instructions"
      title={title}
      focus={false}
      asked={
        <dl className="facts">
          <dt>Runs</dt>
          <dd>{schedule ? describeSchedule(schedule) : 'Only when you ask'}</dd>
          {connections.length > 0 && (
            <>
              <dt>Needs</dt>
              <dd>
                {connections.map(({ label, required }) => (required ? `${label} (to be set up)` : label)).join(', ')}
              </dd>
            </>
          )}
          <dt>Reports</dt>
          <dd>
            {[
              assistantDeliveryChannelLabel(delivery?.channel ?? 'in-app'),
              delivery?.target,
              priority && assistantPriorityLabel(priority).toLowerCase(),
            ]
              .filter(Boolean)
              .join(', ')}
          </dd>
        </dl>
      }
    >
      <details className="instructions">
        <summary>Its instructions</summary>
        <Markdown text={recap.knowledge} />
      </details>
      <div className="answers">
        <button type="button" className="primary" disabled={busy} onClick={() => void save()}>
          Save
        </button>
        <button type="button" className="quiet" onClick={() => workspace.composer.current?.focus()}>
          Say what to change
        </button>
      </div>
    </CardFrame>
  );
}
