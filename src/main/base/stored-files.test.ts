/*
 * Runs the writers, `readJson` and the clean-up of abandoned temporary files on a real folder that
 * is made anew before each test and erased after it. Exact folder listings show that neither a
 * finished nor a failed write leaves its temporary file behind.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { removeAbandonedWrites } from './abandoned-writes.ts';
import { atomicWrite, atomicWriteDurable, atomicWriteSync, readJson, temporaryBeside } from './stored-files.ts';

let root: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'files-'));
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

test('a write replaces the whole file or changes nothing', async () => {
  const path = join(root, 'a.json');
  writeFileSync(path, 'old', { mode: 0o644 });
  await atomicWrite(path, '{"a":1}');
  // The mode comes from the temporary file that is renamed into place, so the 0o644 of the
  // replaced file is gone.
  expect([readFileSync(path, 'utf8'), statSync(path).mode & 0o777]).toEqual(['{"a":1}', 0o600]);
  await atomicWriteDurable(path, '{"a":2}');
  expect(await readJson(path)).toEqual({ a: 2 });
  atomicWriteSync(path, '{"a":3}', true);
  expect(await readJson(path)).toEqual({ a: 3 });
  mkdirSync(join(root, 'folder/full'), { recursive: true });
  await expect(atomicWrite(join(root, 'folder'), 'x')).rejects.toThrow('EISDIR');
  await expect(atomicWrite(join(root, 'missing/a'), 'x')).rejects.toThrow('ENOENT');
  expect(readdirSync(root)).toEqual(['a.json', 'folder']);

  expect(await readJson(join(root, 'none.json'))).toBeNull();
  // An empty file is not a missing one: it fails to parse and is reported as corrupt instead of
  // giving null.
  writeFileSync(path, '');
  await expect(readJson(path)).rejects.toThrow(`Corrupt JSON file "${path}": `);
});

test('what a killed process was writing is removed, and nothing that a living one writes', async () => {
  const folder = join(root, 'drivers/claude-code/sessions');
  mkdirSync(folder, { recursive: true });
  const living = temporaryBeside(join(folder, 'a.json'));
  // Only the process id in the name differs, and this one is higher than Linux hands out.
  const dead = living.replace(`.${process.pid}.`, '.99999999.');
  // `.mine.tmp` has the ending but no process id, so it must stay.
  for (const path of [living, dead, join(folder, 'a.json'), join(folder, '.mine.tmp')]) writeFileSync(path, '');
  await removeAbandonedWrites(root, ['.', 'drivers/*/sessions']);
  expect(readdirSync(folder).sort()).toEqual([basename(living), '.mine.tmp', 'a.json']);

  // In a folder of the user's, with the first write to it.
  const project = join(root, 'project');
  mkdirSync(project);
  writeFileSync(join(project, basename(dead)), '');
  await atomicWrite(join(project, 'a.txt'), 'new');
  // `temporaryBeside` starts the clean-up without waiting for it, so the dead file may outlast the
  // write for a moment.
  await vi.waitFor(() => expect(readdirSync(project)).toEqual(['a.txt']));
});
