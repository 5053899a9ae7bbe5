import { useRef, type KeyboardEvent, type ReactNode } from 'react';
import { useWorkspace } from '../state/workspace.ts';

/** Stands in place of the line it renames. */
export function RenameField({
  title,
  selected = title.length,
  mark,
  onDone,
}: {
  title: string;
  /** How much of its beginning the first letter replaces. */
  selected?: number;
  mark?: ReactNode;
  onDone: (title: string | null) => void;
}) {
  const workspace = useWorkspace();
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
    // Whoever came by keyboard goes on by keyboard.
    setTimeout(() => {
      if (document.activeElement === document.body) workspace.composer.current?.focus();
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
