import { mkdir, readdir, readFile, rm, rmdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { errorCode } from '../../../lib/error-code.ts';
import type { SetupCommandSpec } from '../../../lib/types/scope.ts';
import { isRecord } from '../../../lib/validation.ts';
import { getScopeRootPath } from '../../base/config-root.ts';
import { Logger } from '../../base/logger.ts';
import { INSTANCE_OWNER_ID, isOwnerId } from '../../base/process-ownership.ts';
import { pathIsAccessible } from '../../base/stored-files.ts';
import { isInstanceAlive, isLeftover } from '../../base/temporary-paths.ts';
import { deleteUnusedBranch, listWorktrees, LONG_GIT_TIMEOUT_MS, runGit } from './worktree-git.ts';
import { localProjectPath, managedWorktrees } from './worktree-host.ts';
import type { ManagedWorktree, WorktreeHost } from './worktree-host.ts';
import { settleThreads } from './scope-threads.ts';
import { dropRegistration, removeWorktreeCheckout } from './worktree-removal.ts';
import { propagateEnvironment, writeSetupStatus } from './worktree-setup.ts';

interface CreateStep {
  kind: 'create';
  directoryName: string;
  branch: string;
  /** Where the step makes the branch. */
  commit: string;
  setupCommands?: SetupCommandSpec[];
}

interface AdoptStep {
  kind: 'adopt';
  directoryName: string;
  /** Where the user has the worktree. */
  sourcePath: string;
  setupCommands?: SetupCommandSpec[];
}

/** What becomes of a scope whose checkout goes. */
interface RemoveStep {
  kind: 'remove';
  directoryName: string;
  /** Otherwise it works in the project's folder from then on. */
  deletesScope?: true;
  threads?: 'move' | 'delete';
  /** The thread whose agent wants it, which stays. */
  askedBy?: string | undefined;
  /** Goes too, with the commit that it stands at. */
  branch?: string;
  commit?: string | undefined;
}

/** What an operation is about to do, as much as finishing or undoing it takes. */
export type WorktreeStep =
  | CreateStep
  | AdoptStep
  | RemoveStep
  | { kind: 'setup'; directoryName: string }
  | { kind: 'fetch'; directoryName: string; ref: string };

type Note = WorktreeStep & { owner: string; startedAt: number };

const NOTE_PREFIX = '.pending-';
/** The disk may be full until then. */
const MEND_AGAIN_MS = 300_000;

/**
 * Runs an operation while a note of it lies on disk: should the app be killed, its next start knows what was begun. A
 * checkout that no scope has got when the operation fails is undone.
 */
export async function withNote<T>(
  host: WorktreeHost,
  project: { id: string; path: string },
  step: WorktreeStep,
  work: () => Promise<T>,
): Promise<T> {
  const path = notePath(project.id, step.directoryName);
  await writeNote(path, step);
  try {
    const result = await work();
    await host.threadsFollowed();
    await rm(path, { force: true });
    return result;
  } catch (error) {
    try {
      const folder = getScopeRootPath(project.id, step.directoryName);
      if (!findAttached(host, project.id, step)) await undo(project.path, folder, step);
      // A scope without its checkout is of no use to anybody.
      else if (step.kind === 'remove' && !(await pathIsAccessible(folder))) throw error;
      await rm(path, { force: true });
    } catch (problem) {
      Logger.error('A worktree operation failed and is left half done, and mended later:', problem);
    }
    throw error;
  }
}

export function isNamePending(projectId: string, directoryName: string): Promise<boolean> {
  return pathIsAccessible(notePath(projectId, directoryName));
}

/**
 * Mends what a killed app or a full disk left half done in a project: a checkout that no scope got is undone, one that a scope
 * has is completed as far as that needs no decision. Answers how long to wait before looking again, when a git of then may
 * still be at work or something could not be mended.
 */
export async function mendInterruptedWork(host: WorktreeHost, projectId: string): Promise<number | undefined> {
  const folder = scopeFolder(projectId);
  let waitMs: number | undefined;
  for (const name of await readdir(folder).catch(() => [])) {
    const path = join(folder, name);
    try {
      if (isLeftover(name)) await eraseLeftover(host, projectId, name);
      if (!name.startsWith(NOTE_PREFIX)) continue;
      const note = await readNote(path);
      // This instance works on one at a time, so a note of its own is left over as well.
      if (note && note.owner !== INSTANCE_OWNER_ID && isInstanceAlive(note.owner)) continue;
      const remaining = note && (await mend(host, projectId, note));
      if (remaining === undefined) await rm(path, { force: true });
      else waitMs = Math.max(waitMs ?? 0, remaining);
    } catch (error) {
      waitMs = Math.max(waitMs ?? 0, MEND_AGAIN_MS);
      Logger.error('A worktree operation that was interrupted could not be mended:', { projectId, name, error });
    }
  }
  return waitMs;
}

async function eraseLeftover({ projects }: WorktreeHost, projectId: string, name: string): Promise<void> {
  const repoPath = await localProjectPath(projects, projectId);
  const path = join(scopeFolder(projectId), name);
  await rm(path, { recursive: true, force: true });
  if (repoPath !== undefined) await dropRegistration(repoPath, path);
}

async function mend(host: WorktreeHost, projectId: string, note: Note): Promise<number | undefined> {
  const repoPath = await localProjectPath(host.projects, projectId);
  if (repoPath === undefined) return undefined;
  const attached = findAttached(host, projectId, note);
  if (attached) {
    if (note.kind === 'remove') await finishRemoval(host, projectId, repoPath, attached, note);
    else await completeAttached(host, projectId, attached, note);
    return undefined;
  }
  if (note.kind === 'remove') {
    // Its threads may still be there.
    host.followProjectFolder(projectId);
    await host.threadsFollowed();
    return undefined;
  }
  const path = getScopeRootPath(projectId, note.directoryName);
  if (note.kind === 'create') {
    const checkout = (await listWorktrees(repoPath)).find((entry) => entry.path === path);
    const age = Date.now() - note.startedAt;
    // Git keeps a lock on a checkout while it fills it, and may have outlived the app.
    if (checkout?.locked && age < LONG_GIT_TIMEOUT_MS) return LONG_GIT_TIMEOUT_MS - age;
    // Refused when somebody has found the finished checkout and worked in it.
    if (checkout && !checkout.locked)
      await runGit(['worktree', 'remove', path], { cwd: repoPath, timeoutMs: LONG_GIT_TIMEOUT_MS });
  }
  await undo(repoPath, path, note);
  return undefined;
}

function findAttached(host: WorktreeHost, projectId: string, step: WorktreeStep): ManagedWorktree | undefined {
  return managedWorktrees(host, projectId).find(({ descriptor }) => descriptor.directoryName === step.directoryName);
}

/** The user can then run the setup again from where it stopped. */
async function completeAttached(
  host: WorktreeHost,
  projectId: string,
  { descriptor, path }: ManagedWorktree,
  step: WorktreeStep,
): Promise<void> {
  const { setup } = descriptor;
  const requested = 'setupCommands' in step ? step.setupCommands : undefined;
  if (setup.state === 'running') {
    writeSetupStatus(host.scopes, projectId, descriptor, { ...setup, state: 'interrupted', finishedAt: Date.now() });
  } else if (setup.state === 'not_run' && requested?.length) {
    writeSetupStatus(host.scopes, projectId, descriptor, { state: 'interrupted', commands: [], pending: requested });
  }
  if (await pathIsAccessible(path))
    await propagateEnvironment(host.projects, projectId, path, descriptor.environmentMode);
}

/** The user agreed to lose what was in the checkout then; one that still lies there goes only if that takes nothing along. */
async function finishRemoval(
  host: WorktreeHost,
  projectId: string,
  repoPath: string,
  { bucket, path }: ManagedWorktree,
  { deletesScope, threads, askedBy, branch, commit }: RemoveStep,
): Promise<void> {
  try {
    await removeWorktreeCheckout(host, projectId, repoPath, path, false);
  } catch (error) {
    Logger.info('A scope whose removal was cut short is kept:', error);
    return;
  }
  if (threads)
    await settleThreads(host.scopeThreads, { projectId, scopeBucketId: bucket.id }, threads, askedBy).catch(
      // The board takes them in.
      (error: unknown) => Logger.error('A thread of a removed scope stayed behind:', error),
    );
  if (branch && commit) await deleteUnusedBranch(repoPath, branch, commit);
  if (deletesScope) host.scopes.deleteBucket(projectId, bucket.id);
  else host.scopes.detachManagedRoot(projectId, bucket.id);
}

async function undo(repoPath: string, path: string, step: WorktreeStep): Promise<void> {
  if (step.kind === 'fetch') await runGit(['update-ref', '-d', step.ref], { cwd: repoPath });
  else if (step.kind === 'create') await discardCreated(repoPath, path, step);
  else if (step.kind === 'adopt') await returnAdopted(repoPath, path, step.sourcePath);
}

async function discardCreated(repoPath: string, path: string, { branch, commit }: CreateStep): Promise<void> {
  const isRegistered = (await listWorktrees(repoPath)).some((entry) => entry.path === path);
  if (isRegistered) await rm(path, { recursive: true, force: true });
  // What git does not know of can't come from it, unless it is an empty folder.
  else await rmdir(path).catch(ignoreMissing);
  await dropRegistration(repoPath, path);
  await deleteUnusedBranch(repoPath, branch, commit);
}

/** Puts a worktree of the user's back where it was, with everything in it. */
async function returnAdopted(repoPath: string, path: string, sourcePath: string): Promise<void> {
  if (!(await pathIsAccessible(path))) return;
  if (await pathIsAccessible(sourcePath))
    throw new Error(`The worktree at ${path} belongs to ${sourcePath}, where there is another folder now`);
  // The folder may have moved without its registration.
  await runGit(['worktree', 'repair', path], { cwd: repoPath });
  await mkdir(dirname(sourcePath), { recursive: true });
  await runGit(['worktree', 'move', path, sourcePath], { cwd: repoPath, timeoutMs: LONG_GIT_TIMEOUT_MS });
}

function scopeFolder(projectId: string): string {
  return dirname(getScopeRootPath(projectId, 'any'));
}

function notePath(projectId: string, directoryName: string): string {
  return join(scopeFolder(projectId), `${NOTE_PREFIX}${directoryName}.json`);
}

async function writeNote(path: string, step: WorktreeStep): Promise<void> {
  const note: Note = { ...step, owner: INSTANCE_OWNER_ID, startedAt: Date.now() };
  await mkdir(dirname(path), { recursive: true, mode: 0o700 });
  try {
    await writeFile(path, JSON.stringify(note), { flag: 'wx', mode: 0o600 });
  } catch (error) {
    if (errorCode(error) !== 'EEXIST') throw error;
    const earlier = await readNote(path);
    const isOwn = step.kind === 'remove' && earlier?.owner === INSTANCE_OWNER_ID;
    const isBusy = earlier !== undefined && !isOwn && isInstanceAlive(earlier.owner);
    if (isBusy || (step.kind !== 'setup' && step.kind !== 'remove'))
      throw new Error(`The worktree ${step.directoryName} is being worked on already`, { cause: error });
    // Setting up or removing it again is all that an interrupted one needs.
    await writeFile(path, JSON.stringify(note), { mode: 0o600 });
  }
}

/** Nothing for a note whose writing was cut short: the step it announces had not begun. */
async function readNote(path: string): Promise<Note | undefined> {
  try {
    const note: unknown = JSON.parse(await readFile(path, 'utf8'));
    return isNote(note) ? note : undefined;
  } catch (error) {
    if (error instanceof SyntaxError || errorCode(error) === 'ENOENT') return undefined;
    throw error;
  }
}

// Only the app writes these files.
function isNote(value: unknown): value is Note {
  return (
    isRecord(value) &&
    isOwnerId(value['owner']) &&
    typeof value['kind'] === 'string' &&
    typeof value['directoryName'] === 'string'
  );
}

function ignoreMissing(error: unknown): void {
  if (errorCode(error) !== 'ENOENT') throw error;
}
