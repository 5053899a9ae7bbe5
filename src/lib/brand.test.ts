/*
 * Checks that a user agent loses the product and headless tokens and ends up with a single Chrome
 * token that carries the major version only.
 */
import { expect, test } from 'vitest';
import { brandUserAgent } from './brand.ts';

// The second row has no Safari token, so Chrome goes last, and its runs of spaces shrink to one.
test.each([
  [
    'Mozilla/5.0 (X11; Linux x86_64) AppleWebKit/537.36 (KHTML, like Gecko) Reroruv/0.5.71 Chrome/138.0.612.3 Safari/537.36',
    '138.0.612.3',
    'Mozilla/5.0 (X11; Linux x86_64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/138.0.0.0 Safari/537.36',
  ],
  ['Mozilla/5.0  HeadlessChrome/156.0.0.0   Chrome/1 Chrome/2', '156', 'Mozilla/5.0 Chrome/156.0.0.0'],
])('the user agent names only the engine and its major version', (userAgent, version, expected) => {
  expect(brandUserAgent(userAgent, version)).toBe(expected);
});
