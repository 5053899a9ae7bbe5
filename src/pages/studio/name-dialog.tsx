import { useState, type ReactNode } from 'react';
import { FormDialog } from '../ui/form-dialog.tsx';
import { TextLine } from '../ui/text-line.tsx';

export interface Naming {
  title: string;
  label: string;
  confirm: string;
  value?: string;
  /** What the change means. */
  note?: ReactNode;
  save: (name: string) => Promise<unknown>;
}

/** Asks for one name or folder. It stays open, with the reason, when that was refused. */
export function NameDialog({ naming, onClose }: { naming: Naming; onClose: () => void }) {
  const { title, label, confirm, value = '', note, save } = naming;
  const [name, setName] = useState(value);
  const wanted = name.trim();
  return (
    <FormDialog
      title={title}
      confirm={confirm}
      ready={wanted !== '' && wanted !== value}
      onSubmit={async () => {
        await save(wanted);
      }}
      onClose={onClose}
    >
      <TextLine label={label} autoFocus value={name} onChange={setName} onFocus={({ target }) => target.select()} />
      {note && <p className="note">{note}</p>}
    </FormDialog>
  );
}
