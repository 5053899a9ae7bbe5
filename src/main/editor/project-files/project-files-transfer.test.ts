/*
 * Runs ProjectFilesService on real temporary folders, so names, contents and refusals are read
 * back from the disk. Calls to node:fs/promises go through a played disk, whose shared `disk`
 * object can take away hard links or run a hook during a copy. Before each test a project, a
 * second one inside it and a third in a separate folder are set up; afterwards the switches are
 * reset and the folders removed. Checks that need two file systems are skipped where the machine
 * offers no second one.
 */
import {
  appendFile,
  lstat,
  mkdir,
  mkdtemp,
  readdir,
  readFile,
  realpath,
  rm,
  symlink,
  writeFile,
} from 'node:fs/promises';
import { existsSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Project } from '../../../lib/types/project.ts';
import { disk } from '../../../../test/support/disk-without-links.ts';
import { ProjectFilesService } from '../project-files-service.ts';

vi.mock('node:fs/promises', async (load) =>
  (await import('../../../../test/support/disk-without-links.ts')).playedDisk(load),
);

/**
 * On Linux this is commonly a file system in memory, apart from that of the temporary folder, so a
 * rename between them fails with EXDEV and the copying branch of a move runs.
 */
const OTHER_DISK = existsSync('/dev/shm') ? '/dev/shm' : undefined;

let home: string;
let root: string;
let files: ProjectFilesService;
let elsewhere: string;

beforeEach(async () => {
  // The temporary folder may itself be reached through a link. The service compares real paths, so
  // the expected ones must be real as well.
  home = await realpath(await mkdtemp(join(tmpdir(), 'transfer-')));
  root = join(home, 'app');
  await mkdir(join(root, 'docs/inner'), { recursive: true });
  for (const name of ['report.pdf', 'archive.tar.gz', '.env']) await writeFile(join(home, name), name);
  await writeFile(join(root, 'docs/guide.md'), 'guide');
  // Without a second file system this folder lies in `home` and goes with it, hence `force` in the
  // cleanup.
  elsewhere = await realpath(await mkdtemp(join(OTHER_DISK ?? home, 'disk-')));
  const projects = [
    { id: 'elsewhere', path: elsewhere, source: 'local' },
    { id: 'p', path: root, source: 'local' },
    { id: 'inner', path: join(root, 'docs/inner'), source: 'local' },
  ] as Project[];
  files = new ProjectFilesService({
    projects: { getProject: async (id) => projects.find((each) => each.id === id), listProjects: () => projects },
    scopeRoots: { resolveCompatibilityRoot: async () => null },
    backgroundIo: () => Promise.reject(new Error('nothing is listed here')),
  });
});
afterEach(async () => {
  disk.hasHardLinks = true;
  disk.copied = undefined;
  await rm(home, { recursive: true });
  await rm(elsewhere, { recursive: true, force: true });
});

test('what is imported gets a free name and replaces nothing', async () => {
  const sources = ['report.pdf', 'archive.tar.gz', '.env'].map((name) => join(home, name));
  // The broken link holds the name report.pdf, so the two imports become (1) and (2). The number
  // goes before the last dot, and the leading dot of .env starts no extension.
  await symlink('nowhere', join(root, 'report.pdf'));
  await files.importPaths('p', [...sources, ...sources], '');
  expect((await readdir(root)).toSorted()).toEqual([
    '.env',
    '.env (1)',
    'archive.tar (1).gz',
    'archive.tar.gz',
    'docs',
    'report (1).pdf',
    'report (2).pdf',
    'report.pdf',
  ]);
  await expect(files.importPaths('p', [root], 'docs')).rejects.toThrow('A folder cannot be imported into itself');
  await expect(files.importPaths('p', [join(root, 'report.pdf')], 'docs')).rejects.toThrow(
    'Symbolic links cannot be imported',
  );
});

test('a paste keeps the name, refuses a clash and never feeds on itself', async () => {
  expect(await files.pasteEntry('p', 'docs/guide.md', 'p', '', 'copy')).toEqual({
    name: 'guide.md',
    path: 'guide.md',
    kind: 'file',
  });
  await expect(files.pasteEntry('p', 'guide.md', 'p', 'docs', 'move')).rejects.toThrow(
    'A file or directory named "guide.md" already exists',
  );
  await expect(files.pasteEntry('p', 'docs', 'p', 'docs/inner', 'copy')).rejects.toThrow(
    'A folder cannot be pasted into itself',
  );
  // The inner project lies in the folder that is copied.
  await expect(files.pasteEntry('p', 'docs', 'inner', '', 'copy')).rejects.toThrow(
    'A folder cannot be pasted into itself',
  );
  // The path in the answer is relative to the receiving project, though on disk the file is now
  // docs/inner/guide.md.
  expect(await files.pasteEntry('p', 'guide.md', 'inner', '', 'move')).toMatchObject({ path: 'guide.md' });
  expect((await readdir(root)).toSorted()).toEqual(['docs']);
  await symlink('guide.md', join(root, 'docs/link'));
  await expect(files.pasteEntry('p', 'docs', 'p', '', 'copy')).rejects.toThrow('already exists');
});

