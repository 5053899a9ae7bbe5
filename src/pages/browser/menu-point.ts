import type { MouseEvent } from 'react';

/** Where a menu of the main process opens: at the pointer for a right click, else below what was pressed. */
export function menuPoint({ type, currentTarget, clientX, clientY }: MouseEvent): [x: number, y: number] {
  const { left, bottom } = currentTarget.getBoundingClientRect();
  return type === 'contextmenu' ? [clientX, clientY] : [left, bottom];
}
