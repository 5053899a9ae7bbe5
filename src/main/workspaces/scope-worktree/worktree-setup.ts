/*
 * Prepares a checkout for work: environment files that git leaves behind are linked or copied in,
 * then the setup commands run there one at a time. Each run keeps a list of command records and
 * stores it on the scope's board together with the commands not yet started. A retry reads that
 * stored status through remainingSetup, whose list and start index fit the `commands` and `resume`
 * of the next run. Every write to the board looks up the bucket by directory name, so the checkout
 * must already belong to a bucket before the first status is written.
 */
import { constants } from 'node:fs';
import { access, readdir, readFile, stat, symlink } from 'node:fs/promises';
import { isAbsolute, join } from 'node:path';
import { errorCode } from '../../../lib/error-code.ts';
import { errorText } from '../../../lib/error-text.ts';
import type {
  EnvironmentMode,
  ScopeSetupStatus,
  SetupCommandRecord,
  SetupCommandSpec,
  WorktreeScopeRoot,
} from '../../../lib/types/scope.ts';
import type { WorktreeProgress } from '../../../lib/types/scope-worktree.ts';
import { resolveExecutablePathAsync } from '../../base/executable-path.ts';
import { replaceFile } from '../../base/replace-file.ts';
import { runExecutable } from './run-executable.ts';
import { runGit } from './worktree-git.ts';
import { localProjectPath, managedWorktrees } from './worktree-host.ts';
import type { WorktreeBoards, WorktreeHost, WorktreeProjects } from './worktree-host.ts';

/** Installing the packages of a large project on a slow line. */
const SETUP_COMMAND_TIMEOUT_MS = 30 * 60_000;
/**
 * Compared as whole names: `.env.example` is left out, while `.env.example.local` still counts.
 */
const ENVIRONMENT_TEMPLATES = new Set(['.env.example', '.env.sample', '.env.template']);

/** The environment files that git does not bring into a new checkout. */
export async function discoverEnvironmentFiles(repoPath: string): Promise<string[]> {
  // The name must end after `.env` or go on with a dot, so `.env` and `.env.local` match and
  // `.envrc` does not. Folders and symbolic links fail isFile().
  const candidates = (await readdir(repoPath, { withFileTypes: true }))
    .filter((entry) => entry.isFile() && /^\.env(?:$|\.)/.test(entry.name) && !ENVIRONMENT_TEMPLATES.has(entry.name))
    .map(({ name }) => name);
  // With no names after `--`, git would list every tracked file.
  if (candidates.length === 0) return [];
  let tracked: Set<string>;
  try {
    // With `-z` git ends each name with a NUL and quotes none, so the names compare equal to those
    // from readdir. The empty piece after the last NUL matches no candidate.
    tracked = new Set((await runGit(['ls-files', '-z', '--', ...candidates], { cwd: repoPath })).split('\0'));
  } catch (cause) {
    throw new Error(`Environment discovery failed: ${errorText(cause)}`, { cause });
  }
  return candidates.filter((name) => !tracked.has(name)).sort();
}

/** Files that the checkout already has stay as they are. */
export async function propagateEnvironment(
  projects: WorktreeProjects,
  projectId: string,
  worktreePath: string,
  mode: EnvironmentMode,
  progress?: WorktreeProgress,
): Promise<void> {
  const repoPath = await localProjectPath(projects, projectId);
  // A project without a local path gets no environment files, but its setup commands still run.
  if (repoPath === undefined) return;
  progress?.({ stage: 'environment' });
  for (const name of await discoverEnvironmentFiles(repoPath)) {
    const source = join(repoPath, name);
    const target = join(worktreePath, name);
    try {
      // A link follows later edits in the project, a copy keeps what was there at this moment. The
      // copy takes over only the permission bits: a mode of 0o100600 is cut to 0o600.
      if (mode === 'symlink') await symlink(source, target);
      else
        await replaceFile(target, await readFile(source), {
          exclusive: true,
          mode: (await stat(source)).mode & 0o7777,
        });
    } catch (error) {
      // An existing target is passed over, which also lets a retry walk through the files of an
      // earlier run. Any other error ends the loop and leaves the files placed so far.
      if (errorCode(error) !== 'EEXIST') throw error;
    }
  }
}

/**
 * An absolute path is only tested for the right to execute and comes back unchanged; every other
 * name goes through the lookup on PATH.
 */
export async function resolveSetupExecutable({ executable }: SetupCommandSpec): Promise<string> {
  if (isAbsolute(executable)) {
    await access(executable, constants.X_OK).catch((cause: unknown) => {
      throw new Error(`Setup executable is not runnable: ${executable}`, { cause });
    });
    return executable;
  }
  const path = await resolveExecutablePathAsync(executable);
  if (path === undefined) throw new Error(`Setup executable not found on PATH: ${executable}`);
  return path;
}

