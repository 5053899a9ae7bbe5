/*
 * Shows, in the conversation that set other threads to work, what those threads wait for. A text
 * made from the halted threads and a count of card events together form the version of one
 * question to the main side; when either changes, the items are read anew while the old ones stay
 * on the page. Each item is paired with its thread, then drawn as a pause or as a card to be
 * answered there.
 */
import { useEffect, useState } from 'react';
import type { DelegatedAttention } from '../../lib/types/delegated-attention.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { dispatcherOf } from '../../lib/workspace/dispatch-chain.ts';
import { failureInWords } from '../../lib/failure-words.ts';
import { Card } from '../cards/card.tsx';
import { isEngineEvent, type WaitingCard } from '../state/cards.ts';
import { useSelected } from '../state/store.ts';
import type { ThreadMap } from '../state/threads.ts';
import { useWorkspace, type Workspace } from '../state/workspace.ts';
import { Mark } from '../ui/mark.tsx';
import { dayAndTime } from '../ui/times.ts';
import { useAnswer } from '../ui/use-answer.ts';
import { useNow } from '../ui/use-now.ts';

/** Threads that stand still and that an agent set to work, with the state each one is in. */
const blocked = (all: ThreadMap): string =>
  [...all.values()]
    .filter((thread) => ['awaiting_approval', 'working-paused'].includes(thread.status) && dispatcherOf(thread))
    .map(({ id, status, updatedAt }) => `${id} ${status} ${updatedAt}`)
    .join('\n');

/** What threads wait for that this conversation set to work: nobody opens those. */
export function DelegatedCards({ thread }: { thread: Thread }) {
  // The selection is one string, so two readings with the same threads, states and times are equal
  // by value. It covers halted threads of every dispatcher and serves as a signal; which items
  // belong to this conversation is decided by the answer to `agent:listDelegatedAttention`.
  const standing = useSelected(useWorkspace().threads.all, blocked);
  // An empty string means nobody waits, and React draws nothing for it. `Waiting` is then not
  // mounted, so it neither asks nor listens for card events.
  return standing && <Waiting thread={thread} standing={standing} />;
}

function Waiting({ thread, standing }: { thread: Thread; standing: string }) {
  const workspace = useWorkspace();
  // The key stays the thread's id, so a new version keeps the last items until the next answer is
  // in. While there is no answer, or after a failure, the list is empty.
  const items =
    useAnswer(thread.id, () => readItems(workspace, thread), `${standing} ${useCardChanges()}`)?.value ?? [];
  return items.map(({ item, from }) =>
    item.kind === 'retry' ? (
      <Pause key={item.requestId} item={item} />
    ) : (
      <section key={item.requestId} className="delegated" aria-label={from.title}>
        <button type="button" className="from" onClick={() => workspace.navigation.openThread(from.id)}>
          <span className="name">{from.title}</span>
        </button>
        <Card card={cardOf(item)} thread={from} />
      </section>
    ),
  );
}

function Pause({ item }: { item: Extract<DelegatedAttention, { kind: 'retry' }> }) {
  const { retryAt, message } = item.retry;
  const now = useNow(60_000);
  // A message that has no plainer wording is shown as it came.
  const words = failureInWords(message) ?? message;
  return (
    <div className="offer" role="group" aria-label={item.threadTitle}>
      <Mark name="pause" />
      <span className="verb">Waits</span>
      <span className="cut" title={words}>
        {item.threadTitle}: {words}
      </span>
      {retryAt !== undefined && <span className="fact">{dayAndTime(retryAt, now)}</span>}
    </div>
  );
}

/**
 * Pauses are excluded by the type, so what is no permission here must be a question. The request's
 * id becomes the card's id.
 */
function cardOf(item: Exclude<DelegatedAttention, { kind: 'retry' }>): WaitingCard {
  return item.kind === 'permission'
    ? { kind: 'permission', id: item.requestId, request: item.permission }
    : { kind: 'question', id: item.requestId, request: item.question };
}

/** With the thread that each one is answered on. */
async function readItems(
  { api, threads }: Workspace,
  { projectId, id }: Thread,
): Promise<{ item: DelegatedAttention; from: Thread }[]> {
  const items = await api.invoke('agent:listDelegatedAttention', projectId, id);
  const found = await Promise.all(
    items.map(async (item) => {
      // Threads already in the store are taken from there, and the others are fetched one by one,
      // side by side. The order of the items is kept.
      const from = threads.get(item.threadId) ?? (await api.invoke('thread:get', item.projectId, item.threadId));
      // An item whose thread can't be found becomes an empty array, which `flat` below drops:
      // [[a], [], [b]] turns into [a, b].
      return from ? [{ item, from }] : [];
    }),
  );
  return found.flat();
}

/** Counts the cards that came and went, on whichever thread. */
function useCardChanges(): number {
  const { api } = useWorkspace();
  const [changes, setChanges] = useState(0);
  useEffect(
    () =>
      api.on('agent:event', (event) => {
        // Events of any thread count, since the cards belong to other threads than the one on the
        // page. The number itself means nothing; it has to differ so that the items are read
        // again.
        if (
          isEngineEvent(event) &&
          /^(?:question\.(?:asked|resolved)|permission\.(?:asked|replied)|card\.deadline)$/.test(event.type)
        )
          setChanges((count) => count + 1);
      }),
    [api],
  );
  return changes;
}
