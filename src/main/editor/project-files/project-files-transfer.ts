/*
 * Pastes, imports and drops files and folders into project trees. Each public method runs as one
 * exclusive operation: it resolves the roots, checks source and destination, does the disk work
 * and then invalidates the projects concerned. Moves try a rename first and fall back to copying
 * and deleting between disks; imports and copies share the same copying functions. A file is
 * copied under a temporary name and then put in place, while a folder is built at its target and
 * removed again if anything fails. The file states noted during a copy decide what a move may
 * delete from the source.
 */
import { constants, type Stats } from 'node:fs';
import { copyFile, lstat, mkdir, readdir, realpath, rename, rm, rmdir, unlink } from 'node:fs/promises';
import { basename, dirname, isAbsolute, join, relative, sep } from 'node:path';
import { errorCode, onErrorCode, whenMissing } from '../../../lib/error-code.ts';
import type { DroppedEntry, FileTransferMode, ProjectFileEntry } from '../../../lib/types/project-file.ts';
import { isInside } from '../../base/contained-path.ts';
import { moveToNew, removeOrUndo } from '../../base/replace-file.ts';
import { temporaryBeside } from '../../base/stored-files.ts';
import { isMissingPathError, validateRelativePath } from './project-files-paths.ts';
import type { ProjectFilesRootResolver } from './project-files-roots.ts';

export interface ProjectFilesTransferOptions {
  roots: ProjectFilesRootResolver;
  /** Lets one change of the files run at a time. */
  runExclusive<T>(operation: () => Promise<T>): Promise<T>;
  invalidate(projectId: string, scopeBucketId?: string): void;
}

interface Source {
  absolutePath: string;
  kind: ProjectFileEntry['kind'];
}

/**
 * Disk calls use the absolute path. The relative one, with forward slashes, goes into the entry
 * that is answered.
 */
interface Target {
  absolutePath: string;
  relativePath: string;
}

/**
 * Carries files and folders into a tree. Nothing is overwritten or shows up half-written, and links are neither followed nor
 * copied. A paste keeps the entry's name and refuses a clash; what comes from outside gets a free name.
 */
export class ProjectFilesTransfer {
  readonly #options: ProjectFilesTransferOptions;

  constructor(options: ProjectFilesTransferOptions) {
    this.#options = options;
  }

  pasteEntry(
    sourceProjectId: string,
    sourcePath: string,
    destinationProjectId: string,
    destinationDirectory: string,
    mode: FileTransferMode,
    sourceScopeId?: string,
    destinationScopeId?: string,
    sourceThreadId?: string,
    destinationThreadId?: string,
  ): Promise<ProjectFileEntry> {
    const { roots, runExclusive, invalidate } = this.#options;
    // Checks and disk work share one exclusive run, so no other change that goes through the same
    // queue can take the name between them.
    return runExclusive(async () => {
      const sourceRoot = await roots.rootForChange(sourceProjectId, sourceScopeId, sourceThreadId);
      const destinationRoot = await roots.rootForChange(destinationProjectId, destinationScopeId, destinationThreadId);
      const source = await roots.resolveExistingEntry(sourceRoot, sourcePath);
      // Within one project the relative paths are enough to refuse this, before any target is
      // looked up.
      if (sourceProjectId === destinationProjectId) refuseOwnFolder(sourcePath, destinationDirectory, 'pasted');
      const name = basename(sourcePath);
      const target = await roots.resolveNewPath(destinationRoot, destinationDirectory, name);
      // One project may lie inside another, where the relative paths tell nothing.
      if (isInside(source.absolutePath, dirname(target.absolutePath)))
        throw new Error('A folder cannot be pasted into itself');
      const pasted = await (mode === 'move' ? moveEntry : copyEntry)(source, target);
      invalidate(destinationProjectId, destinationScopeId);
      // A move takes the entry out of the source tree, so that tree is stale too, unless it is the
      // very one just invalidated.
      if (sourceProjectId !== destinationProjectId || sourceScopeId !== destinationScopeId)
        invalidate(sourceProjectId, sourceScopeId);
      return pasted;
    });
  }

