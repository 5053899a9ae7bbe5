import {
  accessSync,
  chmodSync,
  constants,
  mkdirSync,
  readFileSync,
  renameSync,
  type Stats,
  symlinkSync,
  unlinkSync,
  writeFileSync,
} from 'node:fs';
import { chmod, copyFile, lstat, mkdir, open, readdir, realpath, rm, rmdir, unlink, utimes } from 'node:fs/promises';
import { dirname, isAbsolute, join, relative } from 'node:path';
import { succeeds } from '../../lib/async/succeeds.ts';
import { mapConcurrent } from '../../lib/async/work-queue.ts';
import { errorCode } from '../../lib/error-code.ts';
import type { CheckpointFile } from '../../lib/types/checkpoint.ts';
import { CHANGED_SINCE, NOT_KEPT } from '../../lib/types/turn-undo.ts';
import { removeAbandonedWrites } from '../base/abandoned-writes.ts';
import { isInside } from '../base/contained-path.ts';
import { openForWriting, overwrite } from '../base/open-for-writing.ts';
import { keepRights } from '../base/replace-file.ts';
import { renameOver, temporaryBeside, writeWhole } from '../base/stored-files.ts';
import { isFolderPath } from '../database/checkpoint-summary.ts';
import { CheckpointSafetyError } from './checkpoint-errors.ts';
import { isAsNamed, signOf } from './file-capture.ts';
import { ABSENT, kindAt, readStatuses, statusOf } from './file-status.ts';
import { WorkSlices } from './project-listing.ts';

/** The absolute path of a file that is named by its path in the project. */
export function resolveTrackedPath(root: string, path: string): string {
  if (path === '' || path.includes('\0') || isAbsolute(path) || path.split(/[/\\]/).includes('..')) {
    throw new CheckpointSafetyError(`Unsafe checkpoint path: ${path}`);
  }
  const target = join(root, path);
  if (!isInside(root, target) || relative(root, target) === '')
    throw new CheckpointSafetyError(`Path escapes project root: ${target}`);
  return isFolderPath(target) ? target.slice(0, -1) : target;
}

/** How a restore tells of itself. */
export interface RestoreProgress {
  /** When the files were compared with what is expected there: one that was saved since stays. */
  comparedAt?: number;
  /** Awaited before anything is written. */
  begin(): Promise<void>;
  /** With the file that stands there now, if any. */
  restored(path: string, file?: CheckpointFile): void;
  /** Takes what can't be put back, and the rest is. Without it, one refusal leaves everything as it is. */
  refused?(path: string, reason: unknown): void;
  /** These go once they are empty. */
  folders?: readonly string[] | undefined;
}

/** One file as it should be, and as it is. */
export interface RestoreStep {
  path: string;
  wanted: CheckpointFile | undefined;
  present: CheckpointFile | undefined;
}

type PlacedStep = RestoreStep & { target: string };

/** A disk writes many files down at once almost as fast as one. */
const FLUSHES = 32;

interface Contents {
  read(hash: string): Promise<Uint8Array>;
  assertKept(file: CheckpointFile): Promise<unknown>;
  /** There may have been no room for what stands in the project now. */
  wouldBeLost(file: CheckpointFile): boolean;
  /** Where a file lies that is too large to be copied. */
  placeAside(hash: string): string | undefined;
}

/**
 * Brings files of a project to another state: contents, rights and links. What stands in the way of one goes only with
 * another. A turn may have changed thousands, and to wait for each call of the file system would take minutes.
 */
export class ProjectRestore {
  readonly #root: string;
  readonly #contents: Contents;
  #steps: readonly PlacedStep[] = [];
  /** By its place, what goes. */
  #removals: ReadonlyMap<string, PlacedStep> = new Map();
  readonly #staged = new Map<string, string>();
  /** Files that are written and not yet on the disk for sure, with the rights that they get. */
  readonly #unflushed = new Map<string, FileRights>();
  /** Places of files in which a running program goes on writing, and whether it only appends. */
  #written: ReadonlyMap<string, boolean> = new Map();
  /** Folders on the way that are no links. */
  readonly #folders = new Set<string>();
  /** Folders in which something may be written. */
  readonly #open = new Set<string>();
  readonly #slices = new WorkSlices();

