/*
 * Inputs for the side of the film page, each a controlled field that holds no film data. The text
 * fields keep what is typed to themselves and hand on a number when it is finished, while the
 * slider reports every move at once.
 */
import { useState, type ReactNode } from 'react';
import { plainDigits } from '../../lib/formats/typed-number.ts';
import { filmTime, readFilmTime } from './film-time.ts';

/**
 * Tested against `event.key`, so the beginning is enough: it covers ArrowLeft as well as PageUp.
 */
const MOVES_SLIDER = /^(Arrow|Page|Home|End)/;

/** A name and what is set, in the side. */
export function Row({ name, children }: { name: string; children: ReactNode }) {
  return (
    <div className="film-row">
      <span>{name}</span>
      {children}
    </div>
  );
}

interface ValueProps {
  label: string;
  value: number;
  show?: (value: number) => string;
  read?: (text: string) => number | undefined;
  onChange: (value: number) => void;
}

/** Takes the value on Enter, and when the reader goes elsewhere. */
export function ValueField({ label, value, show = String, read = Number, onChange }: ValueProps) {
  // Null means that nothing is being typed and the formatted value shows; an empty string is text
  // in its own right.
  const [typed, setTyped] = useState<string | null>(null);
  const finish = (): void => {
    // Leaving an untouched field changes nothing, so a value that is shown rounded keeps its
    // precision. After Enter the text is null again, and the blur that follows does not report
    // twice.
    const next = typed === null ? undefined : read(plainDigits(typed));
    setTyped(null);
    if (next !== undefined && Number.isFinite(next) && next !== value) onChange(next);
  };
  return (
    <input
      className="field"
      aria-label={label}
      value={typed ?? show(value)}
      onFocus={({ target }) => target.select()}
      onChange={({ target }) => setTyped(target.value)}
      onBlur={finish}
      onKeyDown={(event) => {
        if (event.key === 'Enter') finish();
        else if (event.key === 'Escape' && typed !== null) {
          // Marks this Escape as used up for dropping the text.
          event.preventDefault();
          setTyped(null);
        }
      }}
    />
  );
}

export const TimeField = (props: Omit<ValueProps, 'show' | 'read'>) => (
  <ValueField {...props} show={filmTime} read={readFilmTime} />
);

/**
 * Shows 0.125 as 12.5% and reads "12,5%" back as 0.125, as `parseFloat` stops at the percent sign.
 * Text without a number gives NaN, which the field ignores.
 */
export const PercentField = (props: Omit<ValueProps, 'show' | 'read'>) => (
  <ValueField
    {...props}
    show={(value) => `${(value * 100).toFixed(1)}%`}
    read={(text) => Number.parseFloat(text.replace(',', '.')) / 100}
  />
);

export function Slider({
  name,
  value,
  min = 0,
  max = 1,
  step = 0.01,
  show,
  onChange,
}: {
  name: string;
  value: number;
  min?: number;
  max?: number;
  step?: number;
  show: (value: number) => string;
  onChange: (value: number) => void;
}) {
  return (
    <label className="film-row">
      <span>{name}</span>
      <input
        type="range"
        min={min}
        max={max}
        step={step}
        value={value}
        onChange={({ target }) => onChange(target.valueAsNumber)}
        onKeyDown={(event) => {
          // Elsewhere on the page they move the playhead.
          if (MOVES_SLIDER.test(event.key)) event.stopPropagation();
        }}
      />
      <output>{show(value)}</output>
    </label>
  );
}
