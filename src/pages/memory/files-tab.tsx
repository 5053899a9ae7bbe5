/*
 * Shows the memory files as text, one place at a time: everywhere, chats, assistants or a project.
 * The chosen place becomes a path, and the files of Remembered read, hold and save the text under
 * it. The toolbar acts on that text through askToAdd, askToSave and giveUp.
 */
import { useEffect, useState } from 'react';
import { MEMORY_ENTRY_MARKER } from '../../lib/types/memory.ts';
import { ASSISTANT_SPACE_ID, INBOX_PROJECT_ID } from '../../lib/types/thread.ts';
import { askToAdd, askToSave, FileBody, useShownFile } from '../files/file-body.tsx';
import '../files/files.css';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { List } from '../ui/patterns/list.tsx';
import { StateLine } from '../ui/state-line.tsx';
import { pathOfMemory, SHARED } from './memory-disk.ts';
import { rememberedOf } from './remembered.ts';

const NEW_ENTRY = { text: `${MEMORY_ENTRY_MARKER}\n## Title\n\nWhat agents are to remember.`, words: 'Title' };

/** The files themselves, for whoever would rather write than click. */
export function FilesTab() {
  const workspace = useWorkspace();
  // The list may not be there yet; the group of projects is empty until then.
  const projects = useStore(workspace.projects.list) ?? [];
  const [place, choose] = useState(SHARED);
  const { files, version } = rememberedOf(workspace);
  const changes = useStore(version);
  // The id of a project serves as its place, so the project shop is edited at shop/memory.md.
  const path = pathOfMemory(place);
  // The effect does not read changes. It is listed so that a raised counter refreshes the open
  // file, just as another place does.
  useEffect(() => void files.refresh(path), [files, path, changes]);
  const file = useShownFile(files, path);
  const groups = [
    {
      items: [
        { id: SHARED, name: 'Everywhere' },
        { id: INBOX_PROJECT_ID, name: 'Chats' },
        { id: ASSISTANT_SPACE_ID, name: 'Assistants' },
      ],
    },
    { name: 'Projects', items: projects.map(({ id, name }) => ({ id, name })) },
  ];
  return (
    <List label="Memory files" search groups={groups} chosen={place} onChoose={choose}>
      <div className="toolbar">
        <span className="fact cut">Each entry begins with its mark and a title.</span>
        <span className="push" />
        <button type="button" className="quiet" onClick={() => askToAdd(NEW_ENTRY)}>
          Add an entry
        </button>
        {file?.dirty && (
          <button type="button" className="quiet" onClick={() => void files.giveUp(path)}>
            Take back
          </button>
        )}
        <button type="button" className="primary" disabled={!file?.dirty || Boolean(file.theirs)} onClick={askToSave}>
          Save
        </button>
      </div>
      {file?.saved === null ? (
        <StateLine mark="fail">This file could not be read.</StateLine>
      ) : (
        <FileBody key={path} files={files} path={path} file={file} />
      )}
    </List>
  );
}
