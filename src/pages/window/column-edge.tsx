/*
 * Lets the reader set the width of a side column and remembers it in `localStorage`. Dragging and
 * arrow keys both become a horizontal position, which is turned into a width within limits,
 * stored, and handed to the styles as a custom property on the parent element. A width of 0 stands
 * for no choice, and then the property is removed.
 */
import { useLayoutEffect, useRef, useState, type KeyboardEvent, type PointerEvent } from 'react';

/**
 * `least` is in pixels and `mostShare` is a part of the window's width. `widens` is the direction
 * in which a moving edge makes its column wider: 1 to the right, -1 to the left.
 */
const COLUMNS = {
  left: { label: 'Width of the thread list', least: 220, mostShare: 0.28, widens: 1 },
  right: { label: 'Width of the dock', least: 380, mostShare: 0.48, widens: -1 },
} as const;
const KEY_STEP = 16;

/** The edge of a side column: dragged, moved by the arrow keys, and put back by a double click. */
export function ColumnEdge({ side }: { side: keyof typeof COLUMNS }) {
  const { label, least, mostShare, widens } = COLUMNS[side];
  const storageKey = `column-${side}`;
  const edge = useRef<HTMLDivElement>(null);
  // With nothing stored, `Number(null)` gives 0, the same as after a double click.
  const [width, setWidth] = useState(() => Number(localStorage.getItem(storageKey)));

  useLayoutEffect(() => {
    const style = edge.current?.parentElement?.style;
    // The share keeps room for the conversation when the window shrinks later, and larger letters need more of it.
    const chosen = `max(${least}px * var(--text), min(${width}px, ${mostShare * 100}%))`;
    style?.setProperty(`--${side}-chosen`, width ? chosen : '');
  }, [side, width, least, mostShare]);

  const choose = (next: number) => {
    setWidth(next);
    localStorage.setItem(storageKey, String(next));
  };
  const moveTo = (x: number) => {
    const wanted = widens > 0 ? x : innerWidth - x;
    // The least width wins over the share. For the left column in a window of 1000, a pointer at
    // 400 gives 280; in one of 700 the share is only 196, so it gives 220.
    choose(Math.round(Math.max(least, Math.min(wanted, innerWidth * mostShare))));
  };
  const drag = ({ currentTarget, pointerId, clientX }: PointerEvent) => {
    // Only a press captures the pointer, so merely passing over the edge changes nothing, and a
    // drag goes on when the pointer leaves it.
    if (currentTarget.hasPointerCapture(pointerId)) moveTo(clientX);
  };
  const step = ({ key, currentTarget }: KeyboardEvent) => {
    const box = currentTarget.getBoundingClientRect();
    // Steps start from where the edge is on the screen, not from the stored width, which may be 0
    // or more than the styles allow.
    const middle = box.x + box.width / 2;
    if (key === 'ArrowLeft') moveTo(middle - KEY_STEP);
    if (key === 'ArrowRight') moveTo(middle + KEY_STEP);
  };
  return (
    <div
      ref={edge}
      className={`column-edge ${side}`}
      role="separator"
      aria-orientation="vertical"
      aria-label={label}
      aria-valuenow={width || least}
      aria-valuemin={least}
      aria-valuemax={Math.round(innerWidth * mostShare)}
      tabIndex={0}
      onPointerDown={(event) => {
        event.preventDefault();
        event.currentTarget.setPointerCapture(event.pointerId);
      }}
      onPointerMove={drag}
      onKeyDown={step}
      onDoubleClick={() => choose(0)}
    />
  );
}
