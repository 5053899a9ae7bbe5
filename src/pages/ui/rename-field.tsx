import { useRef, type KeyboardEvent, type ReactNode, type RefObject } from 'react';
import { placeInPage } from '../window/focus-after-work.ts';

/** Stands in place of the line it renames. */
export function RenameField({
  title,
  selected = title.length,
  mark,
  next,
  onDone,
}: {
  title: string;
  /** How much of its beginning the first letter replaces. */
  selected?: number;
  mark?: ReactNode;
  /** Where whoever ends it by a key goes on; in the page if nothing is named. A click has its own place. */
  next?: RefObject<HTMLElement | null>;
  onDone: (title: string | null) => void;
}) {
  const answered = useRef(false);
  const answer = (name: string | null) => {
    // The field loses the focus as it goes, which is no second answer.
    if (answered.current) return;
    answered.current = true;
    onDone(name);
  };
  const keys = (event: KeyboardEvent<HTMLInputElement>) => {
    event.stopPropagation();
    if (event.key === 'Enter') answer(event.currentTarget.value.trim());
    else if (event.key === 'Escape') answer(null);
    else return;
    // It would end up where the keyboard goes now.
    event.preventDefault();
    // The line stands there again by then.
    queueMicrotask(() => {
      if (document.activeElement === document.body) (next?.current ?? placeInPage())?.focus();
    });
  };
  return (
    <div className="item renaming">
      {mark}
      <input
        className="field"
        aria-label="New name"
        defaultValue={title}
        maxLength={240}
        autoFocus
        onFocus={(event) => event.currentTarget.setSelectionRange(0, selected)}
        onKeyDown={keys}
        onBlur={(event) => answer(event.currentTarget.value.trim())}
      />
    </div>
  );
}
