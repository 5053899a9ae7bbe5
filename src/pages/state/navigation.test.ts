/*
 * Checks which calls on Navigation count as a step of the reader's for the function that watch()
 * returns.
 */
import { expect, test, vi } from 'vitest';
import { Navigation } from './navigation.ts';

test('what was asked for still opens after the app has closed or opened something by itself', () => {
  // Navigation reads localStorage while it is constructed, so the stub must come first.
  vi.stubGlobal('localStorage', { getItem: () => null, setItem: () => undefined });
  const navigation = new Navigation(
    () => undefined,
    () => false,
  );
  const hasGoneOn = navigation.watch();
  navigation.togglePalette(false);
  navigation.seatInDock('browser');
  // As the thread that was open when the window was closed.
  navigation.openThreadAside('last');
  expect(hasGoneOn()).toBe(false);
  // Unlike openThreadAside, this also sets the sheet, which counts as a step.
  navigation.openThread('other');
  expect(hasGoneOn()).toBe(true);
});
