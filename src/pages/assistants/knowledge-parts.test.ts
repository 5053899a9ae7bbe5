/*
 * Pins down how instructions are split into titled parts.
 */
import { expect, test } from 'vitest';
import { knowledgeParts } from './knowledge-parts.ts';

test('instructions are cut at their large headings, and never within code', () => {
  // The four backticks carry a word after them, so they don't close the fence, and the next line
  // is still code.
  const code = '```sh\n# no heading\n````text\n## none either\n```';
  expect(knowledgeParts(`Brief.\n\n## Manner ##\nKind.\n### Tone\nCalm.\n# Work\n${code}\n## Empty`)).toEqual([
    { title: '', text: 'Brief.' },
    { title: 'Manner', text: 'Kind.\n### Tone\nCalm.' },
    { title: 'Work', text: code },
    { title: 'Empty', text: '' },
  ]);
  expect(knowledgeParts('\n')).toEqual([]);
});
