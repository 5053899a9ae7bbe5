import type { PageApi } from '../../lib/ipc/page-api.ts';

const TOLD_EVERY_MS = 5_000;

/** The app learns that somebody is here, so that no card runs out before their eyes. */
export function tellOfPresence(api: PageApi): void {
  let toldAt = -Infinity;
  const tell = (event: Event): void => {
    // What moves below a pointer that rests is no sign of a person.
    const isStill =
      event instanceof PointerEvent && event.type === 'pointermove' && !event.movementX && !event.movementY;
    if (isStill || isInEditor(event) || performance.now() - toldAt < TOLD_EVERY_MS) return;
    toldAt = performance.now();
    api.send('agent:noteUserActivity');
  };
  // A screen reader keeps the keys by which one reads to itself. The page sees where it is in the text.
  for (const kind of ['keydown', 'pointerdown', 'pointermove', 'wheel', 'focusin', 'selectionchange'])
    addEventListener(kind, tell, { capture: true, passive: true });
}

/** There the cursor also moves as an agent changes the file. */
const isInEditor = ({ type, target }: Event): boolean =>
  type === 'selectionchange' &&
  (target !== document || Boolean(getSelection()?.anchorNode?.parentElement?.closest('[contenteditable]')));
