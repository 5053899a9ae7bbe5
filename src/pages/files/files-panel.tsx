import { ArrowLeft } from 'lucide-react';
import { useStore } from '../state/store.ts';
import type { WorkFolder } from './work-folder.ts';
import { useWorkspace } from '../state/workspace.ts';
import { FileView } from './file-view.tsx';
import { FindFile } from './find-file.tsx';
import { TreeView } from './tree-view.tsx';

/** The files of the folder the thread works in: the tree above, the chosen file below. */
export function FilesPanel({ folder }: { folder: WorkFolder }) {
  const shown = useStore(folder.files.shown);
  return (
    <>
      <div className={shown === null ? 'files-pane' : 'files-pane halved'}>
        <FindFile folder={folder}>
          <TreeView folder={folder} />
        </FindFile>
      </div>
      {shown !== null && <FileView folder={folder} path={shown} />}
    </>
  );
}

/** The same side by side, with room to write. */
export function FilesWide({ folder, title }: { folder: WorkFolder; title: string }) {
  const { navigation } = useWorkspace();
  const shown = useStore(folder.files.shown);
  return (
    <>
      <header className="bar head-wide">
        <button type="button" className="quiet back" onClick={() => navigation.back()}>
          <ArrowLeft className="i" />
          <span className="cut">{title}</span>
        </button>
        <kbd>Esc</kbd>
      </header>
      <main className="review">
        <aside className="pane" aria-label="Files">
          <div className="files-pane">
            <FindFile folder={folder}>
              <TreeView folder={folder} />
            </FindFile>
          </div>
        </aside>
        <div className="sheet">{shown !== null && <FileView folder={folder} path={shown} />}</div>
      </main>
    </>
  );
}
