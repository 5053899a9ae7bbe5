/** A button that is disabled while it works loses the keyboard. It gets it back then, unless the person has gone on. */
export function returnFocusAfterWork(): void {
  let last: EventTarget | null = null;
  const remember = ({ target }: Event) => void (last = target);
  addEventListener('focusin', remember);
  addEventListener('pointerdown', remember);
  const observer = new MutationObserver((changes) => {
    const button = changes.find(({ target }) => target === last)?.target;
    if (button instanceof HTMLButtonElement && !button.disabled && document.activeElement === document.body)
      button.focus({ preventScroll: true });
  });
  observer.observe(document, { attributes: true, attributeFilter: ['disabled'], subtree: true });
}
