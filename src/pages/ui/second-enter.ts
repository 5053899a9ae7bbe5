/** As long as desktops wait for the second half of a double click. */
const DOUBLE_PRESS_MS = 500;
const TEXTS = 'textarea, [contenteditable]';

/**
 * Enter, pressed twice or held, is not meant for the text that gets the keyboard by it: it would send the message that was begun
 * there, or put an empty line into the file that was opened.
 */
export function dropSecondEnter(): void {
  let first: KeyboardEvent | undefined;
  const goOn = (): void => {
    first = undefined;
  };
  addEventListener(
    'keydown',
    (event) => {
      if (event.key !== 'Enter') return goOn();
      const isElsewhere = first !== undefined && first.target !== event.target;
      const isSecond = event.repeat || event.timeStamp - (first?.timeStamp ?? 0) < DOUBLE_PRESS_MS;
      if (isElsewhere && isSecond && event.target instanceof Element && event.target.matches(TEXTS)) {
        event.preventDefault();
        event.stopImmediatePropagation();
      } else if (!event.repeat) first = event;
    },
    true,
  );
  // Words may come without keys, by an input method or by voice.
  addEventListener('input', goOn, true);
}
