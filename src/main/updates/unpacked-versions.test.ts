/*
 * Checks on real temporary folders that the versions beside the given one are removed only under a
 * path ending in `reroruv/unpacked`; in a folder such as `Apps` both stay.
 */
import { mkdirSync, mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { removeOtherUnpackedVersions } from './unpacked-versions.ts';

test.each([
  ['reroruv/unpacked', ['0.1.1-new']],
  ['Apps', ['0.1.0-old', '0.1.1-new']],
])('of what lies beside the program in %s, %j stays', async (place, left) => {
  const home = mkdtempSync(join(tmpdir(), 'reroruv-unpacked-'));
  onTestFinished(() => rmSync(home, { recursive: true }));
  const store = join(home, place);
  for (const name of ['0.1.0-old', '0.1.1-new']) mkdirSync(join(store, name), { recursive: true });
  await removeOtherUnpackedVersions(join(store, '0.1.1-new'));
  expect(readdirSync(store)).toEqual(left);
});
