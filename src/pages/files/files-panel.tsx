/*
 * Shows a work folder in two layouts, stacked or side by side, from the same parts. In both,
 * files.shown decides what stands next to the tree: a path opens FileView, null leaves the room to
 * IdePanel. Unsaved files that are gone from the tree are listed above it, and a click asks files
 * to show one, so that its text can still be reached.
 */
import { useCurrentThread } from '../conversation/use-current-thread.ts';
import { keyOfPlace } from '../state/file-place.ts';
import { useStore } from '../state/store.ts';
import { Frame, Page } from '../ui/patterns/frame.tsx';
import { IdePanel } from '../ide/ide-panel.tsx';
import { FileRow } from './file-row.tsx';
import { FileView } from './file-view.tsx';
import { FileSearch } from './file-search.tsx';
import { TreeView } from './tree-view.tsx';
import { useOpenFolder } from './use-open-folder.ts';
import type { WorkFolder } from './work-folder.ts';
import './files.css';

/** The files of the folder the thread works in: the tree above, the chosen file below. */
export function FilesPanel() {
  const folder = useOpenFolder();
  // Another place gives another key, so React builds the view anew instead of carrying local state
  // from one folder to the next.
  return folder && <Stacked key={keyOfPlace(folder.place)} folder={folder} />;
}

/** The same side by side, with room to write. */
export function FilesWide() {
  // Without a folder the page still stands, with its title and no content.
  const folder = useOpenFolder();
  return (
    <Page title={useCurrentThread()?.title ?? ''} back>
      {folder && <SideBySide key={keyOfPlace(folder.place)} folder={folder} />}
    </Page>
  );
}

function Stacked({ folder }: { folder: WorkFolder }) {
  const shown = useStore(folder.files.shown);
  return (
    <>
      <Tree folder={folder} halved={shown !== null} />
      {shown === null ? <IdePanel folder={folder} /> : <FileView folder={folder} path={shown} />}
    </>
  );
}

function SideBySide({ folder }: { folder: WorkFolder }) {
  const shown = useStore(folder.files.shown);
  return (
    <Frame pane={<Tree folder={folder} />} paneLabel="Files">
      {shown === null ? <IdePanel folder={folder} /> : <FileView folder={folder} path={shown} />}
    </Frame>
  );
}

function Tree({ folder, halved = false }: { folder: WorkFolder; halved?: boolean }) {
  return (
    <div className={halved ? 'files-pane halved' : 'files-pane'}>
      <FileSearch folder={folder}>
        <GoneFiles folder={folder} />
        <TreeView folder={folder} />
      </FileSearch>
    </div>
  );
}

/** Files that are no longer in the tree, with text that only this window has. */
function GoneFiles({ folder: { tree, files } }: { folder: WorkFolder }) {
  // Read to draw again, as unsaved and lacks are plain calls. A path counts as gone when a list
  // that was read in full lacks it: with src read and no a.ts in it, src/a.ts is gone; while src
  // is unread, its files are not reported.
  useStore(tree.rows);
  useStore(files.all);
  const shown = useStore(files.shown);
  const gone = files.unsaved().filter((path) => tree.lacks(path));
  return (
    gone.length > 0 && (
      <div role="group" aria-label="Not saved, and no longer there">
        {gone.map((path) => (
          <FileRow
            key={path}
            path={path}
            isShown={path === shown}
            fact="gone, not saved"
            onClick={() => void files.show(path)}
          />
        ))}
      </div>
    )
  );
}
