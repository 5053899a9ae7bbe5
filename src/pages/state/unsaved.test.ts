import { afterEach, expect, test, vi } from 'vitest';
import { TextKeeper } from '../../../test/support/text-keeper.ts';
import { isPassed, UnsavedWork, versionOf } from './unsaved.ts';

afterEach(() => vi.unstubAllGlobals());

test('what is not saved is there again after a restart, and goes as it is saved or with its thread', async () => {
  const keeper = new TextKeeper();
  const work = new UnsavedWork(keeper.nextPage());
  const from = versionOf('Use tabs.');
  work.put('rules', { content: 'Use tabs, please.', from });
  work.put('note t1', { content: 'Mine', from: '' });
  const page = keeper.nextPage();
  await page.loaded;
  const after = new UnsavedWork(page);
  expect(after.all.get()).toEqual(work.all.get());

  // What was typed while it was saved has begun with that.
  after.put('rules', { content: 'Use tabs, please!', from });
  after.settle('rules', 'Use tabs, please.');
  expect(after.all.get().get('rules')).toEqual({ content: 'Use tabs, please!', from: versionOf('Use tabs, please.') });
  after.settle('rules', 'Use tabs, please!');
  page.forgetOf('t1');
  expect(keeper.texts.size).toBe(0);
});

test('what holds a key or a password stays in memory alone, also where it has grown into that', () => {
  const keeper = new TextKeeper();
  const work = new UnsavedWork(keeper.nextPage());
  for (const content of ['https://me', 'https://me:secret@models.test/v1', 'sk-proj-0123456789abcdef01']) {
    work.put('Address', { content, from: '' });
    keeper.leave();
  }
  expect(work.all.get().get('Address')?.content).toBe('sk-proj-0123456789abcdef01');
  work.put('Address', { content: { url: 'https://me:secret@models.test/v1' }, from: '' });
  keeper.leave();
  expect(keeper.texts.size).toBe(0);
});

test('a text gives way to what is saved there when it has nothing of its own', () => {
  const [from, now] = [versionOf('Old'), versionOf('New')];
  expect(isPassed({ content: 'Old', from }, now)).toBe(true);
  // The app ended before it knew that it was saved.
  expect(isPassed({ content: 'New', from }, now)).toBe(true);
  expect(isPassed({ content: 'Old', from }, from)).toBe(false);
  expect(isPassed({ content: 'Mine', from }, now)).toBe(false);
});
