/*
 * Tests moving folders to the trash and back on a played disk, where the project seems to lie on
 * another file system than the home folder. The real calls do the work, apart from a few that are
 * refused or answered with made-up values. One folder makes the round trip, then a failed removal
 * and a lack of space must leave everything in place.
 */
import * as files from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { bringBack, moveToTrash } from './system-trash.ts';

/**
 * The mock's factory runs before the ordinary code of the module, so the value it shares with the
 * test must be hoisted too.
 */
const room = vi.hoisted(() => ({ freeBytes: 1e12 }));

/** The project lies on a disk of its own, on which only its owner may make a trash. */
vi.mock('node:fs/promises', async (load) => {
  const calls = await load<typeof files>();
  const refuse = (code: string) => Promise.reject(Object.assign(new Error(code), { code }));
  return {
    ...calls,
    // Only a rename that crosses the project's border fails, in either direction, which forces a
    // copy both ways.
    rename: (from: string, to: string) =>
      from.includes('/project/') === to.includes('/project/') ? calls.rename(from, to) : refuse('EXDEV'),
    mkdir: (path: string, options: object) =>
      path.includes('/.Trash-') ? refuse('EACCES') : calls.mkdir(path, options),
    // With blocks of one byte, `freeBytes` is directly the free space.
    statfs: async () => ({ blocks: 1, bavail: room.freeBytes, bsize: 1 }),
    rm: (path: string, options: object) =>
      path.endsWith('/project/held') ? refuse('EACCES') : calls.rm(path, options),
  };
});

test('on a disk without a trash, what is deleted goes to that of the home folder and comes back', async () => {
  await using home = await files.mkdtempDisposable(join(tmpdir(), 'trash-'));
  const project = join(home.path, 'project');
  for (const name of ['docs', 'held']) {
    await files.mkdir(join(project, name), { recursive: true });
    await files.writeFile(join(project, name, 'guide.md'), name);
  }
  await files.symlink('/gone', join(project, 'docs/link'));
  const trash = { env: { HOME: home.path }, platform: 'linux' } as const;

  const place = await moveToTrash(join(project, 'docs'), trash);
  expect(place).toBe(join(home.path, '.local/share/Trash/files/docs'));
  expect(await files.readdir(project)).toEqual(['held']);
  await bringBack(place ?? '', join(project, 'docs'));
  expect(await files.readFile(join(project, 'docs/guide.md'), 'utf8')).toBe('docs');
  expect(await files.readlink(join(project, 'docs/link'))).toBe('/gone');

  // This folder can be copied but not removed, so its copy in the trash has to be taken back.
  await expect(moveToTrash(join(project, 'held'), trash)).rejects.toThrow('EACCES');
  room.freeBytes = 1e6;
  await expect(moveToTrash(join(project, 'docs'), trash)).rejects.toThrow('Not enough disk space to move docs');
  expect(await files.readFile(join(project, 'held/guide.md'), 'utf8')).toBe('held');
  // Neither the returned folder nor the two failed moves leave an entry or a record behind.
  expect(await files.readdir(join(home.path, '.local/share/Trash'), { recursive: true })).toEqual(['files', 'info']);
});
