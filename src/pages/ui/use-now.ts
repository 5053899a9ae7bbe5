import { useCallback, useSyncExternalStore } from 'react';
import { dayAndTime } from './times.ts';

const MINUTE = 60_000;
/** Wherever the reader is, a day begins with one. */
const QUARTER = 15 * MINUTE;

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

/** Names moments that may lie days back. */
export function useWhen(): (time: number) => string {
  const now = useNow(QUARTER);
  return (time) => dayAndTime(time, now);
}
