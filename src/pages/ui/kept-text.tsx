import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { useWorkspace } from '../state/workspace.ts';

const SAVE_MS = 800;

/** A text that is kept as it is written. */
export function KeptText({
  label,
  placeholder,
  text: first,
  save,
  autoFocus = false,
}: {
  label: string;
  placeholder: string;
  text: string;
  save: (text: string) => Promise<unknown>;
  autoFocus?: boolean;
}) {
  const { notices } = useWorkspace();
  const [text, setText] = useState(first);
  const [kept, setKept] = useState(first);
  const keep = useEffectEvent(async () => {
    if (text === kept) return;
    if (await notices.succeeds(() => save(text))) setKept(text);
  });
  const field = useRef<HTMLTextAreaElement>(null);
  useEffect(() => {
    if (autoFocus) field.current?.focus();
  }, [autoFocus]);
  useEffect(() => {
    const timer = setTimeout(() => void keep(), SAVE_MS);
    return () => clearTimeout(timer);
  }, [text]);
  useEffect(() => {
    const leave = () => void keep();
    addEventListener('beforeunload', leave);
    return () => {
      removeEventListener('beforeunload', leave);
      leave();
    };
  }, []);
  return (
    <textarea
      className="kept-text"
      aria-label={label}
      placeholder={placeholder}
      ref={field}
      value={text}
      onChange={(event) => setText(event.target.value)}
      onBlur={() => void keep()}
    />
  );
}
