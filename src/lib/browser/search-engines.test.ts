/*
 * Checks how a template and a query become a search address, and which entries of a stored list of
 * engines survive.
 */
import { expect, test } from 'vitest';
import { buildBrowserSearchUrl, findBrowserSearchEngine, sanitizeCustomSearchEngines } from './search-engines.ts';

// The first row also shows that an unknown id falls back to DuckDuckGo.
test.each([
  [findBrowserSearchEngine('gone').searchUrlTemplate, 'https://duckduckgo.com/?q=a%20b%26c'],
  ['https://x.test/%s/%s', 'https://x.test/a%20b%26c/a%20b%26c'],
  ['https://x.test/find?', 'https://x.test/find?q=a%20b%26c'],
  ['https://x.test/find?lang=en', 'https://x.test/find?lang=en&q=a%20b%26c'],
  ['https://x.test', 'https://x.test/?q=a%20b%26c'],
  ['ftp://x.test/?q=%s', null],
  ['https://ann:pw@x.test/?q=%s', null],
  [' ', null],
])('a search with %s', (searchUrlTemplate, expected) => {
  // The ampersand in the query must come out as %26, or it would begin another parameter.
  expect(buildBrowserSearchUrl({ searchUrlTemplate }, 'a b&c')).toBe(expected);
});

test('a stored list keeps its first usable engines', () => {
  const engine = (id: string, name = id, searchUrlTemplate: unknown = 'https://x.test/?q=%s') => ({
    id,
    name,
    searchUrlTemplate,
  });
  // Only " a " is kept, with its id trimmed and its name cut to 48 characters. The others fall to
  // a built-in id, a repeated id, a blank name or a template that is no string.
  expect(
    sanitizeCustomSearchEngines([
      null,
      engine('google'),
      engine(' a ', 'n'.repeat(60)),
      engine('a'),
      engine('b', ' '),
      engine('c', 'c', 7),
    ]),
  ).toEqual([engine('a', 'n'.repeat(48))]);
  // The limit of 20 keeps the earliest entries and drops the last five.
  expect(sanitizeCustomSearchEngines(Array.from({ length: 25 }, (_, at) => engine(`e${at}`)))).toHaveLength(20);
  expect(sanitizeCustomSearchEngines('x')).toEqual([]);
});
