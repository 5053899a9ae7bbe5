/*
 * Checks that a quote's place in a file and its count lead back to each other.
 */
import { expect, test } from 'vitest';
import { nthOfQuote, placeOfQuote } from './quotes.ts';

test('words keep their place in the file of a text, also across its lines and where they stand twice', () => {
  const file = '# Limits\n\nOne limit (20.000) holds.\n\n## Later\n\nOne limit\n(20.000) is gone.\n';
  // The first match starts at 10, the second at 47, where a line break stands for the blank.
  const place = placeOfQuote(file, { text: 'One limit (20.000)', nth: 1 });
  expect(place).toEqual({ startLine: 7, endLine: 8, startOffset: 47, endOffset: 65 });
  expect(nthOfQuote(file, 'One limit (20.000)', place?.startOffset)).toBe(1);
  expect(placeOfQuote(file, { text: 'Two limits', nth: 0 })).toBeUndefined();
});
