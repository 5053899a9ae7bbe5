import type { PageApi } from '../../lib/ipc/page-api.ts';

const NOTE_MS = 60_000;

/** Tells that somebody is at the window: nothing may restart the app under their hands. */
export function notePresence(api: PageApi): void {
  let notedAt = -Infinity;
  const note = (): void => {
    if (performance.now() - notedAt < NOTE_MS) return;
    notedAt = performance.now();
    api.send('app:notePresence');
  };
  // A page that changes below a resting pointer may report moves, too.
  for (const type of ['keydown', 'pointerdown', 'wheel'])
    addEventListener(type, note, { capture: true, passive: true });
  note();
}
