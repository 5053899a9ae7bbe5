/*
 * Checks what setLoginItem writes and removes on Linux, macOS and Windows, with the platform
 * passed in so that each case runs on one machine. The tests share a temporary folder as the home
 * directory.
 */
import { appendFileSync, chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { setLoginItem } from './login-item.ts';

const home = mkdtempSync(join(tmpdir(), 'login-item-'));
afterAll(() => rmSync(home, { recursive: true, force: true }));
/**
 * The space, the dollar sign and the percent sign each need different treatment in the formats
 * below.
 */
const item = { name: 'App', id: 'org.example.app', command: ['/opt/my $app/app', '100%'] };

// In a desktop entry, Exec quotes the dollar sign with a backslash that is itself doubled, and
// writes a percent sign twice; TryExec takes the plain path.
test.each([
  [
    'linux',
    '.config/autostart/org.example.app.desktop',
    String.raw`Exec="/opt/my \\$app/app" "100%%"` + '\nTerminal=false\nTryExec=/opt/my $app/app\n',
  ],
  [
    'darwin',
    'Library/LaunchAgents/org.example.app.plist',
    '<array><string>/opt/my $app/app</string><string>100%</string></array>',
  ],
] as const)('on %s', async (platform, file, line) => {
  const options = { home, env: {}, platform };
  await setLoginItem(item, true, options);
  expect(readFileSync(join(home, file), 'utf8')).toContain(line);
  await setLoginItem(item, false, options);
  // Removing an entry that is already gone must not fail.
  await setLoginItem(item, false, options);
  expect(existsSync(join(home, file))).toBe(false);
});

test.each(['Hidden=true', 'X-GNOME-Autostart-enabled=false'])(
  'what says %s stays off until it is asked for',
  async (line) => {
    const options = { home, env: {}, platform: 'linux' } as const;
    const path = join(home, '.config/autostart/org.example.app.desktop');
    await setLoginItem(item, true, options);
    appendFileSync(path, `${line}\n`);
    // With isNews false, an entry that was switched off is left as it is; the call without it
    // writes the entry anew.
    await setLoginItem(item, true, { ...options, isNews: false });
    expect(readFileSync(path, 'utf8')).toContain(line);
    await setLoginItem(item, true, options);
    expect(readFileSync(path, 'utf8')).not.toContain(line);
    // Some lists remove it.
    rmSync(path);
    expect(await setLoginItem(item, true, { ...options, isNews: false })).toBe(false);
    expect(existsSync(path)).toBe(false);
  },
);

test('on Windows', async () => {
  writeFileSync(join(home, 'reg'), `#!/bin/sh\nprintf '%s|' "$@" >> ${home}/calls\n[ "$1" = add ]\n`);
  chmodSync(join(home, 'reg'), 0o700);
  for (const enabled of [true, false])
    await setLoginItem(item, enabled, { home, env: { PATH: home }, platform: 'win32' });
  const key = String.raw`HKCU\Software\Microsoft\Windows\CurrentVersion\Run`;
  expect(readFileSync(join(home, 'calls'), 'utf8')).toBe(
    `add|${key}|/v|App|/t|REG_SZ|/d|"/opt/my $app/app" "100%"|/f|delete|${key}|/v|App|/f|`,
  );
});
