import { useEffect, useLayoutEffect, useRef, useState, type ClipboardEvent, type KeyboardEvent } from 'react';
import type { Thread } from '../../lib/types/thread.ts';
import type { DraftReference } from '../state/drafts.ts';
import { SpellingMarks, typeInto } from './spelling-marks.tsx';
import { calledWord, useSuggestions, type CalledWord, type Suggestion } from './suggestions.ts';

interface Props {
  thread: Thread;
  value: string;
  placeholder: string;
  label?: string;
  disabled?: boolean;
  autoFocus?: boolean;
  /** The id of what says more about the message. */
  describedBy?: string | undefined;
  onChange: (text: string, reference?: DraftReference) => void;
  onSend: () => void;
  onPaste?: (event: ClipboardEvent) => void;
}

/**
 * Puts words from elsewhere into the field, such as none once the message is sent. The browser would still undo what was
 * typed before them, at places where other words stand now; it forgets that when the field leaves the page.
 */
function startWith(text: HTMLTextAreaElement, words: string): void {
  const isFocused = document.activeElement === text;
  text.value = words;
  text.replaceWith(text);
  if (isFocused) text.focus({ preventScroll: true });
}

/** Where a message is written. A slash offers the agent's commands, an @ the project's files and other conversations. */
export function MessageField({
  thread,
  value,
  placeholder,
  label = 'Message',
  disabled,
  autoFocus,
  onChange,
  onSend,
  onPaste,
  describedBy,
}: Props) {
  const field = useRef<HTMLTextAreaElement>(null);
  const [called, setCalled] = useState<CalledWord | null>(null);
  const [at, setAt] = useState(0);
  const [cursor, setCursor] = useState<number | null>(null);
  const suggestions = useSuggestions(thread, called);
  const chosen = Math.min(at, suggestions.length - 1);

  // As a `value` of React's, the text would stand in the page twice, and an undo would take back one letter at a time.
  useLayoutEffect(() => {
    if (field.current && field.current.value !== value) startWith(field.current, value);
  });
  // A kept draft is gone on with at its end.
  useEffect(() => {
    const text = field.current;
    text?.setSelectionRange(text.value.length, text.value.length);
  }, []);
  const look = (text: string, cursorNow: number) => {
    setCalled(calledWord(text, cursorNow));
    setAt(0);
    setCursor(cursorNow);
  };
  const take = (suggestion: Suggestion | undefined) => {
    const text = field.current;
    if (!suggestion || !called || !text) return;
    const behind = value.slice(called.from + called.sign.length + called.query.length);
    // A space of its own follows the word, in the same line.
    const end = value.length - behind.replace(/^[^\S\n]+/, '').length;
    // The sign may have been typed in full width.
    typeInto(text, called.from, end, `${called.sign}${suggestion.word} `);
    if (suggestion.reference) onChange(text.value, suggestion.reference);
    setCalled(null);
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const steps: Record<string, (() => void) | undefined> = suggestions.length
      ? {
          ArrowDown: () => setAt((chosen + 1) % suggestions.length),
          ArrowUp: () => setAt((chosen - 1 + suggestions.length) % suggestions.length),
          Enter: () => take(suggestions[chosen]),
          Tab: () => take(suggestions[chosen]),
          Escape: () => setCalled(null),
        }
      : {};
    const step = event.shiftKey ? undefined : (steps[event.key] ?? (event.key === 'Enter' ? onSend : undefined));
    if (!step) return;
    event.preventDefault();
    step();
  };

  return (
    <div className="message-field">
      {suggestions.length > 0 && (
        <ul id={`suggestions-${thread.id}`} className="suggestions" role="listbox" aria-label="Suggestions">
          {suggestions.map((suggestion, index) => (
            <li
              key={suggestion.id}
              id={`suggestion-${index}`}
              className="hit"
              role="option"
              aria-selected={index === chosen || undefined}
              onPointerDown={(event) => {
                event.preventDefault();
                take(suggestion);
              }}
            >
              <span>{suggestion.title}</span>
              <span className="where">{suggestion.where}</span>
            </li>
          ))}
        </ul>
      )}
      <SpellingMarks field={field} value={value} cursor={cursor} />
      <textarea
        ref={field}
        spellCheck={false}
        autoFocus={autoFocus}
        rows={1}
        aria-label={label}
        aria-describedby={describedBy}
        disabled={disabled}
        placeholder={placeholder}
        onPaste={onPaste}
        onKeyDown={onKeyDown}
        onChange={(event) => {
          onChange(event.target.value);
          look(event.target.value, event.target.selectionStart);
        }}
        onBlur={() => {
          setCalled(null);
          setCursor(null);
        }}
        aria-autocomplete="list"
        aria-controls={suggestions.length ? `suggestions-${thread.id}` : undefined}
        aria-activedescendant={suggestions.length ? `suggestion-${chosen}` : undefined}
      />
    </div>
  );
}
