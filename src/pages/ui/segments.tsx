/*
 * Draws a radio group made of buttons, of which one can be reached by Tab. Arrow keys move the
 * focus and choose in the same step; the caller holds the value.
 */
import type { KeyboardEvent } from 'react';

export interface Choice<T> {
  value: T;
  label: string;
}

/** A few choices side by side, one of them taken. */
export function Segments<T extends string | number>({
  label,
  choices,
  value,
  autoFocus = false,
  onChange,
}: {
  label: string;
  choices: readonly Choice<T>[];
  value: T;
  autoFocus?: boolean;
  onChange: (value: T) => void;
}) {
  // -1 if nothing matches: no button is checked then, and the first takes the Tab stop.
  const taken = choices.findIndex((choice) => choice.value === value);
  const move = (event: KeyboardEvent<HTMLElement>) => {
    if (event.altKey || event.ctrlKey || event.metaKey) return;
    const step = { ArrowRight: 1, ArrowDown: 1, ArrowLeft: -1, ArrowUp: -1 }[event.key];
    if (!step) return;
    event.preventDefault();
    // Of three choices, left from the first gives (0 - 1 + 3) % 3 = 2, the last. Without the added
    // length the remainder would be -1.
    const next = (Math.max(taken, 0) + step + choices.length) % choices.length;
    const choice = choices[next];
    if (choice) onChange(choice.value);
    // Works by position, so the group may hold nothing but the buttons.
    const button = event.currentTarget.children[next];
    if (button instanceof HTMLElement) button.focus();
  };
  return (
    <span className="segments" role="radiogroup" aria-label={label} onKeyDown={move}>
      {choices.map((choice, index) => (
        <button
          key={choice.value}
          type="button"
          role="radio"
          aria-checked={index === taken}
          tabIndex={index === Math.max(taken, 0) ? 0 : -1}
          autoFocus={autoFocus && index === taken}
          onClick={() => onChange(choice.value)}
        >
          {choice.label}
        </button>
      ))}
    </span>
  );
}
