/*
 * Runs the time zone module in a child process whose `/etc` is a scratch folder, so that
 * `/etc/localtime` can be swapped without touching the computer. The child formats the same moment
 * before and after a swap, then asks for the zone after another, and prints all three answers as
 * JSON.
 */
import { execFileSync, spawnSync } from 'node:child_process';
import { mkdtempSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { expect, test } from 'vitest';

/** With settings of its own, which only that process sees. */
const APART = ['-Urm', 'sh', '-c', 'mount --bind "$1" /etc && shift && exec "$@"', 'sh'];
/**
 * Tries the same mount with `true` as its command. Where `unshare` is absent or may not do this,
 * the status isn't 0 and the test is skipped.
 */
const canBeApart = spawnSync('unshare', [...APART, tmpdir(), 'true']).status === 0;

test.runIf(canBeApart)('a process that runs on goes by the time zone that its computer has now', () => {
  const settings = mkdtempSync(join(tmpdir(), 'zone-'));
  symlinkSync('/usr/share/zoneinfo/Etc/UTC', join(settings, 'localtime'));
  // The loop gives the 10 ms timer up to 5 seconds to notice Tokyo, where hour 0 becomes 9. After
  // the swap to Berlin nothing is awaited, so no timer can run and `currentTimeZone` has to ask
  // anew by itself.
  const script = `
    import { rmSync, symlinkSync } from 'node:fs';
    import { currentTimeZone, followTimeZone } from ${JSON.stringify(fileURLToPath(new URL('time-zone.ts', import.meta.url)))};
    import { formatDateTime } from ${JSON.stringify(fileURLToPath(new URL('../../lib/formats/date-format.ts', import.meta.url)))};
    const before = formatDateTime(0);
    followTimeZone(10);
    rmSync('/etc/localtime');
    symlinkSync('/usr/share/zoneinfo/Asia/Tokyo', '/etc/localtime');
    const since = Date.now();
    while (new Date(0).getHours() === 0 && Date.now() - since < 5_000) await new Promise((pass) => setTimeout(pass, 10));
    const after = formatDateTime(0);
    rmSync('/etc/localtime');
    symlinkSync('/usr/share/zoneinfo/Europe/Berlin', '/etc/localtime');
    console.log(JSON.stringify([before, after, currentTimeZone()]));`;
  // With `TZ` set, `followTimeZone` would return at once and follow nothing.
  const { TZ: _zone, ...env } = process.env;
  const answer = execFileSync('unshare', [...APART, settings, process.execPath, '--input-type=module', '-e', script], {
    env,
    encoding: 'utf8',
  });
  rmSync(settings, { recursive: true });
  // Some runtimes put a narrow no-break space before AM and PM.
  expect(JSON.parse(answer.replaceAll('\u202f', ' '))).toEqual([
    'Jan 1, 1970, 12:00 AM',
    'Jan 1, 1970, 9:00 AM',
    'Europe/Berlin',
  ]);
});
