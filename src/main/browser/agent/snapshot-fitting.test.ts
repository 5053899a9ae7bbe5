/*
 * Fits one snapshot to four budgets, each tighter than the last, and checks what is given up at
 * each stage.
 */
import { expect, test } from 'vitest';
import { fitSnapshot } from './snapshot-fitting.ts';

test('a snapshot gives up selectors, then text by shares, then hidden and last rows, and says so', () => {
  const elements = [1, 2, 3, 4].map((at) => ({
    ref: `r${at}`,
    value: '',
    selector: 'p'.repeat(500),
    visible: at !== 2,
  }));
  // Texts of 3,000 and 1,000 and four selectors of 500 make 6,000 characters before any keys:
  // 9,000 holds everything, and 5,000 is met without the selectors.
  const input = { text: 'a'.repeat(3_000), count: 4, elements, frames: [{ text: 'b'.repeat(1_000) }] };
  const before = structuredClone(input);
  const fields = ['selector', 'box'];

  expect(fitSnapshot(input, 9_000)).toEqual({ snapshot: input, omitted: null });
  expect(fitSnapshot(input, 5_000).omitted).toEqual({ fields });
  const { snapshot, omitted } = fitSnapshot(input, 2_000);
  const [own, embedded] = [snapshot, ...snapshot.frames].map(({ text }) => String(text).length);
  expect(JSON.stringify(snapshot).length).toBeLessThanOrEqual(2_000);
  expect(Number(own) / Number(embedded)).toBeCloseTo(3, 1);
  expect(omitted).toEqual({ fields, text: 4_000 - Number(own) - Number(embedded) });
  // No text fits into 70. The hidden r2 goes first, then r4 as the last visible row.
  expect(fitSnapshot(input, 70)).toEqual({
    snapshot: { count: 2, elements: [{ ref: 'r1' }, { ref: 'r3' }], frames: [{}] },
    omitted: { fields, text: 4_000, elements: 2 },
  });
  expect(input).toEqual(before);
});
