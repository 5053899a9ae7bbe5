/*
 * Writes menu entries into a temporary home folder and reads the files back. The steps of the one
 * test build on each other: each call finds the entry that the former one left, with the user's
 * change in it, so their order matters.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { writeMenuEntry } from './menu-entry.ts';

const home = mkdtempSync(join(tmpdir(), 'menu-'));
afterAll(() => rmSync(home, { recursive: true, force: true }));

test('the menu leads to the program that was started last, and keeps what its user changed', async () => {
  const path = join(home, '.local/share/applications/app.desktop');
  const icon = join(home, 'icon.png');
  writeFileSync(icon, 'picture');
  // With an empty PATH no `xdg-mime` is found, so no folder opener is known and the entry gets no
  // MimeType.
  const write = (program: string, PATH = '') =>
    writeMenuEntry({ name: 'App', id: 'app', comment: 'Does things', program, icon }, { home, env: { PATH } });

  await write('/opt/my app/app-1');
  expect(readFileSync(path, 'utf8')).toMatch(
    /^\[Desktop Entry\]\n[^]*Exec="\/opt\/my app\/app-1" %F\n[^]*TryExec=\/opt\/my app\/app-1\n/,
  );
  expect(readFileSync(path, 'utf8')).not.toContain('MimeType');
  expect(readFileSync(join(home, '.local/share/icons/hicolor/128x128/apps/app.png'), 'utf8')).toBe('picture');

  writeFileSync(path, readFileSync(path, 'utf8').replace('Name=App', 'Name=Mine'));
  await write('/opt/my app/app-1');
  expect(readFileSync(path, 'utf8')).toContain('Name=Mine');
  // Where another program opens folders by itself, this one offers to, and doesn't take its place.
  const chosen = join(home, 'chosen');
  // Answers `files.desktop` until the entry has a MimeType line, then `app.desktop`. That change
  // makes `writeMenuEntry` set `files.desktop` as the default again, which the script notes in
  // `chosen`.
  writeFileSync(
    join(home, 'xdg-mime'),
    `#!/bin/sh
[ "$1" = default ] && echo "$2 $3" >${chosen} && exit
while read -r line; do case $line in MimeType=*) echo app.desktop && exit ;; esac; done <${path}
echo files.desktop\n`,
    { mode: 0o755 },
  );
  await write('/opt/my app/app-1', home);
  expect(readFileSync(chosen, 'utf8')).toBe('files.desktop inode/directory\n');
  expect(readFileSync(path, 'utf8')).toMatch(/Name=Mine\n[^]*app-1" %F\n[^]*\nMimeType=inode\/directory;\n$/);
  // Another program file means a wholly new entry, without `Name=Mine`. A percent sign is doubled
  // in Exec, but not in TryExec.
  await write('/opt/100% mine/app-2');
  expect(readFileSync(path, 'utf8')).toMatch(
    /\nExec="env" "\/opt\/100%% mine\/app-2" %F\n[^]*TryExec=\/opt\/100% mine\/app-2\n/,
  );
  // So the home of somebody from a company's directory may be called.
  await write(String.raw`/home/FIRM\ana/$app`);
  // Escaped twice: quoting makes `\\` of the backslash and `\$` of the dollar sign, then each
  // backslash is doubled, which gives four before `ana` and two before `$app`.
  expect(readFileSync(path, 'utf8')).toContain(String.raw`Exec="/home/FIRM\\\\ana/\\$app" %F`);
});
