import { useEffect, useEffectEvent, type RefObject } from 'react';
import type { VirtualizerHandle } from 'virtua';
import type { Conversation } from '../state/conversation.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { showFound, wordsIn } from './found-words.ts';
import type { Row } from './turn-list.tsx';

/** Brings a message into view: a certain one, the next in either direction, or the newest. */
export function useJumps(
  conversation: Conversation,
  rows: readonly Row[],
  list: RefObject<VirtualizerHandle | null>,
  follow: (isAtEnd: boolean) => void,
): void {
  const { sought } = useWorkspace().navigation;
  const jump = useStore(conversation.jump);
  const go = useEffectEvent((wanted: NonNullable<typeof jump>) => {
    const view = list.current;
    if (!view) return;
    follow(wanted.to === null);
    if (wanted.to === null) return;
    const asked = rows.flatMap((row, index) => (row.opens ? [{ index, id: row.turn.ask?.message.id }] : []));
    const top = view.findItemIndex(view.scrollOffset + 1);
    // In the middle of a long answer, the way back leads to its own question first.
    const isWithin = view.scrollOffset - view.getItemOffset(top) > 1;
    const found =
      wanted.to !== undefined
        ? asked.find(({ id }) => id === wanted.to)
        : wanted.by > 0
          ? asked.find(({ index }) => index > top)
          : asked.findLast(({ index }) => (isWithin ? index <= top : index < top));
    if (!found) return;
    const query = sought.get();
    sought.set('');
    const turn = rows[found.index]?.turn;
    const holding = query
      ? rows.findIndex(
          (row) =>
            row.turn === turn &&
            row.stretch.items.some((item) => item.kind === 'text' && wordsIn(item.text, query).length),
        )
      : -1;
    const isInQuestion = wordsIn(turn?.ask?.text ?? '', query).length > 0;
    view.scrollToIndex(holding < 0 || isInQuestion ? found.index : holding, { align: 'start' });
    return query ? showFound(query, (by) => view.scrollBy(by)) : undefined;
  });
  useEffect(() => (jump ? go(jump) : undefined), [jump]);
}
