import { useEffect } from 'react';
import { DRAGGED_PATH, filesIn } from '../files/use-tree-drop.ts';
import { openFolders } from '../state/opened-paths.ts';
import type { Workspace } from '../state/workspace.ts';

/** A folder dropped anywhere in the window becomes a project; files, and folders among them, are handed to the composer, if there is one. */
export function useFolderDrop(workspace: Workspace): void {
  useEffect(() => {
    const allow = (event: DragEvent) => event.preventDefault();
    const drop = (event: DragEvent) => {
      if (event.defaultPrevented) return;
      event.preventDefault();
      if (!event.dataTransfer || event.dataTransfer.types.includes(DRAGGED_PATH)) return;
      const { files, folders } = filesIn(event.dataTransfer);
      const composer = document.querySelector('main .composer');
      // Whoever drops files with it wants none of them left behind.
      if (folders.length && !(composer && files.length))
        return void openFolders(
          workspace,
          folders.map((folder) => workspace.api.getPathForFile(folder)),
        );
      if (!files.length) return;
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
