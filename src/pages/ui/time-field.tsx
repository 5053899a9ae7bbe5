import { useState, type ComponentProps } from 'react';
import { formatTimeOfDay, readTimeOfDay } from '../../lib/formats/date-format.ts';

/** A time of the day as `HH:mm`, empty while there is none. The browser's own field knows only the clock of its language. */
export function TimeField({
  value,
  onChange,
  ...input
}: Omit<ComponentProps<'input'>, 'value' | 'onChange'> & { value: string; onChange: (time: string) => void }) {
  const [typed, setTyped] = useState('');
  const shown = typed && (readTimeOfDay(typed) ?? '') === value ? typed : formatTimeOfDay(value);
  return (
    <input
      className="field time-of-day"
      placeholder="8:00 AM"
      autoComplete="off"
      {...input}
      ref={(field) => field?.setCustomValidity(shown && !value ? 'Write a time such as 22:15 or 10:15 PM.' : '')}
      value={shown}
      onChange={({ target }) => {
        setTyped(target.value);
        onChange(readTimeOfDay(target.value) ?? '');
      }}
      onBlur={() => value && setTyped('')}
    />
  );
}
