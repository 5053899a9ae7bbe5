/*
 * Checks where a notice goes when no desktop notification can be shown, which the unset session
 * bus address brings about. Each test puts a fake program on the PATH that writes what it receives
 * to a file, then polls that file, because showDesktopNotice does not wait for the program.
 */
import { mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { showDesktopNotice } from './desktop-notice.ts';

test('a notice that the desktop does not show appears as a message of X, in lines that fit', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'notice-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  writeFileSync(join(folder, 'xmessage'), `#!/bin/sh\nprintf %s "$2" > ${folder}/shown\n`, { mode: 0o755 });
  // The folder comes first, so the fake is found before an installed xmessage.
  vi.stubEnv('PATH', `${folder}:${process.env['PATH']}`);
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', undefined);
  const reason = 'No Chromium browser was found. Install Chromium (with "apt install chromium") or Google Chrome.';
  await showDesktopNotice('Reroruv could not open its window.', reason);
  await expect
    .poll(() => readFileSync(join(folder, 'shown'), 'utf8').split('\n'))
    .toEqual([
      'Reroruv could not open its window.',
      '',
      'No Chromium browser was found. Install Chromium (with "apt install chromium") ',
      'or Google Chrome.',
    ]);
});

test('where there is nothing else to show a notice, the browser does, also while no file can be written', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'notice-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  // The PATH will hold this folder alone, so the tools that are still needed are linked into it.
  for (const name of ['sh', 'mktemp', 'rm', 'cp']) symlinkSync(`/bin/${name}`, join(folder, name));
  // The empty loop leaves the last argument in `page`; cutting off its prefix gives the path of
  // the page to copy.
  const browser = `#!/bin/sh\nfor page; do :; done\ncp "\${page#--app=file://}" ${folder}/shown\n`;
  writeFileSync(join(folder, 'google-chrome'), browser, { mode: 0o755 });
  vi.stubEnv('PATH', folder);
  // This folder is never made, so no temporary file can be created in it.
  vi.stubEnv('TMPDIR', join(folder, 'none'));
  vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', undefined);
  await showDesktopNotice('The disk is full.', 'Free 100% of "it" & start again.');
  await expect
    .poll(() => readFileSync(join(folder, 'shown'), 'utf8'))
    .toBe('\uFEFFThe disk is full.\n\nFree 100% of "it" & start again.');
});
