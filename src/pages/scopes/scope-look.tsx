/*
 * Shows a scope's colour and icon and lets the reader change them. The dialog edits a local copy,
 * which reaches the scope only on saving.
 */
import { useState } from 'react';
import { pickColorForSeed } from '../../lib/workspace/project-colors.ts';
import type { ScopeBucket } from '../../lib/types/scope.ts';
import { useWorkspace } from '../state/workspace.ts';
import { LookDialog } from '../ui/look-dialog.tsx';
import { LookMark, type Look } from '../ui/look-mark.tsx';

/**
 * Without a stored colour, one is picked from the name, so the dialog has a colour to start from.
 */
const lookOf = ({ name, color = pickColorForSeed(name), iconType }: ScopeBucket): Look => ({
  color,
  ...(iconType && { iconType }),
});

/** A scope shows a mark of its own once somebody has given it one. */
export function ScopeMark({ bucket }: { bucket: ScopeBucket }) {
  return bucket.color ? <LookMark look={lookOf(bucket)} /> : null;
}

export function ScopeLook({
  projectId,
  bucket,
  onClose,
}: {
  projectId: string;
  bucket: ScopeBucket;
  onClose: () => void;
}) {
  const { api, scopes } = useWorkspace();
  const [look, setLook] = useState(lookOf(bucket));
  // The colour is sent even if it was only derived from the name. A missing icon goes as null.
  const save = () =>
    scopes.change(projectId, () =>
      api.invoke('scope:updateAppearance', projectId, bucket.id, {
        color: look.color,
        iconType: look.iconType ?? null,
      }),
    );
  return <LookDialog name={bucket.name} look={look} onChange={setLook} onSave={save} onClose={onClose} />;
}
