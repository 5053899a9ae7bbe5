/*
 * Shows what an import would bring in and asks where it goes, before anything is stored. The
 * preview decides the question: memory of one project needs a project to go into, other memory a
 * kind to take over. Confirming passes the preview and the answer to Remembered.import.
 */
import { useState } from 'react';
import type { MemoryExportKind, MemoryImportPreview } from '../../lib/types/memory.ts';
import { useWorkspace } from '../state/workspace.ts';
import { count } from '../ui/count.ts';
import { FormDialog } from '../ui/form-dialog.tsx';
import { Pick } from '../ui/pick.tsx';
import { rememberedOf } from './remembered.ts';

const KINDS: readonly { value: MemoryExportKind; label: string }[] = [
  { value: 'both', label: 'Everything' },
  { value: 'projects', label: 'What is for projects' },
  { value: 'chats', label: 'What is for chats' },
  { value: 'assistant', label: 'What is for assistants' },
];

/** What a chosen file holds, before any of it is taken over. The memory of one project goes into a project of choice. */
export function ImportDialog({ preview, onClose }: { preview: MemoryImportPreview; onClose: () => void }) {
  const workspace = useWorkspace();
  const projects = (workspace.projects.list.get() ?? []).map(({ id, name }) => ({ value: id, label: name }));
  const isOfProject = preview.kind === 'project';
  // Begins with the kind of the preview. For memory of one project it stays that way, as the
  // picker for kinds is not shown then.
  const [kind, setKind] = useState(preview.kind);
  // Prefers the project that the preview names, if it is in the list, and else takes the first
  // one. With no projects the value is empty, and ready stays false for such a preview.
  const [projectId, setProjectId] = useState(
    (projects.find(({ value }) => value === preview.projectId) ?? projects[0])?.value ?? '',
  );
  // A preview without entries is never ready. The project is passed on just for memory of one
  // project.
  return (
    <FormDialog
      title={`Import ${count(preview.entryCount, 'entry', 'entries')}`}
      confirm="Import"
      ready={preview.entryCount > 0 && (!isOfProject || projectId !== '')}
      onSubmit={() => rememberedOf(workspace).import(preview, kind, isOfProject ? projectId : undefined)}
      onClose={onClose}
    >
      <p>What is remembered already stays as it is.</p>
      <ul className="import-preview">
        {preview.entries.map(({ id, label }) => (
          <li key={id} className="cut">
            {label}
          </li>
        ))}
      </ul>
      <div className="line">
        {isOfProject ? 'Into' : 'Take over'}
        {isOfProject ? (
          <Pick label="Into" className="pick boxed" choices={projects} value={projectId} onChange={setProjectId} />
        ) : (
          <Pick label="Take over" className="pick boxed" choices={KINDS} value={kind} onChange={setKind} />
        )}
      </div>
    </FormDialog>
  );
}
