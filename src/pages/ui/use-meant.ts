import { useCallback, useLayoutEffect, useRef, type RefObject } from 'react';
import { DECIDED_MS } from '../../lib/conversation/decided.ts';

/**
 * Answers whether what is pressed now can be meant for this card or question. One that has just appeared, or has come under a
 * resting pointer as another went, takes the place of what the hand was after. Clicks pass through it until it can have been
 * read.
 */
export function useMeant(card: RefObject<HTMLElement | null>): () => boolean {
  const cameAt = useRef(0);
  useLayoutEffect(() => {
    const { current: element } = card;
    if (!element) return undefined;
    let timer: ReturnType<typeof setTimeout>;
    let entered = { at: 0, before: 0 };
    const come = (at: number) => {
      cameAt.current = at;
      clearTimeout(timer);
      const left = at + DECIDED_MS - performance.now();
      element.toggleAttribute('data-unread', left > 0);
      if (left > 0) timer = setTimeout(come, left, at);
    };
    const onPointerEnter = ({ timeStamp, relatedTarget }: PointerEvent) => {
      // From outside the window, where no movement is told.
      if (!relatedTarget) return;
      entered = { at: timeStamp, before: cameAt.current };
      come(performance.now());
    };
    // It was the pointer that came, and not the card, if it was beside it before.
    const onPointerMove = ({ timeStamp, clientX, clientY, movementX, movementY }: PointerEvent) => {
      if (timeStamp !== entered.at) return;
      const { left, right, top, bottom } = element.getBoundingClientRect();
      const [x, y] = [clientX - movementX, clientY - movementY];
      if (x < left || x > right || y < top || y > bottom) come(entered.before);
    };
    const onPointerDown = (event: Event) => {
      if (!element.hasAttribute('data-unread')) return;
      // Nor may the card get the keyboard by it. Who goes on pressing has not read it yet.
      event.preventDefault();
      come(performance.now());
    };
    come(performance.now());
    element.addEventListener('pointerenter', onPointerEnter);
    element.addEventListener('pointermove', onPointerMove);
    element.addEventListener('mousedown', onPointerDown);
    return () => clearTimeout(timer);
  }, [card]);
  return useCallback(() => performance.now() - cameAt.current > DECIDED_MS, []);
}
