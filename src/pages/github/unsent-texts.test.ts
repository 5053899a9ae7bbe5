import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { stubLocalStorage } from '../../../test/support/local-storage.ts';
import { forgetUnsentTexts, unsentTextsOf } from './unsent-texts.ts';

const TARGET = { owner: 'acme', repo: 'ledger-api' };

beforeEach(() => stubLocalStorage(100));
afterEach(() => vi.unstubAllGlobals());

test('what is not sent is there again after a restart, until it is sent or its project is deleted', () => {
  const texts = unsentTextsOf('p', TARGET);
  texts.set({ 'new title': 'Stop the retries', 'comment 1': 'Yes' });
  expect(unsentTextsOf('p', TARGET).get()).toEqual(texts.get());
  expect(unsentTextsOf('p2', TARGET).get()).toEqual({});

  texts.set({ 'new title': 'x'.repeat(200) });
  expect(unsentTextsOf('p', TARGET).get()).toEqual({});

  texts.set({ 'comment 1': 'No' });
  forgetUnsentTexts('p');
  expect(Object.keys(localStorage)).toEqual([]);
});
