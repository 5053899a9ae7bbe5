/*
 * Draws a labelled group of radio buttons and reports a pick through `onChange`. The caller holds
 * the value, so the mark moves only once the new one is passed in.
 */
import type { Choice } from './segments.tsx';

/** Choices that need a line each, one of them taken. */
export function Choices<T extends string>({
  label,
  choices,
  value,
  onChange,
}: {
  label: string;
  choices: readonly (Choice<T> & { note?: string })[];
  /** Absent until one is taken. */
  value: T | undefined;
  onChange: (value: T) => void;
}) {
  // The label doubles as the radios' name, so groups shown together need different labels.
  return (
    <div className="choices" role="radiogroup" aria-label={label}>
      {choices.map((choice) => (
        <label key={choice.value} className="choice">
          <input type="radio" name={label} checked={choice.value === value} onChange={() => onChange(choice.value)} />
          <span>
            <b>{choice.label}</b>
            {choice.note && (
              <>
                <br />
                {choice.note}
              </>
            )}
          </span>
        </label>
      ))}
    </div>
  );
}
