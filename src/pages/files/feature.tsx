import type { Feature } from '../feature.ts';
import { hasThread } from '../state/conditions.ts';
import { later } from '../ui/later.tsx';
import { findFiles } from './find-files.ts';

export const files: Feature = {
  dockTabs: [
    {
      id: 'files',
      name: 'Files',
      Panel: later(async () => (await import('./files-panel.tsx')).FilesPanel, { ahead: true }),
      grow: ({ navigation }) => navigation.openPage('files'),
    },
  ],
  pages: [
    {
      id: 'files',
      when: hasThread,
      Page: later(async () => (await import('./files-panel.tsx')).FilesWide, { ahead: true }),
    },
  ],
  commands: [
    {
      title: 'Show the files',
      also: 'tree editor',
      when: hasThread,
      run: ({ navigation }) => navigation.openDock('files'),
    },
  ],
  paletteHits: findFiles,
};
