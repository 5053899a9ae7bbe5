/*
 * Runs three exports over one temporary folder, two of them failing, and checks that only the one
 * that failed after `appEnds` is told at the next start.
 */
import { mkdtempDisposableSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { ExportsUnderWay } from './exports-under-way.ts';

it('tells the next start of an export that the end of the app stopped, and of no other', async () => {
  using folder = mkdtempDisposableSync(join(tmpdir(), 'exports-'));
  const exports = new ExportsUnderWay(folder.path);
  const stopped = () => Promise.reject(new Error('Video job cancelled'));
  await expect(exports.during('stopped by its user', stopped)).rejects.toThrow();
  exports.appEnds();
  await exports.during('done in time', async () => {});
  await expect(exports.during('tour', stopped)).rejects.toThrow();
  // A fresh instance reads the same folder, and `() => false` counts this still running process as
  // gone.
  const next = new ExportsUnderWay(folder.path);
  expect([await next.takeCutOff(() => false), await next.takeCutOff(() => false)]).toEqual([['tour'], []]);
});
