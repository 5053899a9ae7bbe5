import { Check } from 'lucide-react';

/** A line that is either on or off; its box stands in the gutter. */
export function Tick({
  checked,
  onChange,
  children,
  note,
  disabled,
}: {
  checked: boolean;
  onChange: (checked: boolean) => void;
  children: string;
  note?: string | undefined;
  disabled?: boolean;
}) {
  return (
    <button
      type="button"
      role="checkbox"
      className="option tick"
      aria-checked={checked}
      disabled={disabled}
      onClick={() => onChange(!checked)}
    >
      <kbd>{checked && <Check />}</kbd>
      <span>
        <b>{children}</b>
        {note && (
          <>
            <br />
            {note}
          </>
        )}
      </span>
    </button>
  );
}
