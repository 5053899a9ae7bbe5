/*
 * Runs `RepositoryService` against real folders and repositories made by the git command, with a
 * logger that drops everything. Each test builds its own temporary folders, so none depends on
 * what another left behind. Between them they cover telling a repository from a plain folder,
 * reading the branch, and the messages for unusable paths.
 */
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { RepositoryService } from './repository-service.ts';

function newFolder(): string {
  // The temporary folder may itself be reached through a link, and the tests compare whole paths,
  // so the real one is needed.
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'repository-')));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  return folder;
}

const silent = { dev: () => {}, info: () => {}, error: () => {} };

test('a folder is told from a repository, and becomes one', async () => {
  const folder = newFolder();
  const service = new RepositoryService(silent);
  expect(await service.preflight(folder)).toMatchObject({ status: 'not_git', projectPath: folder });
  expect(await service.getCurrentBranch(folder)).toBeUndefined();

  expect(await service.initialize(folder)).toEqual({ status: 'git', projectPath: folder, repositoryRoot: folder });
  mkdirSync(join(folder, 'inner'));
  // Spaces around the path are dropped, and a folder inside the repository leads to its root.
  expect(await service.preflight(` ${join(folder, 'inner')} `)).toMatchObject({
    status: 'git',
    repositoryRoot: folder,
  });

  // The identity comes with the command, so the commit works on a machine where git has no user
  // set.
  execFileSync('git', [
    '-C',
    folder,
    '-c',
    'user.name=a',
    '-c',
    'user.email=a@b',
    'commit',
    '-q',
    '--allow-empty',
    '-m',
    'first',
  ]);
  execFileSync('git', ['-C', folder, 'checkout', '-q', '-b', 'feature/one']);
  expect([await service.getCurrentBranch(folder), await service.getRemoteOrigin(folder)]).toEqual([
    'feature/one',
    undefined,
  ]);

  const bare = newFolder();
  execFileSync('git', ['init', '-q', '--bare', bare]);
  expect(await service.preflight(bare)).toMatchObject({ status: 'git', isBare: true });
});

test('the branch of a checkout is known without git', async () => {
  const folder = newFolder();
  const git = (...args: string[]) =>
    execFileSync('git', ['-C', folder, '-c', 'user.name=a', '-c', 'user.email=a@b', ...args], { stdio: 'ignore' });
  git('init', '-b', 'trunk');
  git('commit', '--allow-empty', '-m', 'first');
  git('worktree', 'add', '-b', 'feature/one', 'linked');
  git('worktree', 'add', '--detach', 'loose');
  mkdirSync(join(folder, 'inner'));
  // The link lies outside the repository, so looking upwards from its own path finds nothing: only
  // its target leads to `trunk`.
  const link = join(newFolder(), 'link');
  symlinkSync(join(folder, 'inner'), link);
  // From here on git can't be found by name, so this has to follow the commands that build the
  // repository.
  vi.stubEnv('PATH', '');
  onTestFinished(() => void vi.unstubAllEnvs());
  const service = new RepositoryService(silent);
  // A folder inside takes the branch of the checkout around it, a linked worktree has its own, and
  // a detached one answers `HEAD`.
  expect(
    await Promise.all(['', 'inner', 'linked', 'loose'].map((place) => service.getCurrentBranch(join(folder, place)))),
  ).toEqual(['trunk', 'trunk', 'feature/one', 'HEAD']);
  expect(await service.getCurrentBranch(link)).toBe('trunk');
});

test('what is no folder is refused by name', async () => {
  const file = join(newFolder(), 'file');
  writeFileSync(file, '');
  const service = new RepositoryService(silent);
  await expect(service.preflight('  ')).rejects.toThrow('Project path is required');
  // Only `file` was written, so the same path with an added `s` is missing.
  await expect(service.preflight(`${file}s`)).rejects.toThrow(`Project directory does not exist: ${file}s`);
  await expect(service.preflight(file)).rejects.toThrow(`Project path is not a directory: ${file}`);
});
