import { mkdirSync, mkdtempDisposableSync, readFileSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { placeProfile } from './confined-profile.ts';

test('the profile of a confined browser moves to where that may write, and stays where it is for any other', async () => {
  using folder = mkdtempDisposableSync(join(tmpdir(), 'profiles-'));
  // Resolved first, since a temporary folder behind a link would differ from the real paths
  // compared below.
  const home = realpathSync(folder.path);
  const profile = join(home, '.config/app/profile');
  const programs = ['free', 'confined'].map((name) => join(home, name, 'chromium-browser'));
  for (const path of [...programs, join(profile, 'Cookies')]) mkdirSync(dirname(path), { recursive: true });
  const [free = '', confined = ''] = programs;
  writeFileSync(free, '#!/bin/sh\nexec /usr/lib/chromium/chromium "$@"\n', { mode: 0o755 });
  writeFileSync(confined, '#!/bin/sh\nexec /snap/bin/chromium "$@"\n', { mode: 0o755 });
  writeFileSync(join(profile, 'Cookies'), 'kept');
  const placeFor = async (program: string) => {
    // With one folder on the search path, the lookup can find only the script under test.
    await placeProfile(profile, {}, { home, searchPath: dirname(program) });
    return realpathSync(profile);
  };

  expect(await placeFor(free)).toBe(profile);
  const placed = await placeFor(confined);
  expect(placed).toMatch(`${home}/snap/chromium/common/`);
  expect(readFileSync(join(profile, 'Cookies'), 'utf8')).toBe('kept');
  rmSync(join(home, 'snap'), { recursive: true });
  // The link now points nowhere. Its target is made anew, and an existing link is followed before
  // the kind of browser is asked, so both get the same place.
  expect([await placeFor(confined), await placeFor(free)]).toEqual([placed, placed]);
});
