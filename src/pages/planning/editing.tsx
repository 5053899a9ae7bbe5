import { useState, type ReactNode } from 'react';
import { Decide } from '../ui/patterns/frame.tsx';
import { useUnsaved } from '../ui/use-unsaved.ts';

/** Keeps what is written in a document until it is saved or discarded. `saved` is what stands in its newest version. */
export function useEditing<T>(id: string, saved: T, save: (content: T) => Promise<unknown>) {
  const unsaved = useUnsaved<T>(id, saved);
  const { content, change } = unsaved;
  const [busy, setBusy] = useState(false);
  const [looksAtTheirs, lookAtTheirs] = useState(false);
  const isOutrun = unsaved.isOutrun && !busy;
  const finish = () => {
    if (content === null || busy) return;
    setBusy(true);
    void save(content)
      .then((answer) => {
        if (answer !== undefined) unsaved.settle(content);
      })
      .finally(() => setBusy(false));
  };
  const begin = () => {
    lookAtTheirs(false);
    if (content === null) change(saved);
  };
  if (isOutrun && looksAtTheirs)
    return {
      content: null,
      begin,
      change,
      bar: (
        <Decide question="This was saved since you began." note="Your own changes are kept until you decide.">
          <button type="button" className="quiet" onClick={() => change(null)}>
            Discard mine
          </button>
          <button type="button" className="primary" onClick={begin}>
            Back to mine
          </button>
        </Decide>
      ),
    };
  const bar = isOutrun ? (
    <Decide question="It was changed elsewhere since you began." note="Saving yours would replace that.">
      <button type="button" className="quiet" onClick={() => lookAtTheirs(true)}>
        Look at theirs
      </button>
      <button type="button" className="primary" onClick={unsaved.keepMine}>
        Keep mine
      </button>
    </Decide>
  ) : (
    content !== null && (
      <Decide question="Keep your changes?" note="Agents read the text as you leave it here.">
        <button type="button" className="quiet" onClick={() => change(null)}>
          Discard
        </button>
        <button type="button" className="primary" disabled={busy} onClick={finish}>
          Save
        </button>
      </Decide>
    )
  );
  return { content, begin, change, bar };
}

/** The button that began the writing is gone, and the keyboard would be nowhere. */
const takeKeyboard = (sheet: HTMLFormElement | null): void =>
  sheet?.querySelector('textarea')?.focus({ preventScroll: true });

/** A document while it is written in. */
export function EditSheet({ children }: { children: ReactNode }) {
  return (
    <form ref={takeKeyboard} className="document editing" onSubmit={(event) => event.preventDefault()}>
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
