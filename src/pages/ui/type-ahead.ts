import { TEXT_FIELDS } from './text-fields.ts';

/** A panel that opens for the first time is fetched and reads its folder before its field stands there. */
const PATIENCE_MS = 3_000;

/** Where the keyboard is before, or comes back to on the way. */
const BEFORE = '.composer, .palette';

/**
 * Keeps what is typed from now on for the field that is on its way, instead of letting it go to the message, where Enter
 * would even send it. The field gets it as soon as it takes the keyboard; if none comes, the words stay where they were typed.
 */
export function typeAhead(): void {
  if (isElsewhere(document.activeElement)) return;
  const keys: string[] = [];
  const end = (): void => {
    clearTimeout(waiting);
    removeEventListener('keydown', keep, true);
    removeEventListener('focusin', handOn, true);
    removeEventListener('pointerdown', giveUp, true);
  };
  const giveUp = (): void => {
    end();
    write(
      keys.filter((key) => key !== 'Enter'),
      document.activeElement,
    );
  };
  const keep = (event: KeyboardEvent): void => {
    const { key } = event;
    if (event.ctrlKey || event.metaKey || event.altKey || key === 'Escape' || key === 'Tab') return giveUp();
    if (key === 'Backspace') keys.pop();
    else if (key.length === 1 || key === 'Enter') keys.push(key);
    else return;
    event.preventDefault();
    event.stopImmediatePropagation();
  };
  const handOn = ({ target }: FocusEvent): void => {
    if (!isElsewhere(target)) return;
    end();
    // Whoever gives it the keyboard may select its old words too, which the new ones replace.
    queueMicrotask(() => write(keys, target));
  };
  const waiting = setTimeout(giveUp, PATIENCE_MS);
  addEventListener('keydown', keep, true);
  addEventListener('focusin', handOn, true);
  // Whoever goes elsewhere meanwhile writes there.
  addEventListener('pointerdown', giveUp, true);
}

const isElsewhere = (at: EventTarget | null): at is HTMLElement =>
  at instanceof HTMLElement && at.matches(TEXT_FIELDS) && !at.closest(BEFORE);

/** Key by key, as a terminal or an editor takes them for itself. */
function write(keys: readonly string[], field: Element | null): void {
  for (const key of keys) {
    const isEnter = key === 'Enter';
    const isLeft = (['keydown', 'keypress'] as const).every((type) => {
      const [keyCode, charCode] = [isEnter ? 13 : 0, !isEnter && type === 'keypress' ? key.charCodeAt(0) : 0];
      return field?.dispatchEvent(
        new KeyboardEvent(type, { key, keyCode, charCode, bubbles: true, cancelable: true, composed: true }),
      );
    });
    if (!isLeft) continue;
    if (!isEnter) document.execCommand('insertText', false, key);
    else if (field instanceof HTMLInputElement) field.form?.requestSubmit();
  }
}
