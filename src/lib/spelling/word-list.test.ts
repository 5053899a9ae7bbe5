/*
 * Checks lookup and suggestions against a tiny list, sorted with capitals first as the binary
 * search needs it.
 */
import { expect, test } from 'vitest';
import { WordList } from './word-list.ts';

test('words are looked up in any dress, and slips lead to what was meant', async () => {
  const list = new WordList(async () => "Berlin\ndon't\nit\nreceive\nrelieve\nten\ntest\nthe");
  // This first question starts the loading and passes for want of a list; the wait after it lets
  // the list arrive.
  expect(list.isMisspelled('recieve')).toBe(false);
  await Promise.resolve();
  const misspelled = ['recieve', 'The', 'THE', 'tHe', 'berlin', 'BERLIN', 'Berlin’s', 'don’t', 'tests'].filter((word) =>
    list.isMisspelled(word),
  );
  expect(misspelled).toEqual(['recieve', 'tHe', 'berlin', 'tests']);
  expect([list.suggestions('recieve'), list.suggestions('Teh'), list.suggestions('berlin')]).toEqual([
    ['receive', 'relieve'],
    ['The', 'Ten'],
    ['Berlin'],
  ]);
});
