import { useState, type ReactNode } from 'react';
import { sentenceOf } from '../state/notices.ts';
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
  const [failure, setFailure] = useState('');
  const [name, setName] = useState(value);
  const wanted = name.trim();
  return (
    <FormDialog
      title={title}
      confirm={confirm}
      ready={wanted !== '' && wanted !== value}
      onSubmit={() =>
        save(wanted).then(
          () => true,
          (error: unknown) => {
            setFailure(sentenceOf(error));
            return false;
          },
        )
      }
      onClose={onClose}
    >
      <TextLine label={label} autoFocus value={name} onChange={setName} onFocus={({ target }) => target.select()} />
      {note && <p className="note">{note}</p>}
      {failure && (
        <p className="why" role="alert">
          {failure}
        </p>
      )}
    </FormDialog>
  );
}
