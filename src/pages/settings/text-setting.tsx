import { useState } from 'react';

/** A longer text that is kept when somebody says so. */
export function TextSetting({ label, value, shipped, rows, onSave }: { label: string; value: string; shipped: string; rows: number; onSave: (value: string) => Promise<void> }) {
  const [draft, setDraft] = useState<string | null>(null);
  const text = draft ?? value;
  const save = (next: string) => void onSave(next).then(() => setDraft(null));
  return (
    <div className="text-setting">
      <textarea className="field" aria-label={label} rows={rows} spellCheck={false} value={text} onChange={event => setDraft(event.target.value)} />
      <div className="answers">
        <button type="button" className="primary" disabled={text === value || !text.trim()} onClick={() => save(text)}>Save</button>
        {text !== value && <button type="button" className="quiet" onClick={() => setDraft(null)}>Take back</button>}
        {text === value && value !== shipped && <button type="button" className="quiet" onClick={() => save(shipped)}>Back to the default</button>}
      </div>
    </div>
  );
}
