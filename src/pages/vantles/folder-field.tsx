/*
 * Lets the reader type a folder or reach it by clicking through the listing of another machine.
 * The text belongs to the parent: typing and clicking both go through onChange, and the new value
 * leads to the next listing.
 */
import { CornerLeftUp, Folder } from 'lucide-react';
import { useRef } from 'react';
import { useWorkspace } from '../state/workspace.ts';
import { FailedAnswer, WorkingLine } from '../ui/state-line.tsx';
import { TextLine } from '../ui/text-line.tsx';
import { useAnswer } from '../ui/use-answer.ts';
import './folder-field.css';

/** A folder of another machine: typed, or found on the way through its folders. */
export function FolderField({
  vantleId,
  value,
  placeholder = '/folder or ~/folder',
  onChange,
}: {
  vantleId: string;
  value: string;
  placeholder?: string;
  onChange: (path: string) => void;
}) {
  const { api } = useWorkspace();
  // A blank field lists the home folder, yet the field itself stays blank and the parent still
  // holds the blank value.
  const path = value.trim() || '~';
  const found = useAnswer(vantleId, () => api.invoke('vantle:listFolders', vantleId, path), path);
  // While there is no answer, or a failed one, there are neither folders nor a way up. The button
  // for going up depends on the parent that the machine names.
  const { parent, folders = [] } = found?.value ?? {};
  const field = useRef<HTMLInputElement>(null);
  // Focus moves to the text field because the clicked button vanishes with the old listing, and
  // keyboard users would lose their place.
  const enter = (folder: string) => () => {
    onChange(folder);
    // The button goes with the folder that it lies in.
    field.current?.focus();
  };
  return (
    <>
      <TextLine ref={field} label="Folder" placeholder={placeholder} autoFocus value={value} onChange={onChange} />
      <div className="folders-there" role="group" aria-label="Folders in it">
        {!found && <WorkingLine>Looking at its folders</WorkingLine>}
        {found?.failure !== undefined &&
          (found.failure.includes('ENOENT') ? (
            <p className="fact">There is no such folder.</p>
          ) : (
            <FailedAnswer of={found} />
          ))}
        {parent !== undefined && (
          <button type="button" className="item" onClick={enter(parent)}>
            <CornerLeftUp className="i" />
            <span className="name">Up</span>
          </button>
        )}
        {folders.map(({ name, path: folder }) => (
          <button key={folder} type="button" className="item" onClick={enter(folder)}>
            <Folder className="i" />
            <span className="name">{name}</span>
          </button>
        ))}
      </div>
    </>
  );
}
