/*
 * Checks that direction marks are spelled out as code points, except that Hebrew text keeps its
 * U+200F.
 */
import { expect, test } from 'vitest';
import { showMarks } from './direction-marks.ts';

test.for([
  ['rm -rf \u202Eatad', 'rm -rf ‹U+202E›atad'],
  ['READ\u2066\u2069ME.md', 'READ‹U+2066›‹U+2069›ME.md'],
  ['1\u200F 2', '1‹U+200F› 2'],
  ['תקציב 2026\u200F.txt', 'תקציב 2026\u200F.txt'],
  ['ملاحظات.md', 'ملاحظات.md'],
])('%j shows as %s', ([text = '', shown]) => expect(showMarks(text)).toBe(shown));