/**
 * Copies the environment files and runs the setup commands one after the other. The board holds how far the run came and
 * what it has left, so that a later one can go on from there.
 */
export async function runEnvironmentAndSetup(
  { scopes, projects, watchProcess }: WorktreeHost,
  projectId: string,
  worktreePath: string,
  descriptor: WorktreeScopeRoot,
  commands: readonly SetupCommandSpec[],
  progress?: WorktreeProgress,
  resume?: { startIndex: number },
): Promise<void> {
  // Runs on a retry too. If it throws, this run has not yet written any status.
  await propagateEnvironment(projects, projectId, worktreePath, descriptor.environmentMode, progress);
  const startIndex = resume?.startIndex ?? 0;
  const startedAt = Date.now();
  // Skipped commands are listed as succeeded, without their earlier exit codes and times. With a
  // start index of 2, the list begins with records 0 and 1.
  const records: SetupCommandRecord[] = commands
    .slice(0, startIndex)
    .map((command, index) => ({ index, ...command, state: 'succeeded' }));
  const write = (state: ScopeSetupStatus['state']): void => {
    // There is one record for each command skipped or started, so the length points at the first
    // one not started: with three commands and the second under way, only the third is pending.
    const pending = commands.slice(records.length).map(({ executable, args }) => ({ executable, args }));
    // The records are copied because the loop goes on changing the same objects.
    writeSetupStatus(scopes, projectId, descriptor, {
      state,
      commands: records.map((record) => ({ ...record })),
      startedAt,
      ...(state !== 'running' && { finishedAt: Date.now() }),
      ...(pending.length > 0 && { pending }),
    });
  };
  progress?.({ stage: 'setup', detail: String(startIndex) });
  // The next write comes when the run ends; until then the single commands are told through
  // `progress` alone.
  write('running');

  for (const [index, { executable, args }] of commands.entries()) {
    if (index < startIndex) continue;
    const record: SetupCommandRecord = { index, executable, args, state: 'running', startedAt: Date.now() };
    // Added before the command runs, so that a write after a failure includes it and `pending`
    // begins behind it.
    records.push(record);
    progress?.({ stage: 'setup', detail: String(index + 1) });
    try {
      const program = await resolveSetupExecutable({ executable, args });
      const { exitCode } = await runExecutable(program, args, worktreePath, SETUP_COMMAND_TIMEOUT_MS, (pid) =>
        watchProcess(pid, program, worktreePath),
      );
      Object.assign(record, { exitCode, finishedAt: Date.now(), state: exitCode === 0 ? 'succeeded' : 'failed' });
    } catch (error) {
      // Reached when the program can't be found or run to an exit code, unlike `failed`, which
      // stands for an exit code other than 0.
      Object.assign(record, { finishedAt: Date.now(), state: 'interrupted' });
      write('interrupted');
      throw error;
    }
    if (record.state === 'failed') {
      write('failed');
      progress?.({ stage: 'failed', detail: executable });
      throw new Error(`Setup command ${index + 1} failed (${executable})`);
    }
  }
  // An empty list, or a start index at its end, comes straight here.
  write('succeeded');
  progress?.({ stage: 'done' });
}

/** What a retry still has to do: the commands of the earlier run, from the first that did not succeed. */
export function remainingSetup({ commands, pending = [] }: ScopeSetupStatus): {
  commands: SetupCommandSpec[];
  startIndex: number;
} {
  // A failed or interrupted command is run again. One succeeded, one failed and one pending give
  // three commands and index 1. If all records succeeded, the index is their count, which is the
  // first pending command.
  const unfinished = commands.findIndex(({ state }) => state !== 'succeeded');
  return {
    commands: [...commands, ...pending].map(({ executable, args }) => ({ executable, args })),
    startIndex: unfinished === -1 ? commands.length : unfinished,
  };
}

/**
 * Attaches the whole descriptor again with only `setup` replaced, so its other fields are those
 * the caller holds. The object passed in is not changed.
 */
export function writeSetupStatus(
  scopes: WorktreeBoards,
  projectId: string,
  descriptor: WorktreeScopeRoot,
  setup: ScopeSetupStatus,
): void {
  scopes.attachManagedRoot(projectId, bucketIdFor(scopes, projectId, descriptor), { ...descriptor, setup });
}

/**
 * Throws when no managed worktree of the project has this directory name, so a status is never
 * written to a guessed bucket.
 */
export function bucketIdFor(
  scopes: WorktreeBoards,
  projectId: string,
  { directoryName }: Pick<WorktreeScopeRoot, 'directoryName'>,
): string {
  const owner = managedWorktrees({ scopes }, projectId).find(
    ({ descriptor }) => descriptor.directoryName === directoryName,
  );
  if (!owner) throw new Error(`No bucket owns ${directoryName}`);
  return owner.bucket.id;
}
