import { useState, type ReactNode } from 'react';
import { Decide } from '../ui/patterns/frame.tsx';
import { useUnsaved } from '../ui/use-unsaved.ts';

/** Keeps what is written in a document until it is saved or discarded, also while its page is left. */
export function useEditing<T>(id: string, save: (content: T) => Promise<unknown>) {
  const [content, setContent] = useUnsaved<T>(id);
  const [busy, setBusy] = useState(false);
  const finish = () => {
    if (content === null || busy) return;
    setBusy(true);
    void save(content)
      .then((saved) => {
        if (saved !== undefined) setContent(null);
      })
      .finally(() => setBusy(false));
  };
  const bar = content !== null && (
    <Decide question="Keep your changes?" note="Agents read the text as you leave it here.">
      <button type="button" className="quiet" onClick={() => setContent(null)}>
        Discard
      </button>
      <button type="button" className="primary" disabled={busy} onClick={finish}>
        Save
      </button>
    </Decide>
  );
  return { content, begin: setContent, change: setContent, bar };
}

/** A document while it is written in. */
export function EditSheet({ children }: { children: ReactNode }) {
  return (
    <form className="document editing" onSubmit={(event) => event.preventDefault()}>
      {children}
    </form>
  );
}

/** Stands where the text stood, and grows with it. */
export function EditText({
  label,
  value,
  onChange,
  part,
  heading = part !== undefined,
  lines = 2,
}: {
  label: string;
  value: string;
  onChange: (value: string) => void;
  /** The part of the document that it is. */
  part?: string;
  /** The label stands above it as that of a part. */
  heading?: boolean;
  lines?: number;
}) {
  return (
    <label className={heading ? 'part' : 'edit-line'} data-part={part}>
      {heading ? (
        <header>
          <h3>{label}</h3>
        </header>
      ) : (
        <span className="fact">{label}</span>
      )}
      <textarea
        className="kept-text"
        aria-label={label}
        rows={lines}
        value={value}
        onChange={(event) => onChange(event.target.value)}
      />
    </label>
  );
}
