import type { Terminal } from '@xterm/xterm';
import { isComposing } from '../ui/compositions.ts';

/**
 * Sends a terminal what input methods and dead keys write. Left to itself it reads that from its field a moment later,
 * and on a busy page the next letters come before that moment.
 */
export function followCompositions(terminal: Terminal, screen: HTMLElement): void {
  const view = document.createElement('div');
  /** The input method has the key that is down. */
  let isTaken = false;
  const show = (text: string): void => {
    const { textarea: field, options } = terminal;
    if (!field) return;
    view.textContent = text;
    view.className = text ? 'composition-view active' : 'composition-view';
    // The field follows the cursor.
    const { left, top, lineHeight } = field.style;
    Object.assign(view.style, { left, top, font: `${options.fontSize}px/${lineHeight} ${options.fontFamily}` });
    field.after(view);
  };
  const take = <Name extends keyof HTMLElementEventMap>(
    name: Name,
    handle: (event: HTMLElementEventMap[Name]) => boolean | void,
  ): void =>
    screen.addEventListener(
      name,
      (event) => {
        if (handle(event) !== false) event.stopPropagation();
      },
      true,
    );
  take('compositionstart', () => {});
  take('compositionupdate', (event) => show(event.data));
  take('compositionend', (event) => {
    show('');
    if (event.data) terminal.input(event.data);
  });
  take('keydown', (event) => (isTaken = isComposing(event)));
  take('keyup', () => (isTaken = false));
  // Such as a comma, which is not composed.
  take('input', (event) => {
    if (!isTaken || !(event instanceof InputEvent) || event.inputType !== 'insertText') return false;
    terminal.input(event.data ?? '');
  });
}
