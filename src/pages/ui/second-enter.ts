import { TEXT_FIELDS } from './text-fields.ts';

/** As long as desktops wait for the second half of a double click. */
const DOUBLE_PRESS_MS = 500;
const TEXTS = 'textarea, [contenteditable]';
const BUTTONS = 'button, summary, a';
const TICKED = '[role=menuitemcheckbox]';
/** Pressed anew for each half of a double Ctrl Enter. */
const HELD_WITH_OTHERS = ['Control', 'Shift', 'Alt', 'Meta'];

/**
 * A key that is held answers, opens or ticks something once. It neither goes on in the text that then gets the keyboard, nor takes
 * back what it ticked.
 */
export function dropHeldKeys(): void {
  let pressedOn: EventTarget | null = null;
  addEventListener(
    'keydown',
    (event) => {
      const { target, repeat, key } = event;
      if (!repeat) pressedOn = target;
      else if (
        target instanceof Element &&
        (target.matches(TEXT_FIELDS) ? key.length === 1 && target !== pressedOn : key === ' ' && target.matches(TICKED))
      ) {
        event.preventDefault();
        event.stopImmediatePropagation();
      }
    },
    true,
  );
}

/**
 * Enter, pressed twice or held, is not meant for the text that gets the keyboard by it: it would send the message that was begun
 * there, or put an empty line into the file that was opened. Nor does it act again and again on a button or a folder while it is
 * held, or on a button that does something else by then: what it had undone would be done again.
 */
export function dropSecondEnter(): void {
  let first: KeyboardEvent | undefined;
  let firstName = '';
  const goOn = (): void => {
    first = undefined;
  };
  const isSecond = ({ target, timeStamp, repeat }: KeyboardEvent): boolean => {
    if (!(target instanceof Element)) return false;
    const isElsewhere = first !== undefined && first.target !== target;
    if (repeat) return isElsewhere || !target.matches(TEXT_FIELDS);
    if (!first || timeStamp - first.timeStamp >= DOUBLE_PRESS_MS) return false;
    return isElsewhere ? target.matches(TEXTS) : target.matches(BUTTONS) && nameOf(target) !== firstName;
  };
  addEventListener(
    'keydown',
    (event) => {
      if (HELD_WITH_OTHERS.includes(event.key)) return;
      if (event.key !== 'Enter') return goOn();
      if (isSecond(event)) {
        event.preventDefault();
        event.stopImmediatePropagation();
      } else if (!event.repeat) {
        first = event;
        firstName = nameOf(event.target);
      }
    },
    true,
  );
  // Words may come without keys, by an input method or by voice.
  addEventListener('input', goOn, true);
}

const nameOf = (target: EventTarget | null): string =>
  target instanceof Element ? (target.getAttribute('aria-label') ?? target.textContent) : '';