test('dropped entries of the tree move, others are copied', async () => {
  expect(await files.dropPaths('p', [join(root, 'docs/guide.md'), join(home, '.env')], '')).toEqual([
    { entry: { name: 'guide.md', path: 'guide.md', kind: 'file' }, movedFrom: 'docs/guide.md' },
    { entry: { name: '.env', path: '.env', kind: 'file' } },
  ]);
  expect((await lstat(join(home, '.env'))).isFile()).toBe(true);
  // An entry dropped where it already lies is answered as moved from its own path, not refused as
  // a clash with itself.
  expect(await files.dropPaths('p', [join(root, 'guide.md')], '')).toMatchObject([
    { entry: { path: 'guide.md' }, movedFrom: 'guide.md' },
  ]);
  await expect(files.dropPaths('p', [join(root, 'docs'), join(root, 'docs/inner')], 'docs/inner')).rejects.toThrow(
    'A folder cannot be moved into itself',
  );
  expect(await readFile(join(root, 'guide.md'), 'utf8')).toBe('guide');
});

test('a folder is copied without the links in it, and no move loses them', async () => {
  await symlink('guide.md', join(root, 'docs/inner/link'));
  const copy = { name: 'docs', path: 'docs', kind: 'directory', withoutLinks: ['inner/link'] };
  // On one disk a rename would carry the link along and succeed. Across disks the folder must be
  // copied, which stops at the link and clears the half-made target.
  if (OTHER_DISK) {
    await expect(files.pasteEntry('p', 'docs', 'elsewhere', '', 'move')).rejects.toThrow('links cannot be copied');
    expect(await readdir(elsewhere)).toEqual([]);
  }
  expect(await files.pasteEntry('p', 'docs', 'elsewhere', '', 'copy')).toEqual(copy);
  expect(await readdir(join(elsewhere, 'docs'), { recursive: true })).toEqual(['guide.md', 'inner']);
  expect(await files.importPaths('p', [join(root, 'docs')], '')).toEqual([
    { ...copy, name: 'docs (1)', path: 'docs (1)' },
  ]);
  await files.pasteEntry('p', 'docs/guide.md', 'elsewhere', '', 'move');
  expect([await readdir(join(root, 'docs')), await readFile(join(elsewhere, 'guide.md'), 'utf8')]).toEqual([
    ['inner'],
    'guide',
  ]);
});

test.runIf(OTHER_DISK)('what is written while something moves to another disk is not lost', async () => {
  // Plays a program that writes while the copy runs: it lengthens the copied file and adds one
  // that the folder's listing, read before, does not hold.
  disk.copied = async (source) => {
    await appendFile(source, ', continued');
    await writeFile(join(root, 'docs/new.md'), 'new');
  };
  await expect(files.pasteEntry('p', 'docs/guide.md', 'elsewhere', '', 'move')).rejects.toThrow('stays where it was');
  expect(await readdir(elsewhere)).toEqual([]);
  // Removed so that guide.md is again the sole file to copy; the hook writes new.md anew during
  // the next move.
  await rm(join(root, 'docs/new.md'));
  expect(await files.pasteEntry('p', 'docs', 'elsewhere', '', 'move')).toMatchObject({
    stayed: ['guide.md', 'new.md'],
  });
  expect(await readdir(join(root, 'docs'))).toEqual(['guide.md', 'new.md']);
  disk.copied = undefined;
  // With no hook nothing changes during the copy, so the two files that stayed now go as well.
  // They land in a docs folder within the docs of the earlier move.
  await files.pasteEntry('p', 'docs', 'elsewhere', 'docs', 'move');
  expect([await readdir(root), await readdir(join(elsewhere, 'docs/docs'))]).toEqual([[], ['guide.md', 'new.md']]);
});

test('a disk without hard links takes files, too, and loses none', async () => {
  disk.hasHardLinks = false;
  await files.pasteEntry('p', 'docs/guide.md', 'p', '', 'copy');
  await files.renameEntry('p', 'guide.md', 'new.md');
  await files.importPaths('p', [join(home, 'report.pdf')], '');
  expect((await readdir(root)).toSorted()).toEqual(['docs', 'new.md', 'report.pdf']);
  expect(await readFile(join(root, 'new.md'), 'utf8')).toBe('guide');
});
