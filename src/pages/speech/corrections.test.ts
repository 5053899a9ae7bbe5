import { expect, test } from 'vitest';
import { correctedText, joinDictated } from './corrections.ts';

test('what a message made of a dictated text is told from what stood before it', () => {
  const dictated = joinDictated(undefined, 'Please ', 'by milk');
  expect(correctedText(dictated, 'Please buy milk')).toBe('buy milk');
  expect(correctedText(dictated, 'Kindly buy milk')).toBe('Kindly buy milk');
  for (const untouched of ['Please by milk', 'Please by milk and bread', 'Please'])
    expect(correctedText(dictated, untouched)).toBeUndefined();
});

test('dictations of one message are compared together, and one that was deleted is forgotten', () => {
  const first = joinDictated(undefined, '', 'by milk');
  expect(joinDictated(first, 'buy milk ', 'and bred')).toEqual({ before: '', text: 'by milk and bred' });
  expect(joinDictated(first, '', 'nothing')).toEqual({ before: '', text: 'nothing' });
});
