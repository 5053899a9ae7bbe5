/*
 * Checks with real folders and links that relative paths stay below the configuration root, that
 * the environment moves the root only where allowed, and that names of projects and worktrees are
 * vetted. Each test gets a fresh folder with an empty `root` in it, so that whatever lies beside
 * `root` can serve as the outside.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  chooseConfigRoot,
  getProjectPath,
  getScopeRootPath,
  resolveWithinRoot,
  validateScopeDirectoryName,
} from './config-root.ts';

let folder: string;
let root: string;
beforeEach(() => {
  // The system's temporary folder may itself lie behind a link, and results with links followed
  // would then differ from the expected paths.
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'files-')));
  root = join(folder, 'root');
  mkdirSync(root);
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true, force: true });
});

// `C:x` is not absolute even by the rules of Windows, so only the test for a drive letter catches
// it.
test.each([
  ['/etc/passwd', 'must be relative'],
  ['C:\\x', 'must be relative'],
  ['C:x', 'must be relative'],
  ['a/../b', 'parent traversal'],
  ['a\\..\\b', 'parent traversal'],
  ['out/x', 'follows a symlink outside'],
  ['dangling/x', 'follows a symlink outside'],
  ['sibling', 'follows a symlink outside'],
])('the path %s is refused', (path, message) => {
  mkdirSync(join(folder, 'root-2'));
  symlinkSync(folder, join(root, 'out'));
  symlinkSync(join(folder, 'nowhere'), join(root, 'dangling'));
  // `root-2` begins with the whole text of `root`, so a comparison by plain prefix would take it
  // for inside.
  symlinkSync(join(folder, 'root-2'), join(root, 'sibling'));
  expect(() => resolveWithinRoot(root, path)).toThrow(message);
});

test('links inside the root and missing parts resolve', () => {
  mkdirSync(join(root, 'real'));
  symlinkSync('real', join(root, 'alias'));
  // The empty path means the root itself, a link inside comes back unresolved, and `a..b` has its
  // dots within a name and not as a segment.
  expect(['', 'alias/x', 'new/deep/file', 'a..b'].map((path) => resolveWithinRoot(root, path))).toEqual([
    root,
    join(root, 'alias/x'),
    join(root, 'new/deep/file'),
    join(root, 'a..b'),
  ]);
  expect(resolveWithinRoot(join(folder, 'missing'), 'x')).toBe(join(folder, 'missing/x'));
});

test('only development launches and the packaged check may move the root', () => {
  const usual = join(homedir(), '.config/hollowmere/reroruv');
  const choose = (value: string | undefined, unpackaged: boolean, smoke = '') =>
    chooseConfigRoot({ RERORUV_CONFIG_ROOT: value, RERORUV_SMOKE_OUTPUT: smoke }, unpackaged);
  expect([
    choose(undefined, true),
    choose(root, true),
    choose(root, false),
    choose(root, false, '/proof'),
    choose('relative', true),
  ]).toEqual([
    { root: usual },
    { root, redirect: 'followed' },
    { root: usual, redirect: 'ignored' },
    { root, redirect: 'followed' },
    { root: usual, redirect: 'ignored' },
  ]);
});

test('folders of projects and their worktrees are spelled with links followed', () => {
  symlinkSync(root, join(folder, 'link'));
  vi.stubEnv('RERORUV_CONFIG_ROOT', join(folder, 'link'));
  // The nearest folder that exists is `link`: it resolves to `root`, and the missing
  // `projects/p1/scope/feature` is appended.
  expect(getScopeRootPath('p1', 'feature')).toBe(join(root, 'projects/p1/scope/feature'));
  for (const id of ['..', '.git', 'a/b', '']) expect(() => getProjectPath(id)).toThrow('not a project id');
  // A name may have 128 characters, one at the start and up to 127 more, so 129 is the first
  // length refused.
  for (const name of ['a'.repeat(129), 'a/b', '..', '', '/a']) {
    expect(() => validateScopeDirectoryName(name)).toThrow(`Managed scope directory name is not path-safe: "${name}"`);
  }
});
