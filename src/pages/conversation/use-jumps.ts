import { useContext, useEffect, useEffectEvent, useLayoutEffect, useRef, type RefObject } from 'react';
import type { VirtualizerHandle } from 'virtua';
import { foundPlaces } from '../../lib/search/found-places.ts';
import type { Conversation, Place } from '../state/conversation.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { AnswerWords } from './answer-words.ts';
import { showFound } from './found-words.ts';
import { heardTurn } from './heard-words.ts';
import type { Row } from './turn-list.tsx';

/** Where much is drawn anew, a busy window needs this long until all lines have their true heights. */
const AIM_MS = 5_000;
/** Some lines stay in view from one page to the next. */
const PAGE = 0.9;

/** Whoever is among the messages with the keyboard goes along: Tab then leads to what can be done with this one. */
function enterLine(scroller: HTMLElement, index: number): void {
  const since = Date.now();
  const look = (): void => {
    const { activeElement, body } = document;
    if ((activeElement !== body && !scroller.contains(activeElement)) || Date.now() - since > AIM_MS) return;
    const turn = scroller.querySelector<HTMLElement>(`[data-line="${index}"] > article`);
    if (!turn) return void requestAnimationFrame(look);
    turn.tabIndex = -1;
    turn.focus({ preventScroll: true });
    turn.addEventListener('blur', () => turn.removeAttribute('tabindex'), { once: true });
  };
  look();
}

interface Reader {
  scroller: RefObject<HTMLElement | null>;
  list: RefObject<VirtualizerHandle | null>;
  touchedAt: RefObject<number>;
  touch(): void;
  follows: RefObject<boolean>;
  follow(isAtEnd: boolean): void;
  isAtEnd(): boolean;
}

/**
 * Brings a message into view: a certain one, the next in either direction, or the newest. It stays there while lines get their
 * heights, unless the reader touches the conversation.
 */
export function useJumps(
  conversation: Conversation,
  rows: readonly Row[],
  { scroller, list, touchedAt, touch, follows, follow, isAtEnd }: Reader,
): void {
  const { navigation, notices } = useWorkspace();
  const { sought } = navigation;
  const { said } = useContext(AnswerWords);
  const jump = useStore(conversation.jump);
  const aim = useRef<(Place & { since: number }) | null>(null);
  /** The line to which the last jump led, and from where. */
  const led = useRef<{ id: string | undefined; from: number }>(undefined);
  const lineWithKeyboard = (): number | undefined => {
    const line = document.activeElement?.closest<HTMLElement>('[data-line]');
    return line && scroller.current?.contains(line) ? Number(line.dataset.line) : undefined;
  };
  const go = useEffectEvent((wanted: NonNullable<typeof jump>) => {
    const view = list.current;
    if (!view) return;
    aim.current = null;
    if (wanted.pages) {
      touch();
      view.scrollBy(wanted.pages * view.viewportSize * PAGE);
      return;
    }
    const last = rows.findIndex(({ stretch }) => stretch.id === led.current?.id);
    // The next key may be pressed before the view has moved.
    const isOnWay = last >= 0 && led.current?.from === view.scrollOffset;
    const before = isAtEnd() ? (lineWithKeyboard() ?? last) : isOnWay ? last : -1;
    led.current = undefined;
    follow(wanted.to === null);
    if (wanted.to === null) return;
    const asked = rows.flatMap((row, index) => (row.opens ? [{ index, id: row.turn.ask?.message.id }] : []));
    const top = view.findItemIndex(view.scrollOffset + 1);
    // Short messages at the end never come to the top, and one goes on from the one that was reached.
    const here = isOnWay ? before : Math.max(top, before);
    // In the middle of a long answer, the way back leads to its own question first.
    const isWithin = !isOnWay && here === top && view.scrollOffset - view.getItemOffset(top) > 1;
    const found =
      wanted.to !== undefined
        ? asked.find(({ id }) => id === wanted.to)
        : wanted.by > 0
          ? asked.find(({ index }) => index > here)
          : asked.findLast(({ index }) => (isWithin ? index <= here : index < here));
    led.current = { id: rows[found?.index ?? before]?.stretch.id, from: view.scrollOffset };
    if (!found) return;
    const query = sought.get();
    sought.set('');
    const turn = rows[found.index]?.turn;
    const holding = query
      ? rows.findIndex(
          (row) =>
            row.turn === turn &&
            row.stretch.items.some((item) => item.kind === 'text' && foundPlaces(item.text, query).length),
        )
      : -1;
    const isInQuestion = foundPlaces(turn?.ask?.text ?? '', query).length > 0;
    const index = holding < 0 || isInQuestion ? found.index : holding;
    view.scrollToIndex(index, { align: 'start' });
    if (scroller.current?.contains(document.activeElement)) enterLine(scroller.current, index);
    if (turn) notices.say(heardTurn(turn, said), 'shown message');
    const since = Date.now();
    aim.current = { id: rows[index]?.stretch.id ?? '', above: 0, since };
    if (!query) return;
    return showFound(query, (by) => {
      if (touchedAt.current > since) return;
      aim.current = null;
      view.scrollBy(by);
    });
  });
  useEffect(() => (jump ? go(jump) : undefined), [jump]);

  const keepAim = useEffectEvent(() => {
    const view = list.current;
    if (!view || !aim.current) return;
    const { id, above, since } = aim.current;
    if (touchedAt.current > since || Date.now() - since > AIM_MS) {
      aim.current = null;
      return;
    }
    const index = rows.findIndex(({ stretch }) => stretch.id === id);
    if (index >= 0 && Math.abs(view.getItemOffset(index) + above - view.scrollOffset) > 1)
      view.scrollToIndex(index, { align: 'start', offset: above });
  });
  const comeBack = useEffectEvent(() => {
    const place = conversation.place.get();
    if (!place || follows.current) return;
    if (!rows.some(({ stretch }) => stretch.id === place.id)) return follow(true);
    aim.current = { ...place, since: Date.now() };
    keepAim();
  });
  const leave = useEffectEvent(() => {
    conversation.jump.set(null);
    const view = list.current;
    const index = view && !follows.current ? view.findItemIndex(view.scrollOffset + 1) : -1;
    const row = rows[index];
    // The view may not have moved yet to where the last key led.
    if (view && row && aim.current && led.current?.from === view.scrollOffset)
      return conversation.place.set({ id: aim.current.id, above: aim.current.above });
    conversation.place.set(
      view && row ? { id: row.stretch.id, above: view.scrollOffset - view.getItemOffset(index) } : null,
    );
  });
  // Whoever looks at another page for a moment reads on where they were.
  useLayoutEffect(() => {
    comeBack();
    return () => leave();
  }, [conversation]);
  useEffect(() => {
    const content = scroller.current?.firstElementChild;
    if (!content) return;
    const observer = new ResizeObserver(() => keepAim());
    observer.observe(content);
    return () => observer.disconnect();
  }, [conversation, scroller]);
}
