import type { PipFrame } from '../../lib/types/computer-use.ts';
import { perWorkspace } from '../state/per-workspace.ts';
import { Store } from '../state/store.ts';

export const PICTURE_WIDTH = 320;

/** Where the reader left the picture, which comes and goes with the agent's turns. */
export const picturePlaceOf = perWorkspace(() => new Store({ right: 24, bottom: 96, width: PICTURE_WIDTH }));

/** The latest picture of the program that an agent operates; null while there is none to show. */
export const pictureOf = perWorkspace(({ api }) => {
  const frame = new Store<PipFrame | null>(null);
  api.on('computerUse:pipFrame', (next) => frame.set(next));
  api.on('computerUse:pipState', ({ active, pid }) => {
    if (!active || pid !== frame.get()?.pid) frame.set(null);
  });
  return frame;
});
