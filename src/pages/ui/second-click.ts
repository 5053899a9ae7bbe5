import type { MouseEvent } from 'react';

/** The second half of a double click. It was not meant for what the first half has opened, made or put in its place. */
export const isSecondClick = ({ detail }: { detail: number }): boolean => detail > 1;

export function dropSecondClick(event: MouseEvent): void {
  if (!isSecondClick(event)) return;
  event.preventDefault();
  event.stopPropagation();
}
