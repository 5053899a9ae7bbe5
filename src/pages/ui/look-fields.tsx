/*
 * Two radio groups edit one look that the caller holds. Nothing is stored here: a choice goes out
 * through `onChange` and shows only when it comes back as `look`. Changing the colour keeps the
 * icon, whereas changing the icon builds a new look from the colour.
 */
import { PROJECT_COLORS } from '../../lib/workspace/project-colors.ts';
import { GLYPHS, glyphName } from './glyphs.ts';
import { LookMark, type Look } from './look-mark.tsx';

/** The choice of a colour and of an icon. `own` is an icon from a file, which stands before the others. */
export function LookFields({
  look,
  onChange,
  own,
}: {
  look: Look;
  /**
   * Receives a whole look, not a difference. After an icon is chosen it has no `customSvg`, so a
   * caller must replace the old look and not merge the two.
   */
  onChange: (look: Look) => void;
  own?: string | undefined;
}) {
  // A colour that is not among `PROJECT_COLORS` leaves the first group with nothing checked.
  const { color } = look;
  // An icon from a file wins over `iconType`, so one radio at most is checked. As long as `own` is
  // passed, it stays the checked one.
  const hasOwn = Boolean(own || look.customSvg);
  return (
    <>
      <div className="looks" role="radiogroup" aria-label="Colour">
        {PROJECT_COLORS.map(({ name, value }) => (
          <label key={value} title={name}>
            <input
              type="radio"
              name="colour"
              aria-label={name}
              checked={value === color}
              onChange={() => onChange({ ...look, color: value })}
            />
            <LookMark look={{ color: value }} />
          </label>
        ))}
      </div>
      <div className="looks" role="radiogroup" aria-label="Icon">
        {hasOwn && (
          <label title="From a file">
            <input type="radio" name="icon" aria-label="From a file" checked readOnly />
            <LookMark look={look} picture={own} />
          </label>
        )}
        <label title="The colour alone">
          <input
            type="radio"
            name="icon"
            aria-label="The colour alone"
            checked={!hasOwn && !look.iconType}
            onChange={() => onChange({ color })}
          />
          <LookMark look={{ color }} />
        </label>
        {Object.keys(GLYPHS).map((id) => (
          <label key={id} title={glyphName(id)}>
            <input
              type="radio"
              name="icon"
              aria-label={glyphName(id)}
              checked={!hasOwn && look.iconType === id}
              onChange={() => onChange({ color, iconType: id })}
            />
            <LookMark look={{ color, iconType: id }} />
          </label>
        ))}
      </div>
    </>
  );
}
