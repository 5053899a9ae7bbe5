import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { useWorkspace } from '../state/workspace.ts';
import { OutrunLine } from './outrun-line.tsx';
import { useUnsaved } from './use-unsaved.ts';

const SAVE_MS = 800;

/** A text that is kept as it is written. */
export function KeptText({
  id,
  label,
  placeholder,
  text: first,
  read,
  save,
  autoFocus = false,
}: {
  /** Tells it from every other text: its last words may outlive the page, or the app, before they are saved. */
  id: string;
  label: string;
  placeholder: string;
  text: string;
  /** What stands there by now. */
  read: () => Promise<string>;
  save: (text: string) => Promise<unknown>;
  autoFocus?: boolean;
}) {
  const { notices } = useWorkspace();
  const [kept, setKept] = useState(first);
  const unsaved = useUnsaved(id, kept);
  const [text, setText] = useState(unsaved.content ?? first);
  const change = (next: string | null) => {
    setText(next ?? kept);
    unsaved.change(next);
  };
  const keep = useEffectEvent(async () => {
    if (text === kept || unsaved.isOutrun) return;
    if (!(await notices.succeeds(() => save(text)))) return;
    setKept(text);
    unsaved.settle(text);
  });
  /** Whoever comes back may have written in another window since. */
  const look = async () => {
    const now = await read().catch(() => kept);
    // The store leaves out blanks at the ends. Here the next word follows on them.
    if (now.trim() === kept.trim()) return;
    setKept(now);
    setText((text) => (text === kept ? now : text));
  };
  const field = useRef<HTMLTextAreaElement>(null);
  useEffect(() => {
    if (autoFocus) field.current?.focus();
  }, [autoFocus]);
  useEffect(() => {
    const timer = setTimeout(() => void keep(), SAVE_MS);
    return () => clearTimeout(timer);
  }, [text]);
  useEffect(() => () => void keep(), []);
  return (
    <>
      <textarea
        className="kept-text"
        aria-label={label}
        placeholder={placeholder}
        ref={field}
        value={text}
        onChange={({ target }) => change(target.value)}
        onFocus={() => void look()}
        onBlur={() => void keep()}
      />
      <OutrunLine unsaved={{ ...unsaved, change }} theirs={kept} />
    </>
  );
}
