import { useEffect } from 'react';
import type { SettingsSheet } from '../state/navigation.ts';

const LOOK_AGAIN_MS = 50;
const PATIENCE_MS = 5_000;
const MARKED_MS = 2_000;

const NAMES = '.rest-of-head button, .settings-page :is(b, h2, h3, button, .item .name)';
const LINES = '.setting, .tick, .section-head, .detail-heading';

/**
 * Shows what somebody looked for by its name: a setting comes into view and gets the focus, a button or a tab is pressed.
 * Pages that ask the app for something draw themselves a little later.
 */
export function useShownSetting(sheet: SettingsSheet): void {
  useEffect(() => {
    const { subject } = sheet;
    if (!subject) return;
    const startedAt = performance.now();
    let timer: ReturnType<typeof setTimeout>;
    const look = () => {
      const title = [...document.querySelectorAll<HTMLElement>(NAMES)].find(
        ({ textContent }) => textContent === subject,
      );
      if (!title) {
        if (performance.now() - startedAt < PATIENCE_MS) timer = setTimeout(look, LOOK_AGAIN_MS);
        return;
      }
      const line = title.closest<HTMLElement>(LINES) ?? title;
      const button = title.closest('button');
      if (button && button !== line.closest('.tick')) {
        button.focus();
        button.click();
        return;
      }
      line.scrollIntoView({ block: 'center' });
      line.classList.add('shown-setting');
      timer = setTimeout(() => line.classList.remove('shown-setting'), MARKED_MS);
      const control = line.matches('button')
        ? line
        : (line.querySelector('button, input, textarea') ??
          line.nextElementSibling?.querySelector('button, input, textarea'));
      if (control instanceof HTMLElement) control.focus({ preventScroll: true });
    };
    look();
    return () => clearTimeout(timer);
  }, [sheet]);
}
