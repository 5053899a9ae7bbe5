/*
 * Shows one opened file, with a side list of the others when there is more than one. The path in
 * `subject` picks the file from `folders.opened`, whose map of files gives both that list and the
 * file that closing leads to. Saving is asked of the body, not done here: the button calls
 * `askToSave`, and the mouse press before it goes to `keepWriting`.
 */
import { MessageSquarePlus, Save, X } from 'lucide-react';
import { folderOf, nameOf } from './path-names.ts';
import type { SubjectProps } from '../feature.ts';
import { attachFiles } from '../state/opened-paths.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { Frame, Page } from '../ui/patterns/frame.tsx';
import { IconButton } from '../ui/icon-button.tsx';
import { askToSave, FileBody, useShownFile } from './file-body.tsx';
import { keepWriting } from './file-head.tsx';
import { FileRow } from './file-row.tsx';
import './files.css';

/** A file that the person opened with the app and that no project holds. */
export function OpenedFile({ subject = '' }: SubjectProps) {
  const workspace = useWorkspace();
  const { navigation, folders, notices } = workspace;
  const files = folders.opened;
  const all = [...useStore(files.all).keys()];
  const file = useShownFile(files, subject);
  const attach = () => {
    navigation.closeSheet();
    void attachFiles(workspace, [subject]);
    // Only the path is handed over above, so words that are just in the editor don't go with it.
    if (file?.dirty)
      notices.add({ kind: 'info', message: `${nameOf(subject)} is added without what you have not saved there.` });
  };
  const close = () => {
    // The first other path in the order of the list, not the neighbour: of a, b and c, closing c
    // leads to a, and closing a leads to b.
    const next = all.find((path) => path !== subject);
    // With unsaved text the file stays among the opened ones, and closing only leaves its page.
    if (!file?.dirty) files.forget(subject);
    if (next) navigation.openPage('opened-file', next);
    else navigation.closeSheet();
  };
  return (
    <Page title={nameOf(subject)} back about={folderOf(subject)}>
      <Frame
        actions={
          <>
            {file?.dirty && !file.theirs && (
              <button type="button" className="quiet" onMouseDown={keepWriting} onClick={askToSave}>
                <Save className="i" />
                Save
              </button>
            )}
            <button type="button" className="quiet" onClick={attach}>
              <MessageSquarePlus className="i" />
              Add to the message
            </button>
            <IconButton label="Close the file" icon={X} onClick={close} />
          </>
        }
        pane={
          all.length > 1 && (
            <nav className="scroll">
              {all.map((path) => (
                <FileRow
                  key={path}
                  path={path}
                  isShown={path === subject}
                  onClick={() => navigation.openPage('opened-file', path)}
                />
              ))}
            </nav>
          )
        }
        paneLabel="Opened files"
      >
        <FileBody key={subject} files={files} path={subject} file={file} />
      </Frame>
    </Page>
  );
}
