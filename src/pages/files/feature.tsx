/*
 * Hooks the files into the window as one `Feature` object: a dock tab, two pages, a command, an
 * entry for each opened file and the palette's hits. The panels and pages are imported inside
 * functions, so their modules load apart from this one.
 */
import { callPanel } from '../dock/dock-focus.ts';
import type { Feature } from '../feature.ts';
import { hasThread } from '../state/conditions.ts';
import { later } from '../ui/later.tsx';
import { fileHits } from './file-hits.ts';
import { nameOf } from './path-names.ts';
import { partsOf } from './work-folder.ts';

export const files: Feature = {
  dockTabs: [
    {
      id: 'files',
      name: 'Files',
      Panel: later(async () => (await import('./files-panel.tsx')).FilesPanel, { ahead: true }),
      grow: ({ navigation }) => navigation.openPage('files'),
      parts: ({ folders }, thread) => partsOf(folders.of(thread)),
    },
  ],
  pages: [
    {
      id: 'files',
      when: hasThread,
      Page: later(async () => (await import('./files-panel.tsx')).FilesWide, { ahead: true }),
    },
    { id: 'opened-file', Page: later(async () => (await import('./opened-file.tsx')).OpenedFile) },
  ],
  commands: [
    {
      id: 'show-files',
      title: 'Show the files',
      also: 'tree editor',
      keys: 'Mod Shift Y',
      when: hasThread,
      run: (workspace) => callPanel(workspace, 'files'),
    },
  ],
  // Those that no project holds stand in no list, once their page is left.
  commandsNow: ({ folders, navigation }) =>
    [...folders.opened.all.get().keys()].map((path) => ({
      title: nameOf(path),
      where: 'Opened file',
      // The title shows only the name; the page gets the whole path, the key under which the
      // opened file is held.
      run: () => navigation.openPage('opened-file', path),
    })),
  paletteHits: fileHits,
};
