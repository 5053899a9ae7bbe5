/*
 * Checks which words `fileNameIn` takes for a file: a line number falls away, and an address or a
 * method call gives undefined.
 */
import { expect, test } from 'vitest';
import { fileNameIn } from './cited-files.ts';

test.each([
  ['src/a.ts:12-14', 'src/a.ts'],
  ['src/crème brûlée.ts', 'src/crème brûlée.ts'],
  ['データ/集計表(2026年).csv:3', 'データ/集計表(2026年).csv'],
  ['app/[id]/page.tsx', 'app/[id]/page.tsx'],
  ['https://shop.test/a.js', undefined],
  ['list.map(String)', undefined],
])('"%s" may name the file %s', (text, name) => expect(fileNameIn(text)).toBe(name));
