import { useEffect } from 'react';
import type { SettingsSheet } from '../state/navigation.ts';

const LOOK_AGAIN_MS = 50;
const PATIENCE_MS = 5_000;
const MARKED_MS = 2_000;

const NAMES = '.rest-of-head button, .settings-page :is(b, h2, h3, button, .item .name)';
const SETTINGS = '.setting, .tick';
const HEADINGS = 'h2, h3, .section-head, .detail-heading';
const CONTROLS = 'button, input, textarea';

/** Nothing is pressed once more when the reader comes back to a page. */
const shown = new WeakSet<SettingsSheet>();

/**
 * Shows what somebody looked for by its name: a setting comes into view and gets the focus, a button or a tab is pressed.
 * Pages that ask the app for something draw themselves, and some of their controls, a little later.
 */
export function useShownSetting(sheet: SettingsSheet): void {
  useEffect(() => {
    const { subject } = sheet;
    if (!subject || shown.has(sheet)) return;
    const startedAt = performance.now();
    let marked: HTMLElement | undefined;
    let timer: ReturnType<typeof setTimeout>;
    const look = () => {
      const title = [...document.querySelectorAll<HTMLElement>(NAMES)].find(
        ({ textContent }) => textContent.trim() === subject,
      );
      const line = title?.closest<HTMLElement>(`${SETTINGS}, ${HEADINGS}`) ?? title;
      const button = title?.closest('button');
      if (button && !button.matches('.tick')) {
        shown.add(sheet);
        button.focus();
        button.click();
        return;
      }
      if (line && !marked) {
        marked = line;
        line.scrollIntoView({ block: 'center' });
        line.classList.add('shown-setting');
        setTimeout(() => line.classList.remove('shown-setting'), MARKED_MS);
      }
      const control = line && controlOf(line);
      if (control) control.focus({ preventScroll: true });
      else if (performance.now() - startedAt < PATIENCE_MS) timer = setTimeout(look, LOOK_AGAIN_MS);
    };
    look();
    // Whoever goes on with something else meanwhile keeps the keyboard there.
    const stop = () => clearTimeout(timer);
    const kinds = ['keydown', 'pointerdown'] as const;
    for (const kind of kinds) addEventListener(kind, stop, true);
    return () => {
      stop();
      for (const kind of kinds) removeEventListener(kind, stop, true);
    };
  }, [sheet]);
}

/** The setting's own, or the first below a heading. */
function controlOf(line: HTMLElement): HTMLElement | null {
  const controlIn = (element: Element) =>
    element.matches(CONTROLS) ? (element as HTMLElement) : element.querySelector<HTMLElement>(CONTROLS);
  const own = controlIn(line);
  if (own || line.matches(SETTINGS)) return own;
  for (let next = line.nextElementSibling; next && !next.matches(HEADINGS); next = next.nextElementSibling) {
    const control = controlIn(next);
    if (control) return control;
  }
  return null;
}
