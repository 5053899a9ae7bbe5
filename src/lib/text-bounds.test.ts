/*
 * Checks that cuts by length or by bytes keep characters whole, at the start and at the end of a
 * text.
 */
import { expect, test } from 'vitest';
import { cutText, cutUtf8, lastText } from './text-bounds.ts';

test('a text ends between characters as people see them', () => {
  // One visible character of 11 UTF-16 units, so a limit of 7 falls inside it and leaves only
  // `ab`.
  const family = '👨‍👩‍👧‍👦';
  expect([cutText(`ab${family}cd`, 7), cutText(`ab${family}cd`, 2 + family.length)]).toEqual(['ab', `ab${family}`]);
  expect([cutText('cafe\u0301s', 4), cutText('สวัสดีครับ', 2), cutText('🇯🇵🇫🇷', 6)]).toEqual(['caf', 'ส', '🇯🇵']);
  // One that fits nowhere still leaves something.
  expect(cutText(family, 3)).toBe('👨\u200d');
});

test('cuts never leave half a character', () => {
  const text = 'ab😀cd';
  expect([cutText(text, 6), cutText(text, 3), cutText(text, 4), cutText(text, 4, '…'), cutText(text, 0)]).toEqual([
    text,
    'ab',
    'ab😀',
    'ab…',
    '',
  ]);
  expect([lastText(text, 3), lastText(text, 4), lastText(text, 9)]).toEqual(['cd', '😀cd', text]);
  // The mark counts towards the limit: 5 leaves 3 units, which would halve the emoji, so only `cd`
  // remains.
  expect([lastText(text, 5, '… '), lastText(text, 6, '… ')]).toEqual(['… cd', text]);
  // The emoji takes 4 bytes in UTF-8, so it needs a limit of 6.
  expect([cutUtf8(text, 5), cutUtf8(text, 6), cutUtf8(text, 99), cutUtf8('é', 1)]).toEqual(['ab', 'ab😀', text, '']);
});
