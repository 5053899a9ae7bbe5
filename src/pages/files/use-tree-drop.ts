import { useState, type DragEvent } from 'react';
import { parseRecord } from '../../lib/formats/parse-json.ts';
import type { ProjectFileEntry } from '../../lib/types/project-file.ts';
import { type FilePlace, keyOfPlace } from '../state/file-place.ts';
import { parentOf } from './path-names.ts';
import type { WorkFolder } from './work-folder.ts';

/** Names an entry of the tree while it is dragged. */
export const DRAGGED_PATH = 'application/x-reroruv-path';

export type DraggedEntry = Pick<ProjectFileEntry, 'kind' | 'path'>;

/** The drag may end in another window, whose folder has another entry of that path. */
export const nameDragged = (data: DataTransfer, place: FilePlace, { kind, path }: DraggedEntry): void =>
  data.setData(DRAGGED_PATH, JSON.stringify({ kind, path, folder: keyOfPlace(place) }));

/** The entry of this folder that is dragged. One of another folder comes as any file from elsewhere does. */
export function draggedIn(data: DataTransfer, place: FilePlace): DraggedEntry | undefined {
  const { kind, path, folder } = parseRecord(data.getData(DRAGGED_PATH)) ?? {};
  if (folder !== keyOfPlace(place) || typeof path !== 'string') return undefined;
  return { kind: kind === 'directory' ? kind : 'file', path };
}

/** What comes from a file manager. */
export function filesIn({ items }: DataTransfer): { files: File[]; folders: File[] } {
  const files: File[] = [];
  const folders: File[] = [];
  for (const item of items) {
    const file = item.getAsFile();
    if (file) (item.webkitGetAsEntry()?.isDirectory ? folders : files).push(file);
  }
  return { files, folders };
}

/** Entries move where they are dropped, files from elsewhere are copied there. `over` is the folder that would take them. */
export function useTreeDrop({ place, tree }: WorkFolder, find: (path: string) => ProjectFileEntry | undefined) {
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
      const moved = draggedIn(event.dataTransfer, place);
      if (moved) void tree.move(moved.path, folder);
      else if (event.dataTransfer.files.length) void tree.drop([...event.dataTransfer.files], folder);
    },
  };
}
