import { useEffect, useMemo } from 'react';
import { onLeaving } from '../state/leaving.ts';
import { useWorkspace } from '../state/workspace.ts';

const PAUSE_MS = 500;

/** What is typed into a card is kept once the typing pauses, and at the latest when the card leaves the page, or the person the app. */
export function useLateSave() {
  const { api } = useWorkspace();
  const saver = useMemo(() => {
    let waiting: (() => void) | undefined;
    let timer: ReturnType<typeof setTimeout>;
    const drop = () => {
      clearTimeout(timer);
      const save = waiting;
      waiting = undefined;
      return save;
    };
    return {
      later(save: () => void) {
        drop();
        waiting = save;
        timer = setTimeout(() => drop()?.(), PAUSE_MS);
      },
      now: () => drop()?.(),
      drop,
    };
  }, []);
  useEffect(() => saver.now, [saver]);
  useEffect(() => onLeaving(api, saver.now), [api, saver]);
  return saver;
}
