/*
 * Pins down how a tab's stack is cut to a window around its active entry, and how a stored
 * snapshot is read when parts of it are damaged.
 */
import { expect, test } from 'vitest';
import { boundedBrowserTabHistory, parseBrowserTabHistorySnapshot } from './tab-history-records.ts';

const entries = (count: number) =>
  Array.from({ length: count }, (_, at) => ({ url: `https://a.example/${at}`, title: String(at), pageState: 'kept' }));

// Near the start, the window begins at 0 and the index stays 10; in the middle, 30 entries precede
// the active one; near the end, the window stops at entry 40, which leaves index 50.
test.each([
  [10, '0', 10],
  [50, '20', 30],
  [90, '40', 50],
])('of 100 entries with number %i active, 60 around it are kept', (active, first, index) => {
  const bounded = boundedBrowserTabHistory(entries(100), active);
  expect([bounded?.entries.length, bounded?.entries[0]?.title, bounded?.index]).toEqual([60, first, index]);
  expect(bounded?.entries.filter(({ pageState }) => pageState)).toMatchObject([{ title: String(active) }]);
});

test('what no tab may load is dropped, and a damaged file loses only what is damaged or oldest', () => {
  expect(boundedBrowserTabHistory([{ url: 'about:blank' }, { url: 'javascript:1' }], 0)).toBeNull();
  // The active entry itself is dropped here, so the last of the two remaining becomes active.
  expect(boundedBrowserTabHistory([{ url: 'file:///a' }, ...entries(2)], 0)?.index).toBe(1);
  const record = { projectId: 'shop', threadId: '', entries: entries(5), index: 99 };
  const many = Array.from({ length: 250 }, (_, at) => [`tab-${at}`, { ...record, updatedAt: at + 1 }]);
  const records = {
    ...Object.fromEntries(many),
    undated: { ...record, index: 2.5 },
    ownerless: { ...record, projectId: '' },
    broken: 7,
  };
  const parsed = parseBrowserTabHistorySnapshot({ records });
  expect([parsed.length, parsed[0]?.[0], parsed[1]?.[0], parsed.at(-1)?.[0]]).toEqual([
    200,
    'undated',
    'tab-249',
    'tab-51',
  ]);
  // Index 99 is clamped to the last of five entries, and 2.5, not being whole, falls back to it
  // too.
  expect(new Set(parsed.map(([, { index }]) => index))).toEqual(new Set([4]));
});
