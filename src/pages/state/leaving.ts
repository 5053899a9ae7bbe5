import type { PageApi } from '../../lib/ipc/page-api.ts';

const ENDS = ['window:confirmClose', 'window:beforeQuit', 'window:beforePark'] as const;

/** For what is saved a moment after it was made. On a busy computer the window may be gone before the page hears that it is left. */
export function onLeaving(api: PageApi, save: () => unknown): () => void {
  const leave = (): void => void save();
  const stops = ENDS.map((event) => api.on(event, leave));
  addEventListener('beforeunload', leave);
  return () => {
    for (const stop of stops) stop();
    removeEventListener('beforeunload', leave);
  };
}
