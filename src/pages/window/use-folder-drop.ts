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
      if (folders.length) return void openFolders(workspace, folders);
      if (!event.dataTransfer?.files.length) return;
      const composer = document.querySelector('main .composer');
      if (composer) composer.dispatchEvent(new DragEvent('drop', event));
      else
        workspace.notices.add({
          kind: 'info',
          message: 'Files go with a message. Open a folder or a chat, and drop them there.',
        });
    };
    addEventListener('dragover', allow);
    addEventListener('drop', drop);
    return () => {
      removeEventListener('dragover', allow);
      removeEventListener('drop', drop);
    };
  }, [workspace]);
}
