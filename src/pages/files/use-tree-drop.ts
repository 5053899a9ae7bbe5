import { useState, type DragEvent } from 'react';
import type { ProjectFileEntry } from '../../lib/types/project-file.ts';
import { parentOf } from './path-names.ts';
import type { WorkFolder } from './work-folder.ts';

/** Names an entry of the tree while it is dragged through the window. */
export const DRAGGED_PATH = 'application/x-reroruv-path';

/** Entries move where they are dropped, files from elsewhere are copied there. `over` is the folder that would take them. */
export function useTreeDrop({ tree }: WorkFolder, find: (path: string) => ProjectFileEntry | undefined) {
  const [over, setOver] = useState<string | null>(null);
  const folderAt = (event: DragEvent): string => {
    const path =
      event.target instanceof HTMLElement ? event.target.closest<HTMLElement>('[role=treeitem]')?.title : undefined;
    const entry = path === undefined ? undefined : find(path);
    return entry?.kind === 'directory' ? entry.path : parentOf(entry?.path ?? '');
  };
  return {
    over,
    onDragOver: (event: DragEvent) => {
      event.preventDefault();
      setOver(folderAt(event));
    },
    onDragLeave: () => setOver(null),
    onDrop: (event: DragEvent) => {
      event.preventDefault();
      setOver(null);
      const folder = folderAt(event);
      const moved = event.dataTransfer.getData(DRAGGED_PATH);
      if (moved) void tree.move(moved, folder);
      else if (event.dataTransfer.files.length) void tree.drop([...event.dataTransfer.files], folder);
    },
  };
}
