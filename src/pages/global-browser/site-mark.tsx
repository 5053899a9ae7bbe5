import { Globe } from 'lucide-react';
import type { BrowserAppearance } from '../../lib/types/browser/browser-library.ts';
import { LookMark, type Look } from '../ui/look-mark.tsx';

const GREY = '#808080';

export const lookOf = ({ color, iconType = null, customSvg = null }: Partial<BrowserAppearance>): Look => ({
  color: color ?? GREY,
  iconType,
  customSvg,
});

/** What the user has chosen for a tab or a bookmark, or else the site's own icon. */
export function SiteMark({ of }: { of: Partial<BrowserAppearance> & { favicon?: string | null | undefined } }) {
  if (of.color || of.iconType || of.customSvg) return <LookMark look={lookOf(of)} />;
  return of.favicon ? (
    <LookMark look={lookOf(of)} picture={of.favicon} />
  ) : (
    <Globe className="i look no-icon" aria-hidden />
  );
}
