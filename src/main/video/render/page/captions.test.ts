/*
 * Checks the order of caption words by drawing into a fake context that records where each word
 * lands, then reading the words by rising x.
 */
import { expect, test } from 'vitest';
import { validateVideoStudio } from '../../../../lib/video/studio-document.ts';
import { drawCaptions } from './captions.ts';

/** The words as they stand on the picture, from the left. */
function drawn(text: string): string {
  // Only x is kept, so the captions tested must fit on one line.
  const words: [x: number, text: string][] = [];
  let x = 0;
  const context = {
    save() {},
    restore() {},
    fillRect() {},
    translate(by: number) {
      x = by;
    },
    // What ends a word stands behind it as that is read.
    fillText(word: string) {
      // For a right-to-left word the closing mark moves to the front, as it would appear on the
      // picture.
      words.push([x, context.direction === 'rtl' ? word.replace(/(.*)([.,!])$/, '$2$1') : word]);
    },
    // Ten units for each character, so "Made" is 40 wide.
    measureText: (word: string) => ({ width: word.length * 10 }),
  } as unknown as CanvasRenderingContext2D;
  const studio = validateVideoStudio({ captions: [{ text, start: 0, end: 1 }] });
  drawCaptions(context, studio, 0.5, 1_920, 1_080);
  return words
    .toSorted(([one], [other]) => one - other)
    .map(([, word]) => word)
    .join(' ');
}

test('the words of a caption stand in the order in which its language is read', () => {
  expect(drawn('Made in 3 days')).toBe('Made in 3 days');
  expect(drawn('שלום, לכולם!')).toBe('!לכולם ,שלום');
  expect(drawn('هذا New York 2027 اليوم')).toBe('اليوم New York 2027 هذا');
  expect(drawn('The word שלום לכולם means')).toBe('The word לכולם שלום means');
});
