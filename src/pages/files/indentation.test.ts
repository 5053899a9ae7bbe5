/*
 * Checks stepOf on texts that show their step and on texts that leave it to the path.
 */
import { expect, test } from 'vitest';
import { stepOf } from './indentation.ts';

// In the second text, two steps of two spaces outvote one of four.
test.each([
  ['def a():\n    if b:\n        c()\n    d()\n', 'a.py', '    '],
  ['/**\n * Adds.\n */\nfunction a() {\n  return b(\n      c,\n  );\n}\nif (a) {\n  b();\n}\n', 'a.js', '  '],
  ['all: a\n\tcc a.c\n', 'build.txt', '\t'],
  ['all:', 'tools/Makefile', '\t'],
  ['name\tprice\n', 'prices.txt', '  '],
])('a step is what the text goes in by, or what its language wants: %j', (text, path, step) => {
  expect(stepOf(text, path)).toBe(step);
});
