import { useEffect, useState } from 'react';
import type { AssistantExecution } from '../../lib/types/assistant.ts';
import { isRemoteVantleId, LOCAL_VANTLE_ID } from '../../lib/vantles/vantle.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { FormDialog } from '../ui/form-dialog.tsx';
import { Pick } from '../ui/pick.tsx';
import { FolderField } from './folder-field.tsx';
import { vantlesOf } from './vantles.ts';

/** The machine, and there the folder, that an assistant works on. */
export function RunsOn({
  execution,
  onChange,
}: {
  execution: AssistantExecution | null | undefined;
  onChange: (execution: AssistantExecution | null) => void;
}) {
  const vantles = vantlesOf(useWorkspace());
  const registry = useStore(vantles.registry);
  const [isNaming, setIsNaming] = useState(false);
  useEffect(() => {
    void vantles.load();
  }, [vantles]);
  if (!registry) return null;
  const known = registry.vantles;
  const { vantleId = LOCAL_VANTLE_ID, vantlePath } = execution ?? {};
  const choices = known.map(({ id, name, kind }) => ({ value: id, label: kind === 'local' ? 'This computer' : name }));
  const isGone = isRemoteVantleId(vantleId) && !known.some(({ id }) => id === vantleId);
  if (choices.length < 2 && !isGone) return <span className="fact">This computer</span>;
  return (
    <>
      {isRemoteVantleId(vantleId) && !isGone && (
        <button type="button" className="quiet" onClick={() => setIsNaming(true)}>
          {vantlePath ?? 'Choose a folder…'}
        </button>
      )}
      <Pick
        label="Runs on"
        choices={isGone ? [...choices, { value: vantleId, label: 'A removed Vantle' }] : choices}
        value={vantleId}
        onChange={(id) => onChange(isRemoteVantleId(id) ? { vantleId: id } : null)}
      />
      {isNaming && (
        <FolderDialog
          vantleId={vantleId}
          path={vantlePath ?? ''}
          onSave={(path) => onChange({ vantleId, ...(path !== '' && { vantlePath: path }) })}
          onClose={() => setIsNaming(false)}
        />
      )}
    </>
  );
}

function FolderDialog({
  vantleId,
  path,
  onSave,
  onClose,
}: {
  vantleId: string;
  path: string;
  onSave: (path: string) => void;
  onClose: () => void;
}) {
  const [typed, setTyped] = useState(path);
  const save = () => {
    onSave(typed.trim());
    return Promise.resolve();
  };
  return (
    <FormDialog title="Works in" confirm="Save" onSubmit={save} onClose={onClose}>
      <FolderField vantleId={vantleId} placeholder="A folder of its own" value={typed} onChange={setTyped} />
    </FormDialog>
  );
}