  constructor(root: string, contents: Contents) {
    this.#root = root;
    this.#contents = contents;
  }

  /** What can't be done of these steps, and why. Nothing is changed. */
  async hindrances(steps: readonly RestoreStep[]): Promise<ReadonlyMap<string, unknown>> {
    const found = new Map<string, unknown>();
    await this.#settle(steps, (path, reason) => found.set(path, reason));
    return found;
  }

  async run(steps: readonly RestoreStep[], progress?: RestoreProgress): Promise<void> {
    await this.#settle(steps, progress?.refused?.bind(progress));
    const folders = new Set(progress?.folders?.map((folder) => resolveTrackedPath(this.#root, folder)));
    try {
      await progress?.begin();
      // All that takes room comes first, so that a full disk leaves everything as it is.
      for (const step of this.#steps) await this.#stage(step, folders);
      await mapConcurrent([...this.#unflushed], FLUSHES, ([path, rights]) => flush(path, rights));
      const removals = [...this.#removals.values()].toReversed();
      for (const { path, target, present } of removals)
        await this.#take({ path, target }, progress, () => this.#remove(target, present));
      // One of them may come back by a name that differs in case alone.
      for (const emptied of new Set(removals.map(({ target }) => dirname(target))))
        for (let folder = emptied; folders.has(folder); folder = dirname(folder))
          if (!(await succeeds(rmdir(folder)))) break;
      this.#folders.clear();
      for (const step of this.#steps) {
        const { wanted } = step;
        if (wanted) await this.#take(step, progress, () => this.#place(step, wanted));
      }
    } finally {
      for (const temporary of this.#staged.values()) await rm(temporary, { force: true }).catch(() => undefined);
    }
    // An earlier restore may have been killed.
    for (const folder of new Set(this.#steps.map(({ target }) => dirname(target))))
      await removeAbandonedWrites(folder, ['.']).catch(() => undefined);
  }

  /** What has gone already would be nowhere if one that can't be moved, as it is open elsewhere, kept the others from coming. */
  async #take(
    { path, target }: Pick<PlacedStep, 'path' | 'target'>,
    progress: RestoreProgress | undefined,
    move: () => Promise<CheckpointFile | undefined>,
  ): Promise<void> {
    if (isSavedSince(target, path, progress)) return;
    try {
      const file = await move();
      progress?.restored(path, file);
    } catch (error) {
      if (!progress?.refused) throw error;
      progress.refused(path, error);
    }
  }

  /** Leaves only steps that can be taken. Without one of them, others may become impossible. */
  async #settle(steps: readonly RestoreStep[], refused: RestoreProgress['refused']): Promise<void> {
    this.#steps = steps.map((step) => ({ ...step, target: resolveTrackedPath(this.#root, step.path) }));
    this.#written = await openForWriting(new Set(this.#steps.map(({ target }) => target)));
    for (let isSettled = false; !isSettled;) {
      this.#removals = new Map(this.#steps.filter(({ wanted }) => !wanted).map((step) => [step.target, step]));
      const possible: PlacedStep[] = [];
      for (const step of this.#steps) {
        if (this.#slices.isOver()) await this.#slices.pause();
        try {
          await this.#assertPossible(step);
          possible.push(step);
        } catch (error) {
          if (!refused) throw error;
          refused(step.path, error);
        }
      }
      isSettled = possible.length === this.#steps.length;
      this.#steps = possible;
    }
  }

  async #assertPossible({ target, wanted, present, path }: PlacedStep): Promise<void> {
    const folder = await this.#folderAbove(target);
    // Behind a link that goes stands nothing of the project's.
    const entry = folder === dirname(target) ? statusOf(target) : undefined;
    if (entry?.isDirectory() && !isFolderPath(path) && (!wanted || (await this.#holdsOthers(target))))
      throw new CheckpointSafetyError(`Refusing to ${wanted ? 'overwrite' : 'remove'} directory: ${target}`);
    if (entry && wanted && !present && this.#isTaken(path, target, entry.isDirectory()))
      throw new CheckpointSafetyError(`Refusing to overwrite another file: ${target}`);
    if ((entry || wanted) && !this.#open.has(folder)) {
      accessSync(folder, constants.W_OK);
      this.#open.add(folder);
    }
    const appended = this.#written.get(target);
    if (appended !== undefined) {
      if (!appended || !wanted || wanted.link || wanted.unkept || present?.unkept)
        throw new Error('a program is writing to it');
      accessSync(target, constants.W_OK);
    }
    if (isFolderPath(path)) return;
    if (
      present &&
      !present.unkept &&
      !(wanted && hasSameContent(wanted, present)) &&
      this.#contents.wouldBeLost(present)
    )
      throw new Error(NOT_KEPT);
    if (!wanted || (wanted.unkept && hasSameContent(wanted, present))) return;
    if (!wanted.unkept) await this.#contents.assertKept(wanted);
    else if (!this.#largeSource(wanted.hash, folder)) throw new Error(`Checkpoint blob is unavailable: ${wanted.hash}`);
  }

  /** By a file where a folder was or, where case is ignored, by what has another name. */
  #isTaken(path: string, target: string, isFolder: boolean): boolean {
    if (isFolderPath(path) && !isFolder) return !this.#removals.has(target);
    const place = target.toLowerCase();
    return (
      kindAt(readStatuses(this.#root, [path]), 0) === ABSENT &&
      !this.#removals.keys().some((removed) => removed.toLowerCase() === place)
    );
  }

  /** The nearest folder on the way that is there. A link on the way is none of the project's, unless it goes. */
  async #folderAbove(target: string): Promise<string> {
    let folder = this.#root;
    for (const name of relative(this.#root, dirname(target)).split('/').filter(Boolean)) {
      const next = join(folder, name);
      if (!this.#folders.has(next)) {
        const entry = statusOf(next);
        if (!entry || (!entry.isDirectory() && this.#removals.has(next))) return folder;
        if (!entry.isDirectory())
          throw new CheckpointSafetyError(`Path escapes project root: ${await realpath(next).catch(() => next)}`);
        this.#folders.add(next);
      }
      folder = next;
    }
    return folder;
  }

  async #holdsOthers(folder: string): Promise<boolean> {
    for (const entry of await readdir(folder, { withFileTypes: true })) {
      const path = join(folder, entry.name);
      if (entry.isDirectory() ? await this.#holdsOthers(path) : !this.#removals.has(path)) return true;
    }
    return false;
  }

  /**
   * A large file that was moved is taken from where it lies now. What lies aside may have another name in the project, by which
   * somebody has written into it since. Its sign tells, save of a copy from another disk, which has one name.
   */
  #largeSource(hash: string, folder: string): string | undefined {
    const aside = this.#contents.placeAside(hash);
    const entry = aside === undefined ? undefined : statusOf(aside);
    if (aside && entry && (entry.dev !== statusOf(folder)?.dev || isAsNamed(dirname(aside), hash))) return aside;
    return this.#removals.values().find(({ present }) => present?.hash === hash)?.target;
  }

  async #stage({ path, target, wanted, present }: PlacedStep, folders: ReadonlySet<string>): Promise<void> {
    if (!wanted || wanted.unkept || isFolderPath(path) || hasSameContent(wanted, present)) return;
    if (this.#slices.isOver()) await this.#slices.pause();
    const content = await this.#contents.read(wanted.hash);
    let above = await this.#folderAbove(target);
    // It has to be empty to go.
    while (folders.has(above)) above = dirname(above);
    const temporary = temporaryBeside(target, above);
    this.#staged.set(target, temporary);
    if (wanted.link) return symlinkSync(Buffer.from(content), temporary);
    const entry = statusOf(target);
    const mode = wanted.mode ?? (entry?.isFile() ? entry.mode & 0o7777 : undefined);
    // Nobody else may read a secret before it has its rights.
    writeFileSync(temporary, content, { flag: 'wx', ...(mode !== undefined && { mode: 0o600 }) });
    this.#unflushed.set(temporary, { mode, ...(entry?.isFile() && { replaced: entry }) });
  }

  /** Folders that it leaves empty stay. */
  async #remove(target: string, present: CheckpointFile | undefined): Promise<undefined> {
    const aside = present?.unkept && this.#contents.placeAside(present.hash);
    if (isFolderPath(present?.path ?? '')) await rmdir(target).catch(() => undefined);
    else if (aside) {
      // It may lie there by another name that it had in the project, and no file is moved from one name of its own to another.
      await rm(aside, { force: true });
      await move(target, aside);
    } else if (statusOf(target)) unlinkSync(target);
  }

  async #place({ path, target, present }: PlacedStep, wanted: CheckpointFile): Promise<CheckpointFile> {
    if (isFolderPath(path)) {
      mkdirSync(target, { recursive: true });
      return wanted;
    }
    if (this.#slices.isOver()) await this.#slices.pause();
    const above = await this.#folderAbove(target);
    const entry = statusOf(target);
    // It was looked at before: nothing is in it any more but folders.
    if (entry?.isDirectory()) await removeEmpty(target);
    if (above !== dirname(target)) mkdirSync(dirname(target), { recursive: true });
    const staged = this.#staged.get(target);
    const isSame = hasSameContent(wanted, present);
    if (present?.unkept && entry && !isSame) await this.#remove(target, present);
    if (staged !== undefined && this.#written.has(target)) {
      await overwrite(target, readFileSync(staged));
      if (wanted.mode !== undefined) chmodSync(target, wanted.mode);
    } else if (staged !== undefined) {
      await place(staged, target);
      this.#staged.delete(target);
    } else if (wanted.unkept && !isSame) {
      const source = this.#largeSource(wanted.hash, above) ?? '';
      if ((statusOf(source)?.nlink ?? 1) > 1) await moveCopy(source, target);
      else await move(source, target);
      if (wanted.mode !== undefined) chmodSync(target, wanted.mode);
      // As a copy, it is a new file.
      return signOf(path, readStatuses(this.#root, [path]), 0, wanted.unkept);
    } else if (wanted.mode !== undefined) chmodSync(target, wanted.mode);
    return wanted;
  }
}

/** The user, or an agent, may save a file at this very moment. */
function isSavedSince(target: string, path: string, { comparedAt, refused }: Partial<RestoreProgress> = {}): boolean {
  const entry = comparedAt === undefined ? undefined : statusOf(target);
  const at = Math.floor(entry?.mtimeMs ?? 0);
  // Some files come from the future.
  if (comparedAt === undefined || entry?.isDirectory() || at <= comparedAt || at > Date.now()) return false;
  const reason = new Error(CHANGED_SINCE);
  if (!refused) throw reason;
  refused(path, reason);
  return true;
}

function hasSameContent(one: CheckpointFile, other: CheckpointFile | undefined): boolean {
  return one.hash === other?.hash && one.link === other.link && !one.link;
}

interface FileRights {
  mode: number | undefined;
  /** Of whose owner and group it is. */
  replaced?: Stats;
}

/** A power failure could leave an empty file otherwise. Some disks tell only now that they are full. */
async function flush(path: string, { mode, replaced }: FileRights): Promise<void> {
  await using file = await open(path, 'r+');
  if (mode !== undefined && replaced) await keepRights(file, { uid: replaced.uid, gid: replaced.gid, mode });
  else if (mode !== undefined) await file.chmod(mode);
  await file.sync();
}

/** Fails, and has removed nothing but empty folders, where something else is in it. */
async function removeEmpty(folder: string): Promise<void> {
  for (const name of await readdir(folder)) await removeEmpty(join(folder, name));
  await rmdir(folder);
}

/** Waits only where somebody has it open. */
async function place(from: string, to: string): Promise<void> {
  try {
    renameSync(from, to);
  } catch {
    await renameOver(from, to);
  }
}

/** Also to another disk. */
async function move(from: string, to: string): Promise<void> {
  await mkdir(dirname(to), { recursive: true });
  try {
    await renameOver(from, to);
  } catch (error) {
    if (errorCode(error) !== 'EXDEV') throw error;
    await moveCopy(from, to);
  }
}

/** What is written into the file by another name that it has doesn't come along. */
async function moveCopy(from: string, to: string): Promise<void> {
  const moved = await lstat(from);
  // What stands there may be a link, and the disk may fill up.
  await writeWhole(to, async (temporary) => {
    await copyFile(from, temporary, constants.COPYFILE_FICLONE);
    await chmod(temporary, 0o600);
    await flush(temporary, { mode: moved.mode & 0o7777, replaced: moved });
    await utimes(temporary, moved.atime, moved.mtime);
  });
  await unlink(from);
}
