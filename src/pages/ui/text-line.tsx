import type { ComponentProps } from 'react';

interface Labelled {
  label: string;
  onChange: (value: string) => void;
}

/** A field of a dialog, with its name at the left. */
export function TextLine({ label, onChange, ...input }: Omit<ComponentProps<'input'>, 'onChange'> & Labelled) {
  return (
    <label className="line">
      {label}
      <input className="field" spellCheck={false} {...input} onChange={(event) => onChange(event.target.value)} />
    </label>
  );
}

/** The same for several lines of text. A tall one has its name above. */
export function TextBlock({
  label,
  tall = false,
  onChange,
  ...area
}: Omit<ComponentProps<'textarea'>, 'onChange'> & Labelled & { tall?: boolean }) {
  return (
    <label className={tall ? 'line tall' : 'line'}>
      {label}
      <textarea className="field" {...area} onChange={(event) => onChange(event.target.value)} />
    </label>
  );
}
