import type { PresentedVantleEntry, VantleSettingsInput } from '../../lib/types/vantle.ts';
import { useWorkspace } from '../state/workspace.ts';
import { OwnLookDialog, type SavedLook } from '../ui/own-look-dialog.tsx';
import { lookOf, NO_ICON } from './vantle-mark.tsx';
import { vantlesOf } from './vantles.ts';

/** Asks for the colour and the icon by which the reader knows a machine. */
export function VantleLook({ vantle, onClose }: { vantle: PresentedVantleEntry; onClose: () => void }) {
  const vantles = vantlesOf(useWorkspace());
  const { id, name, connection, imageDataUrl } = vantle;
  const save = async ({ color, iconType, customSvg }: SavedLook, picture: Uint8Array | null | undefined) => {
    const settings: VantleSettingsInput = {
      id,
      name,
      connection,
      color,
      icon: iconType ?? NO_ICON,
      ...(customSvg && { customSvg }),
      ...(picture && { image: { data: picture } }),
      ...(picture === null && { clearImage: true }),
    };
    await vantles.api.invoke('vantle:save', settings);
    await vantles.load();
  };
  return (
    <OwnLookDialog
      name={name}
      look={lookOf(vantle)}
      stored={imageDataUrl}
      hasPicture={imageDataUrl !== undefined}
      onSave={save}
      onClose={onClose}
    />
  );
}
