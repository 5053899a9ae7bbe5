import { useEffect } from 'react';
import { DRAGGED_PATH } from '../files/use-tree-drop.ts';
import { openFolders } from '../state/opened-paths.ts';
import type { Workspace } from '../state/workspace.ts';

/** A folder dropped anywhere in the window becomes a project; files are handed to the composer, if there is one. */
export function useFolderDrop(workspace: Workspace): void {
  useEffect(() => {
    const allow = (event: DragEvent) => event.preventDefault();
    const drop = (event: DragEvent) => {
      if (event.defaultPrevented) return;
      event.preventDefault();
      if (event.dataTransfer?.types.includes(DRAGGED_PATH)) return;
      const folders = [...(event.dataTransfer?.items ?? [])]
        .flatMap((item) => {
          const file = item.webkitGetAsEntry()?.isDirectory && item.getAsFile();
          return file ? [workspace.api.getPathForFile(file)] : [];
        })
        .filter(Boolean);
      if (folders.length) void openFolders(workspace, folders);
      else if (event.dataTransfer?.files.length)
        document.querySelector('main .composer')?.dispatchEvent(new DragEvent('drop', event));
    };
    addEventListener('dragover', allow);
    addEventListener('drop', drop);
    return () => {
      removeEventListener('dragover', allow);
      removeEventListener('drop', drop);
    };
  }, [workspace]);
}
