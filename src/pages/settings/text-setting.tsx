import { useState } from 'react';
import { useUnsaved } from '../ui/use-unsaved.ts';

/** A longer text that is kept when somebody says so. */
export function TextSetting({
  label,
  of = '',
  value,
  shipped,
  rows,
  onSave,
}: {
  label: string;
  /** Tells it from other texts with its label. */
  of?: string;
  value: string;
  shipped: string;
  rows: number;
  onSave: (value: string) => Promise<boolean>;
}) {
  const [draft, setDraft] = useUnsaved<string>(`${label} ${of}`);
  const text = draft ?? value;
  const [saved, setSaved] = useState(false);
  const save = (next: string) =>
    void onSave(next).then((done) => {
      setSaved(done);
      if (done) setDraft(null);
    });
  return (
    <div className="text-setting">
      <textarea
        className="field"
        aria-label={label}
        rows={rows}
        spellCheck={false}
        value={text}
        onChange={(event) => {
          setDraft(event.target.value);
          setSaved(false);
        }}
      />
      <div className="answers">
        <button type="button" className="primary" disabled={text === value || !text.trim()} onClick={() => save(text)}>
          Save
        </button>
        {saved && (
          <span className="fact" role="status">
            Saved
          </span>
        )}
        {text !== value && (
          <button type="button" className="quiet" onClick={() => setDraft(null)}>
            Take back
          </button>
        )}
        {text === value && value !== shipped && (
          <button type="button" className="quiet" onClick={() => save(shipped)}>
            Back to the default
          </button>
        )}
      </div>
    </div>
  );
}
