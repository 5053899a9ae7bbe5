import { lstat, mkdir, mkdtemp, readdir, readFile, realpath, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { Project } from '../../../lib/types/project.ts';
import { ProjectFilesService } from '../project-files-service.ts';

let home: string;
let root: string;
let files: ProjectFilesService;

beforeEach(async () => {
  home = await realpath(await mkdtemp(join(tmpdir(), 'transfer-')));
  root = join(home, 'app');
  await mkdir(join(root, 'docs/inner'), { recursive: true });
  for (const name of ['report.pdf', 'archive.tar.gz', '.env']) await writeFile(join(home, name), name);
  await writeFile(join(root, 'docs/guide.md'), 'guide');
  const projects = [
    { id: 'p', path: root, source: 'local' },
    { id: 'inner', path: join(root, 'docs/inner'), source: 'local' },
  ] as Project[];
  files = new ProjectFilesService({
    projects: { getProject: async (id) => projects.find((each) => each.id === id), listProjects: () => projects },
    scopeRoots: { resolveCompatibilityRoot: async () => null },
    backgroundIo: () => Promise.reject(new Error('nothing is listed here')),
  });
});
afterEach(() => rm(home, { recursive: true }));

test('what is imported gets a free name and replaces nothing', async () => {
  const sources = ['report.pdf', 'archive.tar.gz', '.env'].map((name) => join(home, name));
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
  expect(await files.dropPaths('p', [join(root, 'guide.md')], '')).toMatchObject([
    { entry: { path: 'guide.md' }, movedFrom: 'guide.md' },
  ]);
  await expect(files.dropPaths('p', [join(root, 'docs'), join(root, 'docs/inner')], 'docs/inner')).rejects.toThrow(
    'A folder cannot be moved into itself',
  );
  expect(await readFile(join(root, 'guide.md'), 'utf8')).toBe('guide');
});
