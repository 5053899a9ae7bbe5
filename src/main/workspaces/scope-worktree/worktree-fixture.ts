/*
 * Builds real git repositories, a database and a worktree service in temporary folders for tests.
 * The repository and its bare remote are made once per test module and copied for each fixture,
 * which saves repeating the git commands. The fixture points the config root at its own folder
 * through an environment variable of the process, so two fixtures must not be in use at once.
 * Disposing of it closes the database, clears the variable and deletes the folder.
 */
import { execFileSync } from 'node:child_process';
import { cpSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll } from 'vitest';
import type { Project } from '../../../lib/types/project.ts';
import type { EnvironmentMode, ScopeTarget, SetupCommandSpec } from '../../../lib/types/scope.ts';
import type { WorktreeProgressEvent } from '../../../lib/types/scope-worktree.ts';
import { Database } from '../../database/database.ts';
import { ScopeManager } from '../../threads/scope-manager.ts';
import { ScopeWorktreeService } from './scope-worktree-service.ts';
import type { ScopeWorktreeOptions } from './scope-worktree-service.ts';

/**
 * The empty path is replaced with the copied repository's in `worktreeFixture`.
 */
export const PROJECT: Project = {
  id: 'p',
  name: 'P',
  path: '',
  source: 'local',
  providerId: '',
  workflowId: 'default',
  threadLimit: 70,
  changeTrackingMode: 'git',
  createdAt: 1,
  updatedAt: 1,
};

/** Tests run many gits, and each may take its time on a busy machine. */
export const GIT_TEST_TIMEOUT = { testTimeout: 300_000 };

/**
 * Throws when git exits with an error. Output is trimmed, so a commit id can be compared directly.
 */
function git(cwd: string, ...args: string[]): string {
  return execFileSync('git', args, { cwd, encoding: 'utf8', stdio: ['ignore', 'pipe', 'pipe'] }).trim();
}

/**
 * Writes the whole file, commits it and returns the new commit's id. Git fails if the text leaves
 * the file unchanged, as there is nothing to commit.
 */
function commit(cwd: string, file: string, text: string): string {
  writeFileSync(join(cwd, file), text);
  git(cwd, 'add', '--', file);
  git(cwd, 'commit', '-qm', `${file}: ${text}`);
  return git(cwd, 'rev-parse', 'HEAD');
}

/** Made once, and copied for each test. */
let template: { folder: string; pullRequestHead: string } | undefined;
// The template outlives the single fixtures, so it goes only after the last test, if one was ever
// made.
afterAll(() => {
  if (template) rmSync(template.folder, { recursive: true, force: true });
});

function makeTemplate(): { folder: string; pullRequestHead: string } {
  const folder = mkdtempSync(join(tmpdir(), 'worktrees-template-'));
  const repo = join(folder, 'repo');
  // The branch is named explicitly, so the machine's own default branch name has no influence.
  git(folder, 'init', '-qb', 'main', 'repo');
  // Commits need an identity, and the machine may have none configured.
  git(repo, 'config', 'user.name', 'Test');
  git(repo, 'config', 'user.email', 'test@example.invalid');
  commit(repo, 'a.txt', 'one');
  git(repo, 'checkout', '-qb', 'contribution');
  const pullRequestHead = commit(repo, 'pr.txt', 'from a fork');
  git(folder, 'init', '-q', '--bare', 'remote.git');
  // The relative address makes each copy use the remote copied beside it; an absolute one would
  // have all tests push to the template's.
  git(repo, 'remote', 'add', 'origin', '../remote.git');
  // The remote gets the contribution only as `refs/pull/7/head`, so it is found as pull request 7
  // and not as a branch.
  git(repo, 'push', '-q', 'origin', 'main', 'contribution:refs/pull/7/head');
  // Git does not delete the branch that is checked out. Deleting it takes `-D`, since its commit
  // was never merged into `main`.
  git(repo, 'checkout', '-q', 'main');
  git(repo, 'branch', '-qD', 'contribution');
  return { folder, pullRequestHead };
}