  importPaths(
    projectId: string,
    sourcePaths: readonly string[],
    destinationDirectory: string,
    scopeBucketId?: string,
    threadId?: string,
  ): Promise<ProjectFileEntry[]> {
    const { roots, runExclusive, invalidate } = this.#options;
    return runExclusive(async () => {
      const root = await roots.rootForChange(projectId, scopeBucketId, threadId);
      const destination = await roots.resolveExistingPath(root, destinationDirectory, true);
      const entries: ProjectFileEntry[] = [];
      // One after the other, since a free name is found by looking at the disk. Two sources called
      // report.pdf become report.pdf and report (1).pdf only if the first is there when the second
      // looks.
      for (const sourcePath of sourcePaths) entries.push(await this.#importOne(root, destination, sourcePath));
      invalidate(projectId, scopeBucketId);
      return entries;
    });
  }

  /** What already lies in the tree moves, everything else is copied. */
  dropPaths(
    projectId: string,
    droppedPaths: readonly string[],
    destinationDirectory: string,
    scopeBucketId?: string,
    threadId?: string,
  ): Promise<DroppedEntry[]> {
    const { roots, runExclusive, invalidate } = this.#options;
    return runExclusive(async () => {
      const root = await roots.rootForChange(projectId, scopeBucketId, threadId);
      const destination = await roots.resolveExistingPath(root, destinationDirectory, true);
      // Real paths in a set, so an entry dropped twice is handled once. Every path is checked
      // before the first one is moved or copied.
      const dropped = new Set<string>();
      for (const path of droppedPaths) {
        if (!isAbsolute(path)) throw new Error('Dropped paths must be absolute');
        // This must look at the path as it was given, since realpath below would already have
        // followed the link.
        if ((await lstat(path)).isSymbolicLink()) throw new Error('Symbolic links cannot be dropped');
        dropped.add(await realpath(path));
      }
      const answers: DroppedEntry[] = [];
      for (const path of dropped) {
        // Its folder carries it.
        if ([...dropped].some((other) => other !== path && isInside(other, path))) continue;
        // The root itself cannot move within its own tree. It goes the way of an import, which
        // refuses a folder that holds the destination.
        if (path === root || !isInside(root, path))
          answers.push({ entry: await this.#importOne(root, destination, path) });
        else {
          const movedFrom = relativePath(root, path);
          answers.push({ entry: await this.#moveWithinProject(root, movedFrom, destinationDirectory), movedFrom });
        }
      }
      invalidate(projectId, scopeBucketId);
      return answers;
    });
  }

  async #moveWithinProject(root: string, sourcePath: string, destinationDirectory: string): Promise<ProjectFileEntry> {
    const { roots } = this.#options;
    const source = await roots.resolveExistingEntry(root, sourcePath);
    const name = basename(sourcePath);
    // Cuts off the name and the slash before it: docs/guide.md has 13 characters, less 8 and 1
    // leaves docs. For guide.md the sum is -1, which the lower bound turns into the empty path of
    // the root.
    const parent = sourcePath.slice(0, Math.max(0, sourcePath.length - name.length - 1));
    // Without this answer the entry would meet its own name in resolveNewPath and be refused as a
    // clash.
    if (destinationDirectory === parent) return { name, path: sourcePath, kind: source.kind };
    refuseOwnFolder(sourcePath, destinationDirectory, 'moved');
    const target = await roots.resolveNewPath(root, destinationDirectory, name);
    return moveEntry(source, target);
  }

  async #importOne(root: string, destination: string, sourcePath: string): Promise<ProjectFileEntry> {
    const source = await resolveImport(sourcePath);
    const { absolutePath: from, kind } = source;
    // Both paths are resolved, so a detour through a link cannot hide the overlap. The copy would
    // otherwise read the folder it is writing.
    if (kind === 'directory' && isInside(from, destination)) throw new Error('A folder cannot be imported into itself');
    const absolutePath = await resolveImportTarget(destination, basename(from), kind === 'directory');
    const target = { absolutePath, relativePath: relativePath(root, absolutePath) };
    // The name comes from outside the tree and may have got a number, so the finished path is
    // checked before anything is written.
    validateRelativePath(target.relativePath);
    return copyEntry(source, target);
  }
}

async function resolveImport(sourcePath: string): Promise<Source> {
  if (!isAbsolute(sourcePath)) throw new Error('Import source must be an absolute filesystem path');
  if ((await lstat(sourcePath)).isSymbolicLink()) throw new Error('Symbolic links cannot be imported');
  // The entry itself is no link by now, but a folder above it may be. Later comparisons need the
  // real place.
  const path = await realpath(sourcePath);
  const info = await lstat(path);
  // Pipes, sockets and devices have no content that could be copied to an end.
  if (!info.isDirectory() && !info.isFile()) throw new Error('Only files and folders can be imported');
  return { absolutePath: path, kind: info.isDirectory() ? 'directory' : 'file' };
}

async function resolveImportTarget(destination: string, name: string, isDirectory: boolean): Promise<string> {
  // Folders have no extension: v1.2 becomes v1.2 (1), while archive.tar.gz becomes archive.tar
  // (1).gz. A dot at position 0, as in .env, leaves the whole name as the stem.
  const dot = isDirectory ? -1 : name.lastIndexOf('.');
  const [stem, extension] = dot > 0 ? [name.slice(0, dot), name.slice(dot)] : [name, ''];
  let candidate = join(destination, name);
  // The name is free only at the time of the look. If it is taken afterwards, the copy fails and
  // does not replace what is there.
  for (let count = 1; await pathExists(candidate); count += 1)
    candidate = join(destination, `${stem} (${count})${extension}`);
  return candidate;
}

/** Also to another disk, where it is copied, and only what has arrived goes. */
export async function moveEntry(source: Source, target: Target): Promise<ProjectFileEntry> {
  const { absolutePath: from, kind } = source;
  const { absolutePath: to, relativePath: path } = target;
  const entry = { name: basename(path), path, kind };
  try {
    // A plain rename would silently replace an existing file, so files go through moveToNew.
    await (kind === 'directory' ? rename : moveToNew)(from, to);
    return entry;
  } catch (error) {
    // Only a target on another file system leads on to the copy; every other failure ends the move
    // here.
    if (errorCode(error) !== 'EXDEV') throw error;
  }
  if (kind === 'file') {
    const copied = await copyFileWithTemp(from, to);
    // The copied state was taken before the copy began, so a write during it shows. If guide grows
    // by ", continued", the size goes from 5 to 16 and the source must stay.
    if (isSame(copied, await lstat(from))) {
      await removeOrUndo(from, to);
      return entry;
    }
    await rm(to, { force: true });
    throw new Error(`${basename(from)} was written to while it moved. It stays where it was.`);
  }
  // A link would be lost with the source, so the first one found ends the move. copyDirectory then
  // removes its target, and nothing has been deleted from the source yet.
  const copied = await copyDirectory(from, to, () => {
    throw new Error('Symbolic links cannot be copied');
  });
  await removeCopied(from, copied);
  // Lists what removeCopied left behind, relative to the folder. If the folder is gone, nothing
  // stayed and the entry has no `stayed` field.
  const stayed = await readdir(from, { recursive: true }).catch(whenMissing([]));
  return { ...entry, ...(stayed.length > 0 && { stayed }) };
}

/** What was written since the copy is in no other place. */
async function removeCopied(source: string, copied: ReadonlyMap<string, Stats>): Promise<void> {
  const removeIn = async (folder: string): Promise<void> => {
    for (const entry of await readdir(join(source, folder), { withFileTypes: true })) {
      const path = join(folder, entry.name);
      // A copied file goes only if it is unchanged. A file or link without a record is new and
      // stays, while sockets, pipes and devices go, since the copy passes over them.
      const before = copied.get(path);
      if (entry.isDirectory()) await removeIn(path);
      else if (before ? isSame(before, await lstat(join(source, path))) : !entry.isFile() && !entry.isSymbolicLink())
        await unlink(join(source, path));
    }
    // A folder that still holds something stays, and so do the folders above it. Subfolders are
    // handled first, so emptied ones no longer count here.
    await rmdir(join(source, folder)).catch(onErrorCode('ENOTEMPTY', undefined));
  };
  await removeIn('');
}

/**
 * The change time moves with writes and changes of rights, and unlike the modification time a
 * program cannot set it back through the usual calls.
 */
const isSame = (one: Stats, other: Stats): boolean => one.size === other.size && one.ctimeMs === other.ctimeMs;

/**
 * Whole or not at all. Tells of the links in it, which are left out, as sockets, pipes and devices are. Answers the files as
 * they were when they were copied.
 */
async function copyDirectory(
  source: string,
  target: string,
  leaveLink: (path: string) => void,
): Promise<Map<string, Stats>> {
  // Keys are relative to the source folder, just as removeCopied builds them when it walks the
  // source again.
  const copied = new Map<string, Stats>();
  const copyInto = async (folder: string): Promise<void> => {
    for (const entry of await readdir(join(source, folder), { withFileTypes: true })) {
      const path = join(folder, entry.name);
      if (entry.isSymbolicLink()) leaveLink(path);
      else if (entry.isFile()) copied.set(path, await copyFileWithTemp(join(source, path), join(target, path)));
      else if (entry.isDirectory()) {
        await mkdir(join(target, path));
        await copyInto(path);
      }
    }
  };
  // Fails if the target exists, and stands outside the cleanup below, so a folder that was already
  // there is not deleted.
  await mkdir(target);
  await copyInto('').catch(async (error: unknown) => {
    // A failed cleanup is swallowed so that the caller learns the error that stopped the copy.
    await rm(target, { recursive: true, force: true }).catch(() => undefined);
    throw error;
  });
  return copied;
}

/** The copy as an entry, with what is not in it. */
async function copyEntry(source: Source, { absolutePath, relativePath: path }: Target): Promise<ProjectFileEntry> {
  const links: string[] = [];
  if (source.kind === 'file') await copyFileWithTemp(source.absolutePath, absolutePath);
  else await copyDirectory(source.absolutePath, absolutePath, (link) => links.push(link));
  return { name: basename(path), path, kind: source.kind, ...(links.length > 0 && { withoutLinks: links }) };
}

/** The target appears complete or not at all, and never in place of another file. Answers what the source was before. */
async function copyFileWithTemp(source: string, target: string): Promise<Stats> {
  const temporary = temporaryBeside(target);
  // Taken before the copy: a state read afterwards would include a write that the copy may have
  // missed.
  const before = await lstat(source);
  try {
    // The copy refuses an existing temporary file. Where the file system can share blocks it
    // clones, otherwise it copies the bytes.
    await copyFile(source, temporary, constants.COPYFILE_EXCL | constants.COPYFILE_FICLONE);
    await moveToNew(temporary, target);
    return before;
  } finally {
    await rm(temporary, { force: true }).catch(() => {});
  }
}

/** A broken link is there too. */
async function pathExists(path: string): Promise<boolean> {
  return lstat(path).then(
    () => true,
    (error: unknown) => {
      // Other errors, such as a denied access, are passed on, since they do not show that the name
      // is free.
      if (isMissingPathError(error)) return false;
      throw error;
    },
  );
}

function refuseOwnFolder(sourcePath: string, destinationDirectory: string, verb: 'pasted' | 'moved'): void {
  // The slash keeps siblings apart: for docs, docs/inner is refused but docs-old is not.
  if (destinationDirectory === sourcePath || destinationDirectory.startsWith(`${sourcePath}/`))
    throw new Error(`A folder cannot be ${verb} into itself`);
}

function relativePath(root: string, path: string): string {
  return relative(root, path).split(sep).join('/');
}
