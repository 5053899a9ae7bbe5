import type { PresentedVantle } from '../../lib/types/vantle.ts';
import { LookMark, type Look } from '../ui/look-mark.tsx';

/** Stored for a machine that has its colour alone. */
export const NO_ICON = 'none';

export function lookOf({ color, icon, customSvg }: PresentedVantle): Look {
  return { color, ...(icon !== NO_ICON && { iconType: icon }), ...(customSvg && { customSvg }) };
}

export function VantleMark({ vantle }: { vantle: PresentedVantle }) {
  return <LookMark look={lookOf(vantle)} picture={vantle.kind === 'ssh' ? vantle.imageDataUrl : undefined} />;
}
