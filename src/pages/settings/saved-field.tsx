import { useState, type KeyboardEvent } from 'react';
import { Setting } from './setting.tsx';
import { sentenceOf } from '../state/notices.ts';
import { Mark } from '../ui/mark.tsx';

interface Props {
  name: string;
  note?: string;
  value: string;
  placeholder?: string;
  /** Several lines; or a key, which is never read back. */
  kind?: 'lines' | 'secret';
  onSave: (text: string) => Promise<void>;
}

/** A setting that is kept when the person leaves its field. What was refused stays there, with the reason. */
export function SavedField({ name, note, value, placeholder, kind, onSave }: Props) {
  const [typed, setTyped] = useState<string | null>(null);
  const [refusal, setRefusal] = useState<string>();
  async function save(): Promise<void> {
    if (typed === null) return;
    try {
      if (typed !== value) await onSave(typed);
      setTyped((now) => (now === typed ? null : now));
      setRefusal(undefined);
    } catch (error) {
      setRefusal(sentenceOf(error));
    }
  }
  const field = {
    className: 'field',
    'aria-label': name,
    'aria-invalid': refusal !== undefined,
    spellCheck: false,
    placeholder,
    value: typed ?? value,
    onChange: ({ target }: { target: { value: string } }) => setTyped(target.value),
    onBlur: () => void save(),
  };
  const saveOnEnter = ({ key }: KeyboardEvent) => {
    if (key === 'Enter') void save();
  };
  const refused = refusal && (
    <span role="alert">
      <Mark name="fail" />
      {refusal}
    </span>
  );
  return (
    <Setting name={name} note={refused ?? note}>
      {kind === 'lines' ? (
        <textarea {...field} rows={2} />
      ) : (
        <input {...field} type={kind === 'secret' ? 'password' : 'text'} autoComplete="off" onKeyDown={saveOnEnter} />
      )}
    </Setting>
  );
}
