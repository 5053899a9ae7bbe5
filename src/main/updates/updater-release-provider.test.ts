/*
 * Checks which release is offered while 2.0.0 lies in the cache: an older published one takes its
 * place, an empty release list surfaces as an error, and a failed lookup leaves 2.0.0 standing.
 */
import { expect, test } from 'vitest';
import { NothingPublishedError } from './github-releases.ts';
import { UpdaterReleaseProvider } from './updater-release-provider.ts';

const release = (version: string) => ({ version, files: [], path: '', sha512: '', releaseName: null, releaseDate: '' });

test.each([
  ['withdrawn since', async () => release('1.0.0'), '1.0.0'],
  [
    'the only one, and withdrawn',
    () => Promise.reject(new NothingPublishedError()),
    'No release has been published yet',
  ],
  ['what nobody can be asked about', () => Promise.reject(new Error('offline')), '2.0.0'],
])('a release that lies loaded and is %s', async (_case, newestStable, expected) => {
  const releases = { newestStable, newestNightly: () => Promise.reject(new Error('offline')) };
  const provider = new UpdaterReleaseProvider({ releases, cached: async () => release('2.0.0') });
  // Both outcomes become a string, so one expectation covers versions and error messages.
  const answer = provider.getLatestVersion(false).then(
    ({ version }) => version,
    ({ message }: Error) => message,
  );
  expect(await answer).toBe(expected);
});
