import { useCallback, useSyncExternalStore } from 'react';

const MINUTE = 60_000;

/** The time in whole steps of `everyMs`, told again at each; pass null while no clock is on the page. */
export function useNow(everyMs: number | null): number {
  const subscribe = useCallback(
    (tick: () => void) => {
      if (everyMs === null) return () => undefined;
      const timer = setInterval(tick, everyMs);
      return () => clearInterval(timer);
    },
    [everyMs],
  );
  const step = everyMs ?? MINUTE;
  return useSyncExternalStore(subscribe, () => Math.floor(Date.now() / step) * step);
}
