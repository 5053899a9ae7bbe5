/*
 * Compares two versions by the sentences that their permissions yield, not by the permissions
 * themselves.
 */
import { expect, test } from 'vitest';
import { addedPermissionLines } from './permission-words.ts';

test('a newer version is asked about only what it may do beyond the old one', () => {
  const before = ['tabs', 'https://one.example/*', 'https://*.two.example/*'];
  expect(addedPermissionLines(before, before)).toEqual([]);
  expect(addedPermissionLines(before, ['tabs', 'https://one.example/*'])).toEqual([]);
  // All sites share one line, so a third site makes that line new and it names the two known hosts
  // again.
  expect(addedPermissionLines(before, [...before, 'history', 'https://three.example/*'])).toEqual([
    'Read and change the history',
    'Read and change your data on one.example, two.example, three.example',
  ]);
});
