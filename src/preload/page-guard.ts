import { keyInputOf, matchesChord, readKey, type KeyChord, type KeyInput } from '../lib/key-chords.ts';

interface PageGuard {
  withhold(chords: readonly KeyChord[]): void;
}

/**
 * Keeps the browser under the page from acting on its own: no shortcuts, menus, zoom or windows of its own.
 * Every key is reported before the page sees it.
 */
export function guardPage(reportKey: (input: KeyInput) => void, openWindow: (url: string) => void): PageGuard {
  let withheld: readonly KeyChord[] = [];

  function key(event: KeyboardEvent): void {
    // The keys of a view are another page's, and reach the main process by themselves.
    if (!event.isTrusted || (event.target instanceof HTMLElement && 'foreignKeys' in event.target.dataset)) return;
    const input = describe(event, withheld);
    if (input.withheld) {
      event.preventDefault();
      event.stopImmediatePropagation();
    } else if (isBrowserShortcut(event)) {
      keepFromBrowser(event);
    }
    reportKey(input);
  }
  addEventListener('keydown', key, true);
  addEventListener('keyup', key, true);
  addEventListener('contextmenu', keepFromBrowser, true);
  addEventListener(
    'wheel',
    (event) => {
      if (event.ctrlKey) keepFromBrowser(event);
    },
    { capture: true, passive: false },
  );

  function click(event: MouseEvent): void {
    const link = event.composedPath().find((node) => node instanceof HTMLAnchorElement);
    if (!link?.href || event.defaultPrevented || event.button === 2) return;
    const elsewhere =
      event.button === 1 || event.ctrlKey || event.metaKey || event.shiftKey || /^_blank$/i.test(link.target);
    if (!elsewhere) return;
    event.preventDefault();
    openWindow(link.href);
  }
  addEventListener('click', click);
  addEventListener('auxclick', click);
  window.open = (address) => {
    if (address) openWindow(new URL(address, document.baseURI).href);
    return null;
  };

  return {
    withhold: (chords) => {
      withheld = chords;
    },
  };
}

function describe(event: KeyboardEvent, withheld: readonly KeyChord[]): KeyInput {
  const input = keyInputOf(event);
  return { ...input, withheld: withheld.some((chord) => matchesChord(chord, input)) };
}

/** Chords that edit text or move the caret; with any other one the browser may open a window, a tab or a dialog. */
function isEditing({ key, shift }: Pick<KeyInput, 'key' | 'shift'>): boolean {
  if (/^(?:[vz ]|Arrow\w+|Home|End|Backspace|Enter|Insert|Control|Shift|Alt|AltGraph|Meta)$/i.test(key)) return true;
  return !shift && /^(?:[acxy]|Delete)$/i.test(key);
}

function isBrowserShortcut(event: KeyboardEvent): boolean {
  if (event.getModifierState('AltGraph')) return false;
  const input = readKey(keyInputOf(event));
  // With Shift, F10 opens the menu of what has the focus.
  if (/^F\d+$/.test(input.key)) return !(input.key === 'F10' && input.shift);
  if (input.control || input.meta) return !isEditing(input);
  if (input.alt) return /^(?:ArrowLeft|ArrowRight|Home|[def])$/i.test(input.key);
  return input.shift && input.key === 'Escape';
}

/** The page still decides about the event for itself, and many components skip one that looks taken. */
function keepFromBrowser(event: Event): void {
  event.preventDefault();
  let taken = false;
  Object.defineProperties(event, {
    defaultPrevented: { get: () => taken },
    preventDefault: {
      value: () => {
        taken = true;
      },
    },
  });
}
