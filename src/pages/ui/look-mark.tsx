import type { CSSProperties } from 'react';
import { GLYPHS } from './glyphs.ts';

/** How somebody tells a project or a note from the others. */
export interface Look {
  color: string;
  iconType?: string | null;
  customSvg?: string | null;
}

type Style = CSSProperties & Partial<Record<'--look' | '--shape', string>>;

/** A small picture, a shape in the chosen colour, or the colour alone. Its name stands beside it. */
export function LookMark({
  look: { color, iconType, customSvg },
  picture,
}: {
  look: Look;
  picture?: string | undefined;
}) {
  const style: Style = {
    '--look': color,
    ...(customSvg && { '--shape': `url("data:image/svg+xml,${encodeURIComponent(customSvg)}")` }),
  };
  if (picture) return <img className="look" src={picture} alt="" draggable={false} />;
  // As a mask the drawing can do nothing but stand there, and always has the colour.
  if (customSvg) return <i className="look drawn" style={style} />;
  const Glyph = iconType && GLYPHS[iconType];
  return Glyph ? <Glyph className="i look" style={style} aria-hidden /> : <i className="look blank" style={style} />;
}
