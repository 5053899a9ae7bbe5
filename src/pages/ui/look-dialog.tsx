import type { ReactNode } from 'react';
import { FormDialog } from './form-dialog.tsx';
import { LookFields } from './look-fields.tsx';
import { LookMark, type Look } from './look-mark.tsx';

interface Props {
  name: string;
  look: Look;
  /** An icon from a file, as the address of its picture. */
  picture?: string | undefined;
  onChange: (look: Look) => void;
  onSave: () => Promise<boolean | void>;
  onClose: () => void;
  /** Other ways to an icon. */
  children?: ReactNode;
}

/** Asks for the colour and the icon by which the reader knows something. */
export function LookDialog({ name, look, picture, onChange, onSave, onClose, children }: Props) {
  return (
    <FormDialog title="Colour and icon" confirm="Save" onSubmit={onSave} onClose={onClose}>
      <p className="looked">
        <LookMark look={look} picture={picture} />
        <b className="cut">{name}</b>
      </p>
      <LookFields look={look} own={picture} onChange={onChange} />
      {children}
    </FormDialog>
  );
}
