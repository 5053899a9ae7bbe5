import { afterEach, expect, test, vi } from 'vitest';
import { TextKeeper } from '../../../test/support/text-keeper.ts';

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('a text is kept while its writer goes on, and when the window is left, until it is saved', async () => {
  vi.useFakeTimers();
  const keeper = new TextKeeper();
  const kept = keeper.nextPage();
  // The timer starts with the first text and is not restarted: it fires at 1000 ms, after the
  // texts of 0, 400 and 800 ms, so "one" is written down. "one " comes at 1200 ms and is saved on
  // leaving, before its own timer.
  for (const text of ['o', 'on', 'one', 'one ']) {
    kept.keep('a', () => text);
    vi.advanceTimersByTime(400);
  }
  expect(keeper.texts.get('a')).toBe('one');
  const next = keeper.nextPage();
  await next.loaded;
  expect([next.get('a'), next.keysFrom('b')]).toEqual(['one ', []]);
  next.forget('a');
  expect(keeper.texts.size).toBe(0);
  // Whoever asks what is unsaved is told of what was typed just now, too.
  next.keep('b', () => 'two');
  void next.unsavedFilesOf('p');
  expect(keeper.texts.get('b')).toBe('two');
});

test('what the browser kept for earlier versions is taken over once', async () => {
  const keeper = new TextKeeper({ 'unsaved-text/p/a.txt': 'Mine', 'sent-drafts/t': '[]' });
  await keeper.nextPage().loaded;
  const next = keeper.nextPage();
  await next.loaded;
  // Only keys with a known former prefix are moved, so the other one stays in the browser.
  expect([next.keysFrom(''), Object.keys(localStorage)]).toEqual([['unsaved-text/p/a.txt'], ['sent-drafts/t']]);
});
