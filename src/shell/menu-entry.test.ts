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
  const write = (program: string) =>
    writeMenuEntry({ name: 'App', id: 'app', comment: 'Does things', program, icon }, { home, env: {} });

  await write('/opt/my app/app-1');
  expect(readFileSync(path, 'utf8')).toMatch(
    /^\[Desktop Entry\]\n[^]*Exec="\/opt\/my app\/app-1"\n[^]*TryExec=\/opt\/my app\/app-1\n/,
  );
  expect(readFileSync(join(home, '.local/share/icons/hicolor/128x128/apps/app.png'), 'utf8')).toBe('picture');

  writeFileSync(path, readFileSync(path, 'utf8').replace('Name=App', 'Name=Mine'));
  await write('/opt/my app/app-1');
  expect(readFileSync(path, 'utf8')).toContain('Name=Mine');
  await write('/opt/my app/app-2');
  expect(readFileSync(path, 'utf8')).toContain('TryExec=/opt/my app/app-2\n');
});
