const COMPOSING = 229;
/** Terminals, the editor and web pages need these keys, and follow compositions themselves. */
const FOLLOWS_THEM = '.xterm, .cm-content, [data-foreign-keys]';

/** The keys with which somebody composes Japanese, Chinese or an accent are the input method's: no field acts on them. */
export function leaveCompositionsAlone(): void {
  const leave = (event: KeyboardEvent): void => {
    const isComposing = event.isComposing || event.keyCode === COMPOSING;
    if (isComposing && !(event.target instanceof Element && event.target.closest(FOLLOWS_THEM)))
      event.stopPropagation();
  };
  addEventListener('keydown', leave, true);
}
