/*
 * Runs whole SVG texts through the sanitizer and compares the exact markup that comes back, or the
 * start of the refusal. The accepted cases share one root, so each of them states only the inner
 * markup before and after.
 */
import { expect, test } from 'vitest';
import { sanitizeCustomSvg } from './custom-svg.ts';

const svg = (inner: string, root = 'viewBox="0 0 24 24"') =>
  `<svg xmlns="http://www.w3.org/2000/svg" ${root}>${inner}</svg>`;
/**
 * The opening tag as it is written out: the test's root has no width or height, so both 16s come
 * from the sanitizer. The closing bracket is left off and added in the comparison.
 */
const ROOT = '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 24 24" width="16" height="16"';

test('only plain shapes are left, in the colour of the text around them', () => {
  const cases: [string, string][] = [
    [
      '<script>alert(1)</script><foreignObject><p/></foreignObject><path d="M1 1h2" onclick="x()"/>',
      '<path d="M1 1h2"/>',
    ],
    [
      '<path style="fill: none; stroke : #f00 !important; fill-rule: EvenOdd" d="M0 0"/>',
      '<path d="M0 0" fill="none" stroke="currentColor" fill-rule="evenodd"/>',
    ],
    [
      '<g><!-- nothing --> </g><g fill="url(#a)"><rect x="1.23456" width="2"/></g>',
      '<g fill="currentColor"><rect x="1.234" width="2"/></g>',
    ],
    ['<path d="M4 4a1 1 0 01.123456.5z"/>', '<path d="M4 4a1 1 0 01.123.5z"/>'],
    ['<path d="M0 0&quot;&gt;&lt;script"/>', '<path d="M0 0&quot;&gt;&lt;script"/>'],
  ];
  for (const [inner, cleaned] of cases) expect(sanitizeCustomSvg(svg(inner))).toBe(`${ROOT}>${cleaned}</svg>`);
});

test('what is no icon is refused', () => {
  expect(() => sanitizeCustomSvg('  ')).toThrow('Paste an SVG smaller than 16 KB');
  // 9,000 times two characters makes 18,000 bytes of path data, above the limit of 16,384.
  expect(() => sanitizeCustomSvg(svg(`<path d="${'1 '.repeat(9_000)}"/>`))).toThrow('Paste an SVG smaller than 16 KB');
  // The unclosed g fails in the XML parser, whose own words follow the prefix and are not pinned
  // here.
  expect(() => sanitizeCustomSvg('<svg viewBox="0 0 1 1"><g></svg>')).toThrow('Invalid SVG: ');
  expect(() => sanitizeCustomSvg(svg('', 'width="24"'))).toThrow('SVG must have an <svg> root and a viewBox');
  expect(() => sanitizeCustomSvg('<html viewBox="0 0 1 1"/>')).toThrow('SVG must have an <svg> root and a viewBox');
});
