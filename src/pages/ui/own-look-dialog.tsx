import { useState } from 'react';
import { pickIconFile, type IconFile } from '../state/icon-file.ts';
import { useWorkspace } from '../state/workspace.ts';
import { LookDialog } from './look-dialog.tsx';
import type { Look } from './look-mark.tsx';
import { useFormFailure } from './use-form-failure.tsx';

export type SavedLook = Required<Look>;

/** Asks for a colour and an icon, which may come from a file. */
export function OwnLookDialog({
  name,
  look: first,
  stored,
  hasPicture,
  onSave,
  onClose,
}: {
  name: string;
  look: Look;
  /** The picture that is its icon now, once it is read. */
  stored: string | undefined;
  hasPicture: boolean;
  /** A picture of null stands for none; an absent one stays as it is. */
  onSave: (look: SavedLook, picture: Uint8Array | null | undefined) => Promise<void>;
  onClose: () => void;
}) {
  const { api } = useWorkspace();
  const failure = useFormFailure();
  const [look, setLook] = useState(first);
  const [picked, setPicked] = useState<IconFile | 'stored' | null>(hasPicture ? 'stored' : null);
  const picture = picked === 'stored' ? stored : picked && 'address' in picked ? picked.address : undefined;
  const choose = async () => {
    failure.clear();
    const file = await pickIconFile(api);
    if (!file) return;
    setPicked(file);
    setLook(({ color }) => ('customSvg' in file ? { color, customSvg: file.customSvg } : { color }));
  };
  return (
    <LookDialog
      name={name}
      look={look}
      picture={picture}
      onChange={(next) => {
        if (next.color === look.color) setPicked(null);
        setLook(next);
      }}
      onSave={() =>
        onSave(
          { color: look.color, iconType: look.iconType ?? null, customSvg: look.customSvg ?? null },
          picked === 'stored' ? undefined : picked && 'picture' in picked ? picked.picture : null,
        )
      }
      onClose={onClose}
    >
      <button type="button" className="quiet" onClick={() => void choose().catch(failure.tell)}>
        Use a picture or an SVG…
      </button>
      {failure.line}
    </LookDialog>
  );
}
