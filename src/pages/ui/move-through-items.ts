import type { KeyboardEvent } from 'react';

/** Up, Down, Home and End move through the lines of a list, whatever sections they stand in. */
export function moveThroughItems(event: KeyboardEvent<HTMLElement>, lines = '.item'): void {
  if (
    event.altKey ||
    event.ctrlKey ||
    event.metaKey ||
    !(event.target instanceof HTMLElement) ||
    !event.target.matches(lines)
  )
    return;
  const items = [...event.currentTarget.querySelectorAll<HTMLElement>(lines)];
  const at = items.indexOf(event.target);
  const to = { ArrowDown: at + 1, ArrowUp: at - 1, Home: 0, End: items.length - 1 }[event.key];
  if (to === undefined) return;
  event.preventDefault();
  const next = items[to];
  next?.focus();
  // It stood for lines that are drawn only now.
  if (next?.isConnected === false) moveThroughItems(event, lines);
}
