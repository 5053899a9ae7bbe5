/*
 * Shows what a thread has used: tokens, speed, cost and how full its context is. RunningFigures
 * reads the live usage of the conversation, while RestingFigures passes null for it and so depends
 * on what the messages tell. Both draw on useCost, which asks for the recorded usage, and on
 * useContextFill, which chooses between live, stored and listed figures.
 */
import { lastContextUsed } from '../../lib/conversation/turn-usage.ts';
import type { UsageFigures } from '../../lib/types/agent-event.ts';
import type { AgentMessage } from '../../lib/types/agent-message.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { isWorkflowCoordinatorThread } from '../../lib/workspace/thread-roles.ts';
import { findModel } from '../state/catalogs.ts';
import type { Conversation } from '../state/conversation.ts';
import { crewStatuses } from '../state/crew.ts';
import { useSelected, useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { percent, tokens } from '../ui/amounts.ts';
import { useAnswer } from '../ui/use-answer.ts';
import { costText, threadCost } from '../usage/sums.ts';
import { readUsedByCrew } from '../usage/used-by-crew.ts';

interface Props {
  thread: Thread;
  conversation: Conversation;
}

/** In the line of a running turn: its latest request, and where the thread stands. */
export function RunningFigures({ thread, conversation, rate }: Props & { rate: number | undefined }) {
  const live = useStore(conversation.usage);
  const used = live?.tokens;
  const cost = useCost(thread);
  const context = useContextFill(thread, conversation, live);
  return (
    <>
      {used && (
        <>
          <span className="roomy">{tokens(used.input + used.cacheWrite)} in</span>
          <span className="roomy">{tokens(used.output)} out</span>
        </>
      )}
      {rate !== undefined && <span className="roomy">{Math.round(rate)} tokens/s</span>}
      {cost && <span className="cost">{cost}</span>}
      {context && <span>{context}</span>}
    </>
  );
}

/** Above a conversation at rest; they lead to all that the thread has used and done. */
export function RestingFigures({ thread, conversation }: Props) {
  const workspace = useWorkspace();
  const cost = useCost(thread);
  const context = useContextFill(thread, conversation, null);
  // Without a cost or a context there is no button at all.
  return (
    (cost ?? context) && (
      <button
        type="button"
        className="quiet spent"
        title="What this thread has used and done"
        onClick={() => workspace.showWholeThread()}
      >
        {cost && <span className="cost">{cost}</span>} {context && <span>{context}</span>}
      </button>
    )
  );
}

/** Of the turns that have ended. What a lead has done cost what its workers used, too. */
function useCost(thread: Thread): string | undefined {
  const { api, threads } = useWorkspace();
  const isLead = isWorkflowCoordinatorThread(thread);
  // A thread that is no lead selects the same empty text whatever the other threads do. For a
  // lead, a change in its crew changes the key given to useAnswer below, just as the thread's own
  // status and last activity do.
  const crew = useSelected(threads.all, (all) => (isLead ? crewStatuses(all, thread.id) : ''));
  const used = useAnswer(
    thread.id,
    async () => {
      // Both are asked for at the same time, and if either fails there is no sum, rather than one
      // that leaves out the workers.
      const [own, others] = await Promise.all([
        api.invoke('thread:harnessUsage', thread.projectId, thread.id),
        isLead ? readUsedByCrew(api, threads, thread) : [],
      ]);
      return [...own, ...others.flatMap(({ usage }) => usage)];
    },
    `${thread.status} ${thread.lastActivity} ${crew}`,
  )?.value;
  const cost = used && threadCost(used);
  // A cost of zero is left out like an unknown one.
  return cost?.costUsd ? costText(cost) : undefined;
}

/** Some agents name the size of their context only at the end of a turn; until one has, the amount stands alone. */
function useContextFill(
  { settings = {} }: Thread,
  conversation: Conversation,
  live: UsageFigures | null,
): string | undefined {
  const { catalogs } = useWorkspace();
  // The size is taken from the latest message of the harness and model now chosen, since after a
  // switch the window of the former model would give a wrong share.
  const isOfModel = ({ harnessId, modelId }: AgentMessage) =>
    harnessId === settings.harnessId && modelId === settings.modelId;
  const lastUsed = useSelected(conversation.shown, ({ messages }) => lastContextUsed(messages));
  const lastSize = useSelected(
    conversation.shown,
    ({ messages }) => messages.findLast((message) => message.contextWindow && isOfModel(message))?.contextWindow,
  );
  const listedSize = useSelected(catalogs.list, (list) => findModel(list, settings)?.contextWindow);
  // Earlier messages tell how full it was then.
  const isPast = useSelected(conversation.load, (load) => load.state === 'ready' && load.hasNewer);
  // A live figure counts even while earlier messages are shown; the stored one is dropped then.
  const used = live?.contextUsed ?? (isPast ? undefined : lastUsed);
  // The nearest source wins: the running turn, then the thread's settings, then the last message
  // that named a size, then the catalog.
  const size = live?.contextWindow ?? settings.contextWindow ?? lastSize ?? listedSize;
  if (!used) return undefined;
  // A share below one hundredth is raised to it: 500 of 200000 is 0.0025 and counts as 0.01, so
  // that a context in use does not read as empty. Without a size the tokens are shown.
  return `Context ${size ? percent(Math.max(used / size, 0.01)) : tokens(used)}`;
}
