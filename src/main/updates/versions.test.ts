/*
 * Pins how versions are ordered, which file names yield a version, and when two digests count as
 * equal. The tables are plain data and no test leaves state for another.
 */
import { expect, test } from 'vitest';
import { digestMatches } from './digests.ts';
import { artifactVersion, compareVersions } from './versions.ts';

test.for([
  ['0.5.58', '0.5.58.0', 0],
  ['0.5.10', '0.5.9', 1],
  ['0.5.58-nightly.10', '0.5.58-nightly.9', 1],
  ['0.5.58', '0.5.58-nightly.5', 1],
  ['0.5.59-nightly.1', '0.5.58', 1],
] as const)('%s against %s is %i', ([a, b, order]) => {
  // Both directions are checked, so swapping the arguments must flip the sign. Zero is handled
  // apart because `toEqual` tells `-0` from `0`.
  expect([compareVersions(a, b), compareVersions(b, a)]).toEqual([order, order === 0 ? 0 : -order]);
});

test.for([
  ['reroruv-0.5.71-arm64.zip', '0.5.71'],
  ['reroruv-0.5.71-setup.exe.blockmap', '0.5.71'],
  ['temp-reroruv-0.5.72-nightly.3.AppImage', '0.5.72-nightly.3'],
  ['reroruv.AppImage', null],
  ['update-info.json', null],
  ['other-0.5.71.zip', null],
] as const)('%s is of version %s', ([name, version]) => expect(artifactVersion(name)).toBe(version));

test('a digest is the same in hexadecimal and base64, and an empty one matches nothing', () => {
  const bytes = Buffer.from('ffeeddccbbaa99887766554433221100', 'hex');
  expect(digestMatches(bytes.toString('base64'), ` ${bytes.toString('hex').toUpperCase()}`)).toBe(true);
  expect(digestMatches(bytes.toString('base64url'), bytes.toString('base64'))).toBe(true);
  // Differs from the first argument in one byte, `00` in place of `ff`.
  expect(digestMatches(bytes.toString('hex'), `00${bytes.toString('hex').slice(2)}`)).toBe(false);
  expect(digestMatches('', '')).toBe(false);
});
