import type { ComponentProps } from 'react';

type Props = Omit<ComponentProps<'input'>, 'onChange'> & { label: string; onChange: (value: string) => void };

/** A field of a dialog, with its name at the left. */
export function TextLine({ label, onChange, ...input }: Props) {
  return (
    <label className="line">
      {label}
      <input className="field" spellCheck={false} {...input} onChange={(event) => onChange(event.target.value)} />
    </label>
  );
}
