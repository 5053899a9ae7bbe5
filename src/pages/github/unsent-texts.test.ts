/*
 * Checks that unsent texts come back on a later page of the same keeper, stay apart by project and
 * go when their project is forgotten.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { TextKeeper } from '../../../test/support/text-keeper.ts';
import { unsentTextsOf } from './unsent-texts.ts';

const TARGET = { owner: 'acme', repo: 'ledger-api' };

afterEach(() => vi.unstubAllGlobals());

test('what is not sent is there again after a restart, until it is sent or its project is deleted', async () => {
  const keeper = new TextKeeper();
  const texts = unsentTextsOf(keeper.nextPage(), 'p', TARGET);
  texts.set({ 'new title': 'Stop the retries', 'comment 1': 'Yes' });
  const next = keeper.nextPage();
  // unsentTextsOf reads the kept text just once, when called, so the loading must be over before.
  await next.loaded;
  expect(unsentTextsOf(next, 'p', TARGET).get()).toEqual(texts.get());
  expect(unsentTextsOf(next, 'p2', TARGET).get()).toEqual({});

  next.forgetOf('p');
  expect(keeper.texts.size).toBe(0);
});
