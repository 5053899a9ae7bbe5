import { useLayoutEffect, useRef, type RefObject } from 'react';

const NEAR_END = 24;

/** Keeps the end of a short conversation in view while it grows, unless the reader went up. */
export function useFollowedEnd(content: unknown): RefObject<HTMLDivElement | null> {
  const scroller = useRef<HTMLDivElement>(null);
  const height = useRef(0);
  useLayoutEffect(() => {
    const element = scroller.current;
    if (!element) return;
    if (height.current - element.scrollTop - element.clientHeight < NEAR_END) element.scrollTop = element.scrollHeight;
    height.current = element.scrollHeight;
  }, [content]);
  return scroller;
}
