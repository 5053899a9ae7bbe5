import { Braces, Globe, Save, X } from 'lucide-react';
import { lazy, Suspense, useEffect } from 'react';
import { toWebAddress, treeFileAddress } from '../../lib/app-file-address.ts';
import { previewTypeForPath } from '../../lib/preview-types.ts';
import { OpenInEditor } from '../changes/change-actions.tsx';
import { folderOf, nameOf } from '../changes/change-names.ts';
import { ideOf } from '../ide/ide.ts';
import { IdePanel } from '../ide/ide-panel.tsx';
import type { EditedFile } from './edited-files.ts';
import { addressedPlace } from '../state/file-place.ts';
import { useSelected } from '../state/store.ts';
import type { WorkFolder } from './work-folder.ts';
import { useWorkspace } from '../state/workspace.ts';
import { WorkingLine } from '../ui/state-line.tsx';
import { DocumentView } from './document-view.tsx';
import { isWebPage, openInBrowser } from './open-in-browser.ts';

const FOLLOW_MS = 2_000;

const TextEditor = lazy(() => import('./text-editor.tsx'));

/** One file: its text to read and to change, or what it shows. */
export function FileView({ folder, path }: { folder: WorkFolder; path: string }) {
  const workspace = useWorkspace();
  const { files, place } = folder;
  const file = useSelected(files.all, (all) => all.get(path));
  useEffect(() => {
    const look = () => void files.refresh(path);
    addEventListener('focus', look);
    const timer = setInterval(() => {
      if (!document.hidden) void files.follow(path);
    }, FOLLOW_MS);
    return () => {
      removeEventListener('focus', look);
      clearInterval(timer);
    };
  }, [files, path]);
  return (
    <>
      <div className="sum path">
        <b className="cut" title={path}>
          {nameOf(path)}
        </b>
        <span className="where fact">{folderOf(path)}</span>
        <span className="push" />
        {file?.dirty && (
          <button type="button" className="quiet" onClick={askToSave}>
            <Save className="i" />
            Save
          </button>
        )}
        {isWebPage(path) && (
          <button
            type="button"
            className="icon"
            aria-label="Open in the browser"
            title="Open in the browser"
            onClick={() => void openInBrowser(workspace, place, path)}
          >
            <Globe className="i" />
          </button>
        )}
        {file && isShownAsText(file, path) && <IdeSwitch folder={folder} />}
        <OpenInEditor path={path} />
        <button
          type="button"
          className="icon"
          aria-label="Close the file"
          title="Close the file"
          onClick={() => void files.show(null)}
        >
          <X className="i" />
        </button>
      </div>
      <div className="file-body">
        {file ? <FileBody folder={folder} path={path} file={file} /> : <WorkingLine>Reading the file</WorkingLine>}
      </div>
    </>
  );
}

function IdeSwitch({ folder: { place } }: { folder: WorkFolder }) {
  const ide = ideOf(useWorkspace());
  const isOn = useSelected(ide.places, () => ide.isOn(place));
  return (
    <button
      type="button"
      className="icon"
      aria-label="IDE Mode"
      aria-pressed={isOn}
      title={isOn ? 'Leave IDE Mode' : 'IDE Mode: language servers, and the tools that this project brings'}
      onClick={() => ide.toggle(place)}
    >
      <Braces className="i" />
    </button>
  );
}

const isShownAsText = ({ saved }: EditedFile, path: string): boolean =>
  saved !== null && previewTypeForPath(path)?.kind !== 'image';

const askToSave = () => document.querySelector('.text-editor .cm-content')?.dispatchEvent(new CustomEvent('save-file'));

function FileBody({ folder, path, file }: { folder: WorkFolder; path: string; file: EditedFile }) {
  const { files, place } = folder;
  const { saved, theirs } = file;
  const preview = previewTypeForPath(path);
  if (!saved || !isShownAsText(file, path)) {
    const address = treeFileAddress({ ...addressedPlace(place), path });
    switch (preview?.kind) {
      case 'image':
        return (
          <div className="scroll shown-picture">
            <img src={address} alt={nameOf(path)} />
          </div>
        );
      case 'audio':
        return <audio controls src={address} />;
      case 'video':
        return <video controls src={address} />;
      case 'document':
        return <iframe title={nameOf(path)} src={toWebAddress(address)} />;
      default:
        return <DocumentView key={path} folder={folder} path={path} name={nameOf(path)} />;
    }
  }
  return (
    <>
      {theirs && (
        <div className="undo" role="alert">
          <p>
            <b>The file changed on the disk.</b> Your text stands here, with what differs on the disk in red.
          </p>
          <span className="push" />
          <button type="button" className="quiet" onClick={() => void files.giveUp(path)}>
            Take the file’s
          </button>
          <button type="button" className="primary" onClick={askToSave}>
            Save mine
          </button>
        </div>
      )}
      <Suspense fallback={<WorkingLine>Opening the editor</WorkingLine>}>
        <TextEditor key={path} path={path} file={{ ...file, saved }} folder={folder} />
      </Suspense>
      <IdePanel folder={folder} path={path} />
    </>
  );
}
