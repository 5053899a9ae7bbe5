/*
 * Checks that a damaged path is kept while the follower answers false, is passed on in the order
 * found once it answers true, and is not told twice.
 */
import { expect, test } from 'vitest';
import { followDamagedFiles, reportDamagedFile, tellOfDamagedFiles } from './damaged-files.ts';

test('a damaged file is told of once, as soon as somebody can hear it', () => {
  const told: string[] = [];
  let hasWindow = false;
  reportDamagedFile('early');
  followDamagedFiles((path) => hasWindow && told.push(path) > 0);
  reportDamagedFile('behind a closed window');
  expect(told).toEqual([]);
  hasWindow = true;
  tellOfDamagedFiles();
  reportDamagedFile('early');
  tellOfDamagedFiles();
  expect(told).toEqual(['early', 'behind a closed window']);
});
