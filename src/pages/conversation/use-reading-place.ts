import { useEffect, useLayoutEffect, useRef, useState, type MouseEvent } from 'react';
import type { VirtualizerHandle } from 'virtua';
import type { Conversation } from '../state/conversation.ts';
import { useWorkspace } from '../state/workspace.ts';
import type { Row } from './turn-list.tsx';
import { useJumps } from './use-jumps.ts';

/** This close to the end counts as reading along. */
const NEAR_END = 24;
/** A scroll this soon after a wheel or a key was meant. */
const TOUCH_MS = 500;
/** More is fetched before the reader reaches the first or the last message that is there. */
const SOON = 800;

/**
 * Where the reader is in a long conversation: at its end, which then stays in view, or anywhere else, where nothing moves.
 * Earlier and later messages are fetched before they are reached.
 */
export function useReadingPlace(
  conversation: Conversation,
  rows: readonly Row[],
  { hasOlder, hasNewer }: { hasOlder: boolean; hasNewer: boolean },
) {
  const { navigation, notices } = useWorkspace();
  const scroller = useRef<HTMLDivElement>(null);
  const list = useRef<VirtualizerHandle>(null);
  // Whoever comes to answer finds the card at the end.
  const follows = useRef(!conversation.place.get() || navigation.cardFocus.get());
  const loading = useRef(false);
  const touchedAt = useRef(0);
  const held = useRef(false);
  const [isAway, setAway] = useState(false);

  const touch = () => {
    touchedAt.current = Date.now();
  };
  /** Whoever opens a line reads there: it stays where it is. */
  const stay = (event: MouseEvent) => {
    if (event.target instanceof Element && event.target.closest('summary, [aria-expanded], .more-lines'))
      follows.current = false;
  };
  const hold = () => {
    touch();
    held.current = true;
    addEventListener(
      'pointerup',
      () => {
        held.current = false;
        touch();
      },
      { once: true },
    );
  };

  // The end stays in view while the reader is there; whoever scrolled away is left alone.
  useEffect(() => {
    const element = scroller.current;
    const content = element?.firstElementChild;
    if (!element || !content) return;
    const observer = new ResizeObserver(() => {
      const load = conversation.load.get();
      if (follows.current) element.scrollTop = element.scrollHeight;
      else if (belowView(element) < 1 && load.state === 'ready' && !load.hasNewer) follows.current = true;
      setAway(isFarFromEnd(element));
    });
    observer.observe(content);
    observer.observe(element);
    return () => observer.disconnect();
  }, [conversation]);

  // What was just written is in view in the frame that first shows it; the observer above hears of it a frame later.
  const toEnd = () => {
    if (follows.current && scroller.current) scroller.current.scrollTop = scroller.current.scrollHeight;
  };
  useLayoutEffect(toEnd, [rows]);
  const follow = (isAtEnd: boolean) => {
    follows.current = isAtEnd;
    toEnd();
  };
  const isAtEnd = () => Boolean(scroller.current && belowView(scroller.current) < 1);
  useJumps(conversation, rows, { scroller, list, touchedAt, touch, follows, follow, isAtEnd });

  const onScroll = () => {
    const element = scroller.current;
    if (!element) return;
    const below = belowView(element);
    setAway(isFarFromEnd(element));
    const atEnd = !hasNewer && below < NEAR_END;
    // Turns that get their true height move the content too; only a hand on it says that the reader goes elsewhere.
    if (atEnd || held.current || Date.now() - touchedAt.current < TOUCH_MS) follows.current = atEnd;
    const readMore =
      hasOlder && element.scrollTop < SOON
        ? () => conversation.readOlder()
        : hasNewer && below < SOON
          ? () => conversation.readNewer()
          : undefined;
    if (!readMore || loading.current) return;
    loading.current = true;
    void notices.attempt(readMore).finally(() => {
      loading.current = false;
    });
  };

  return {
    scroller,
    list,
    /** The end is far out of view. */
    isAway,
    handlers: {
      onScroll,
      onClickCapture: stay,
      onWheel: touch,
      onKeyDown: touch,
      // What gets the keyboard is brought into view.
      onFocus: touch,
      onTouchMove: touch,
      onPointerDown: hold,
    },
  };
}

const belowView = ({ scrollHeight, scrollTop, clientHeight }: Element): number =>
  scrollHeight - scrollTop - clientHeight;
const isFarFromEnd = (element: Element): boolean => belowView(element) > element.clientHeight / 2;
