const COMPOSING = 229;
/** Terminals, the editor and web pages need these keys, and follow compositions themselves. */
const FOLLOWS_THEM = '.xterm, .cm-content, [data-foreign-keys]';

/** Whether a key belongs to the input method with which somebody composes Japanese, Chinese or an accent. */
export const isComposing = (event: KeyboardEvent): boolean => event.isComposing || event.keyCode === COMPOSING;

/** No field acts on such keys. */
export function leaveCompositionsAlone(): void {
  const leave = (event: KeyboardEvent): void => {
    if (isComposing(event) && !(event.target instanceof Element && event.target.closest(FOLLOWS_THEM)))
      event.stopPropagation();
  };
  addEventListener('keydown', leave, true);
}