/** Scopes without threads or processes. */
const NOBODY_ELSE: ScopeWorktreeOptions = {
  projectsIn: async () => [],
  workIn: () => [],
  scopeThreads: {
    scopeOwnedThreads: async () => [],
    moveThreadIntoScope: async () => {},
    threadsGoingWithScope: async () => new Set(),
    rememberedFolders: async () => new Set(),
    deleteThreadsInScope: async () => {},
    moveThreadsOutOfScope: async () => {},
  },
  watchProcess() {},
  endProcessesIn: async () => {},
  allowsPrograms: async () => true,
  onBoardChanged() {},
};

/** For tests: a repository with a commit, and a bare one as its remote, which holds a pull request's head. */
export async function worktreeFixture(options: Partial<ScopeWorktreeOptions> = {}) {
  template ??= makeTemplate();
  const { pullRequestHead } = template;
  // The system's temporary folder may be a link, while git reports real paths; tests that compare
  // the two need the resolved one.
  const folder = realpathSync(mkdtempSync(join(tmpdir(), 'worktrees-')));
  const repo = join(folder, 'repo');
  process.env['RERORUV_CONFIG_ROOT'] = join(folder, 'config');
  // Copies the template's contents, so `repo` and `remote.git` land directly in the new folder.
  cpSync(template.folder, folder, { recursive: true });

  const databasePath = join(folder, 'boards.db');
  const database = new Database(databasePath, { logger: { dev: () => {}, info: () => {}, error: () => {} } });
  await database.init();
  const scopes = new ScopeManager(database);
  const project = { ...PROJECT, path: repo };
  const projects = { getProject: async (id: string) => (id === project.id ? project : undefined) };
  // Options replace the defaults key by key: a test that passes `scopeThreads` must supply the
  // whole object.
  const service = new ScopeWorktreeService(scopes, projects, { ...NOBODY_ELSE, ...options });
  const newScope = (name = 'Scope'): ScopeTarget => ({
    projectId: 'p',
    scopeBucketId: scopes.createBucket('p', { name }).bucket.id,
  });
  // Passing a list of commands, even an empty one, is what turns setup on. The title names both
  // the scope and the worktree.
  const create = async (
    title: string,
    setupCommands?: SetupCommandSpec[],
    environmentMode: EnvironmentMode = 'copy',
  ) => {
    const target = newScope(title);
    const root = await service.createManagedWorktree(target, {
      title,
      runSetup: setupCommands !== undefined,
      environmentMode,
      ...(setupCommands && { setupCommands }),
    });
    return { target, root, path: join(folder, 'config/projects/p/scope', root.directoryName) };
  };
  return {
    folder,
    repo,
    git,
    commit,
    pullRequestHead,
    database,
    databasePath,
    scopes,
    project,
    projects,
    service,
    newScope,
    create,
    scopeFolder: join(folder, 'config/projects/p/scope'),
    // Reads the board on each call, so a test sees the root as it is now, not as it was when
    // created.
    rootOf: ({ scopeBucketId }: ScopeTarget) =>
      scopes.getBoard('p').buckets.find(({ id }) => id === scopeBucketId)?.root,
    // Runs at the end of an `await using` block. The database is closed before its file is
    // deleted, which some systems refuse while it is open.
    async [Symbol.asyncDispose]() {
      await database.close();
      delete process.env['RERORUV_CONFIG_ROOT'];
      rmSync(folder, { recursive: true, force: true });
    },
  };
}

/**
 * Collects progress as plain strings in the order reported: stage `failed` with detail
 * `submodules` becomes `failed submodules`, and a stage without detail stays as it is.
 */
export function recorder(): { stages: string[]; progress: (event: WorktreeProgressEvent) => void } {
  const stages: string[] = [];
  return {
    stages,
    progress: ({ stage, detail }) => void stages.push(detail === undefined ? stage : `${stage} ${detail}`),
  };
}
