import { useEffect, useEffectEvent, type RefObject } from 'react';
import type { VirtualizerHandle } from 'virtua';
import type { Conversation } from '../state/conversation.ts';
import { useStore } from '../state/store.ts';
import type { Turn } from './turns.ts';

/** Brings a message into view: a certain one, or the next in either direction. */
export function useJumps(conversation: Conversation, turns: readonly Turn[], list: RefObject<VirtualizerHandle | null>, leaveEnd: () => void): void {
  const jump = useStore(conversation.jump);
  const go = useEffectEvent((wanted: NonNullable<typeof jump>) => {
    const view = list.current;
    if (!view) return;
    leaveEnd();
    if (wanted.to !== undefined) return view.scrollToIndex(turns.findIndex(turn => turn.ask?.message.id === wanted.to), { align: 'start' });
    const top = view.findItemIndex(view.scrollOffset + 1);
    // In the middle of a long answer, the way back leads to its own question first.
    const within = wanted.by < 0 && view.scrollOffset - view.getItemOffset(top) > 1;
    view.scrollToIndex(Math.min(Math.max(within ? top : top + wanted.by, 0), turns.length - 1), { align: 'start' });
  });
  useEffect(() => { if (jump) go(jump); }, [jump]);
}
