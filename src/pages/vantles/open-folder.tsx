import { useEffect, useState } from 'react';
import type { PresentedVantleEntry } from '../../lib/types/vantle.ts';
import { EntryChooser } from '../palette/entry-chooser.tsx';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { FormDialog, type Shown } from '../ui/form-dialog.tsx';
import { FolderField } from './folder-field.tsx';
import { addressOf, vantlesOf } from './vantles.ts';

/** On which machine the folder lies that somebody wants to open, and then which one it is there. */
export function OpenFolder({ on }: { on: string | undefined }) {
  const workspace = useWorkspace();
  const { asksForFolder } = workspace;
  const vantles = vantlesOf(workspace);
  const registry = useStore(vantles.registry);
  const [trigger] = useState(() => ({
    current: document.activeElement instanceof HTMLElement ? document.activeElement : null,
  }));
  useEffect(() => void vantles.load(), [vantles]);
  const close = () => asksForFolder.set(null);
  const machine = on === undefined ? undefined : vantles.named(on);
  if (machine?.kind === 'ssh') return <FolderThere machine={machine} onClose={close} />;
  if (!registry) return null;
  return (
    <EntryChooser
      label="Open a folder"
      entries={registry.vantles.map((vantle) =>
        vantle.kind === 'local'
          ? { label: 'This computer', run: () => void workspace.openFolderHere() }
          : { label: vantle.name, note: addressOf(vantle), run: () => asksForFolder.set({ on: vantle.id }) },
      )}
      trigger={trigger}
      onClose={close}
    />
  );
}

function FolderThere({ machine, onClose }: { machine: PresentedVantleEntry; onClose: () => void }) {
  const workspace = useWorkspace();
  const { id, name } = machine;
  const [path, setPath] = useState('~');
  const open = async (isShown: Shown) => {
    // As the machine names it, and only if it is there.
    const folder = await workspace.api.invoke('vantle:listFolders', id, path.trim());
    if (isShown.current) void workspace.beginIn(folder.path, { vantleId: id, host: addressOf(machine) });
  };
  return (
    <FormDialog
      title={`Open a folder on ${name}`}
      confirm="Open"
      ready={path.trim() !== ''}
      onSubmit={open}
      onClose={onClose}
    >
      <FolderField vantleId={id} value={path} onChange={setPath} />
    </FormDialog>
  );
}
