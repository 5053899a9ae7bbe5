/*
 * Checks where typed words lead, which addresses are refused, when two spellings are one page and
 * how suggested file names are made usable. The typed cases go through addressForTyped, so they
 * cover the address rule and the fallback to a search together.
 */
import { expect, test } from 'vitest';
import { findBrowserSearchEngine } from './search-engines.ts';
import { safeBasename, samePageUrl } from './addresses.ts';
import { addressForTyped } from './typed-address.ts';

const engine = findBrowserSearchEngine('');

// 3.14 is searched for because the last part of a site's name must begin with a letter, and
// javascript:alert(1) because it has no slashes after its scheme and no port after its colon.
test.each([
  [' example.com/a?b ', 'https://example.com/a?b'],
  ['localhost:3000/x', 'http://localhost:3000/x'],
  ['build-box:8080', 'http://build-box:8080/'],
  ['[::1]', 'http://[::1]/'],
  ['HTTP://Example.com', 'http://example.com/'],
  ['3.14', 'https://duckduckgo.com/?q=3.14'],
  ['ada@example.com', 'https://duckduckgo.com/?q=ada%40example.com'],
  ['what is example.com', 'https://duckduckgo.com/?q=what%20is%20example.com'],
  ['javascript:alert(1)', 'https://duckduckgo.com/?q=javascript%3Aalert(1)'],
])('typing %j leads to %s', (typed, url) => expect(addressForTyped(typed, engine)).toBe(url));

// These have a scheme with slashes, so they are refused outright and never become a search.
test.each([
  ['file:///etc/passwd', 'must use http or https'],
  ['https://ada:pw@example.com', 'must not contain credentials'],
  ['https://', 'is malformed'],
  [`https://example.com/${'a'.repeat(8_192)}`, 'at most 8192 characters'],
])('an address that no tab may load is refused (%#)', (typed, message) => {
  expect(() => addressForTyped(typed, engine)).toThrow(message);
});

test('one page has many spellings, and a suggested name leaves no folder', () => {
  const others = ['https://a.example/x//#top', 'https://a.example/x?q', ''];
  expect(others.map((other) => samePageUrl('https://a.example/x', other))).toEqual([true, false, false]);
  const names = ['../a:b\n.txt', ' ... ', 'é  x', 'x'.repeat(300), `${'x'.repeat(300)}.pdf`];
  // The limit is 240 characters: 236 of the stem and the 4 of ".pdf".
  const long = 'x'.repeat(236);
  expect(names.map(safeBasename)).toEqual(['_a_b_.txt', 'download', 'é x', `${long}xxxx`, `${long}.pdf`]);
});
