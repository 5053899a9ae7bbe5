import { mkdirSync, mkdtempDisposableSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join, relative } from 'node:path';
import { expect, test } from 'vitest';
import { lookBelow } from './look-below.ts';

test('a folder of very many files is looked through like any other', async () => {
  using top = mkdtempDisposableSync(join(tmpdir(), 'below-'));
  for (const folder of ['data/inner', 'data/node_modules']) mkdirSync(join(top.path, folder), { recursive: true });
  // Long names make a folder large as many files do.
  for (let file = 0; file < 3_000; file += 1) writeFileSync(join(top.path, 'data', `${file}`.padEnd(250, '-')), '');
  const seen: [string, number][] = [];
  await lookBelow(top.path, (folder, entries) => seen.push([relative(top.path, folder), entries.length]) > 0);
  expect(seen).toEqual([
    ['', 1],
    ['data', 3_002],
    ['data/inner', 0],
  ]);
});
