/** As long as desktops wait for the second half of a double click. */
const DOUBLE_PRESS_MS = 500;
const TEXTS = 'textarea, [contenteditable]';
const BUTTONS = 'button, summary, a';

/**
 * Enter, pressed twice or held, is not meant for the text that gets the keyboard by it: it would send the message that was begun
 * there, or put an empty line into the file that was opened. Nor does a button that is held act again and again, or one that does
 * something else by then: what it had undone would be done again.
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
    if (repeat) return isElsewhere || target.matches(BUTTONS);
    const isOther = isElsewhere ? target.matches(TEXTS) : target.matches(BUTTONS) && nameOf(target) !== firstName;
    return isOther && timeStamp - (first?.timeStamp ?? 0) < DOUBLE_PRESS_MS;
  };
  addEventListener(
    'keydown',
    (event) => {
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
