/*
 * Adds the edit menu as an overlay and four commands with keys: three change the stored zoom
 * level, and one asks the main process to quit. All of them set `overDialogs`, so their keys still
 * work while a dialog is open.
 */
import type { Feature } from '../feature.ts';
import { EditMenu } from './edit-menu.tsx';
import { zoom } from './zoom.ts';

/** What people expect of any window. */
export const windowHabits: Feature = {
  Overlay: EditMenu,
  commands: [
    {
      id: 'zoom-in',
      title: 'Zoom in',
      keys: 'Mod =',
      repeats: true,
      overDialogs: true,
      run: (workspace) => zoom(workspace, 'in'),
    },
    {
      id: 'zoom-out',
      title: 'Zoom out',
      keys: 'Mod -',
      repeats: true,
      overDialogs: true,
      run: (workspace) => zoom(workspace, 'out'),
    },
    {
      id: 'zoom-reset',
      title: 'Actual size',
      also: 'zoom reset',
      keys: 'Mod 0',
      overDialogs: true,
      // Sets 1 directly instead of stepping, so it works from any level.
      run: ({ settings }) => void settings.change({ zoomLevel: 1 }),
    },
    {
      id: 'quit',
      title: 'Quit',
      also: 'exit',
      keys: 'Mod Q',
      overDialogs: true,
      run: ({ api, notices }) => void notices.attempt(() => api.invoke('app:quit')),
    },
  ],
};
