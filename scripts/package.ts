/*
 * Makes the Linux installable: brings the build up to date, has writeInstallable pack it under the
 * version in package.json, and prints the resulting path and size.
 */
import { readFileSync, statSync } from 'node:fs';
import { buildIfStale } from './build-if-stale.ts';
import { writeInstallable } from './installable.ts';

if (process.platform !== 'linux') {
  console.error('An installable build can only be made on Linux, for Linux.');
  process.exit(1);
}
const { RERORUV_RELEASES_URL: releases, RERORUV_DOWNLOAD_MIRROR_URL: mirror } = process.env;
buildIfStale();
const { version } = JSON.parse(readFileSync('package.json', 'utf8'));
/**
 * An empty variable counts as unset: spreading '' adds no property.
 */
const file = await writeInstallable({
  version,
  folder: 'dist',
  ...(releases && { releases }),
  ...(mirror && { mirror }),
});
console.log(
  `${file}, ${Math.round(statSync(file).size / 1e6)} MB${releases ? '' : ', which does not update itself: RERORUV_RELEASES_URL is not set'}`,
);
