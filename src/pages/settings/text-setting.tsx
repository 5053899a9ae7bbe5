/*
 * Edits a longer text and sends it only on a button. The draft lives in useUnsaved under the label
 * and `of`, apart from the saved text in `value`; a draft of null means there is nothing unsaved.
 * A save that succeeds settles the draft, one that doesn't leaves it in the field. While the draft
 * is outrun, Save is disabled and Take back is hidden, which leaves the matter to OutrunLine.
 */
import { useRef, useState } from 'react';
import { OutrunLine } from '../ui/outrun-line.tsx';
import { useUnsaved } from '../ui/use-unsaved.ts';
import { keyboardPlace } from '../window/focus-after-work.ts';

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
  /**
   * Must resolve to true only if the text was kept: false leaves the draft and shows no "Saved".
   */
  onSave: (value: string) => Promise<boolean>;
}) {
  const unsaved = useUnsaved(`${label} ${of}`, value);
  // An emptied field is a draft, too: `??` keeps the empty string, where `||` would bring the
  // saved text back.
  const text = unsaved.content ?? value;
  const [saved, setSaved] = useState(false);
  const field = useRef<HTMLTextAreaElement>(null);
  // Takes the text as an argument because the default is saved without becoming a draft first.
  const save = (next: string) =>
    void onSave(next).then((done) => {
      setSaved(done);
      if (!done) return;
      unsaved.settle(next);
      // The button has nothing more to save, and can't keep the keyboard.
      const place = keyboardPlace();
      if (place instanceof Node && field.current?.parentElement?.contains(place))
        field.current.focus({ preventScroll: true });
    });
  return (
    <div className="text-setting">
      <textarea
        ref={field}
        className="field"
        aria-label={label}
        rows={rows}
        spellCheck={false}
        value={text}
        onChange={({ target }) => {
          // Typing back to the saved text drops the draft: with "ab" saved, "abc" is a draft and
          // "ab" is none again.
          unsaved.change(target.value === value ? null : target.value);
          setSaved(false);
        }}
      />
      <OutrunLine unsaved={unsaved} theirs={value} />
      <div className="answers">
        <button
          type="button"
          className="primary"
          disabled={text === value || !text.trim() || unsaved.isOutrun}
          onClick={() => save(text)}
        >
          Save
        </button>
        {saved && (
          <span className="fact" role="status">
            Saved
          </span>
        )}
        {text !== value && <span className="fact">Not saved yet</span>}
        {text !== value && !unsaved.isOutrun && (
          <button type="button" className="quiet" onClick={() => unsaved.change(null)}>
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
