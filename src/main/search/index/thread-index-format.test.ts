/*
 * Checks the binary index format by round trips, handmade bytes and deliberate damage, then the
 * paging and ranking built on its records. The record helper supplies the input for most cases.
 * Only the paging test touches the disk, in a temporary folder that it removes even when an
 * expectation fails.
 */
import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { ThreadIndexRecord } from '../../../lib/types/thread-index.ts';
import { IndexLoads } from './index-loads.ts';
import {
  decodeThreadIndex,
  embeddingBatches,
  encodeThreadIndex,
  rankIndexPage,
  recordsThatFit,
} from './thread-index-format.ts';

/**
 * Takes the dimensions from the last vector, as the decoder does, so that a round trip compares
 * equal.
 */
function record(threadId: string, ...vectors: number[][]): ThreadIndexRecord {
  return {
    threadId,
    dimensions: vectors.at(-1)?.length ?? 0,
    updatedAt: 1_700_000_000_123,
    windows: vectors.map((vector, index) => ({
      contentHash: `${threadId}-${index}`,
      vector: new Float32Array(vector),
    })),
    planned: vectors.length,
    plannedTotal: 9000,
    width: 4000,
  };
}

test('an index comes back from its file as it went in, and files of older versions are read', () => {
  // The umlaut takes two bytes in UTF-8, so a length counted in characters would break the round
  // trip. The second record has no windows at all.
  const records = [record('wände', [1, 0.5], [0.25, -1]), record('empty')];
  const bytes = encodeThreadIndex(records);
  expect(decodeThreadIndex(bytes)).toEqual(records);
  // Reading stops after the number of records in the header, so whatever follows is ignored.
  expect(decodeThreadIndex(Buffer.concat([bytes, Buffer.from('more')]))).toEqual(records);
  // Big-endian throughout: the second float of the first window.
  expect(bytes.includes(Buffer.from([0x3f, 0, 0, 0]))).toBe(true);

  const headOnly = Buffer.concat([
    Buffer.from('TDLS'),
    Buffer.from([0, 0, 0, 3, 0, 0, 0, 1, 0, 0, 0, 1]),
    Buffer.from('t'),
    Buffer.from([0, 0, 0, 1]),
    Buffer.from('h'),
    Buffer.from([0, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0x3f, 0x80, 0, 0]),
  ]);
  expect(decodeThreadIndex(headOnly)).toEqual([
    {
      threadId: 't',
      dimensions: 1,
      updatedAt: 0,
      windows: [{ contentHash: 'h', vector: new Float32Array([1]) }],
      planned: 0,
      plannedTotal: 0,
      width: 0,
    },
  ]);
});

test('of more than a file holds, the newest threads are kept', () => {
  // Deliberately out of order, so that keeping the first ones wouldn't pass for keeping the
  // newest.
  const [old, newest, middle] = [1, 3, 2].map((updatedAt) => ({
    ...record(`wände ${updatedAt}`, [1, 2], [3]),
    updatedAt,
  }));
  const records = [old!, newest!, middle!];
  // Exactly the size of a file with two records; one byte less leaves room for one.
  const limit = encodeThreadIndex([newest!, middle!]).length;
  expect(recordsThatFit(records, limit)).toEqual([newest, middle]);
  expect(recordsThatFit(records, limit - 1)).toEqual([newest]);
  expect(recordsThatFit(records)).toHaveLength(3);
});

test('a damaged file is no index', () => {
  const bytes = encodeThreadIndex([record('t', [1, 2, 3])]);
  const patched = (offset: number, value: number) => {
    const copy = Buffer.from(bytes);
    copy.writeUInt32BE(value, offset);
    return copy;
  };
  // The last 16 bytes are the dimension count in 4 bytes and three floats in 12.
  const dimensionsAt = bytes.length - 16;
  // In turn: a header cut short, a missing last byte, a wrong magic number, an unknown version,
  // four dimensions where only three floats follow, and none.
  for (const damaged of [
    bytes.subarray(0, 11),
    bytes.subarray(0, -1),
    patched(0, 7),
    patched(4, 6),
    patched(dimensionsAt, 4),
    patched(dimensionsAt, 0),
  ])
    expect(decodeThreadIndex(damaged)).toBeNull();
});

test('pages stay small, and a new load ends the one before', async () => {
  // 70 vectors of 1024 floats take 286720 bytes, more than the 262144 a page may hold, so this
  // record gets a page to itself.
  const large = record('large', ...Array.from({ length: 70 }, () => Array.from({ length: 1024 }, () => 1)));
  const small = Array.from({ length: 65 }, (_, index) => record(`s${index}`, [1]));
  const pages = [...embeddingBatches([record('a', [1]), large, ...small])];
  expect(pages.map(({ length }) => length)).toEqual([1, 1, 64, 1]);

  const folder = await mkdtemp(join(tmpdir(), 'index-'));
  try {
    const path = join(folder, 'thread-index.bin');
    await writeFile(path, encodeThreadIndex(small));
    const loads = new IndexLoads();
    const first = await loads.readPage(path);
    // Starting again without a snapshot makes the first one expire, which the next line relies on.
    const second = await loads.readPage(path);
    await expect(loads.readPage(path, first.snapshot ?? '')).rejects.toThrow('Search index load expired');
    const rest = await loads.readPage(path, second.snapshot ?? '');
    expect([...second.records, ...rest.records]).toEqual(small);
    expect(await loads.readPage(path, rest.snapshot ?? '')).toMatchObject({ records: [], snapshot: null });
  } finally {
    await rm(folder, { recursive: true });
  }
});

test('a thread ranks by its closest window, and a distant one is left out', () => {
  // The second window of "near" scores 0.8. "far" reaches about 0.19, just under the minimum of
  // 0.2, and "opposite" stays at 0. The last two don't have the query's two dimensions.
  const records = [
    record('near', [0, 1], [0.8, 0.6]),
    record('nearest', [1, 0]),
    record('far', [0.19, 0.98]),
    record('opposite', [-1, 0]),
    record('other length', [1, 0, 0]),
    record('empty'),
  ];
  const ranked = rankIndexPage(records, new Float32Array([1, 0]), 5);
  expect(ranked.map(({ threadId }) => threadId)).toEqual(['nearest', 'near']);
  expect(ranked[1]?.score).toBeCloseTo(0.8);
  expect(rankIndexPage(records, new Float32Array([1, 0]), 1)).toHaveLength(1);
});
