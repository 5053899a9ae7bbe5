import type { KeyboardEvent } from 'react';

/** Up, Down, Home and End move through the lines of a list, whatever sections they stand in. */
export function moveThroughItems(event: KeyboardEvent<HTMLElement>): void {
  if (
    event.altKey ||
    event.ctrlKey ||
    event.metaKey ||
    !(event.target instanceof HTMLElement) ||
    !event.target.matches('.item')
  )
    return;
  const items = [...event.currentTarget.querySelectorAll<HTMLElement>('.item')];
  const at = items.indexOf(event.target);
  const next = { ArrowDown: at + 1, ArrowUp: at - 1, Home: 0, End: items.length - 1 }[event.key];
  if (next === undefined) return;
  event.preventDefault();
  items[next]?.focus();
}
