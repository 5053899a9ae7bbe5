import {
  constants,
  copyFile,
  cp,
  link,
  mkdir,
  readdir,
  realpath,
  rename,
  rm,
  rmdir,
  stat,
  symlink,
} from 'node:fs/promises';
import { basename, dirname, isAbsolute, join, resolve, sep } from 'node:path';
import { succeeds } from '../../../lib/async/succeeds.ts';
import { Logger } from '../../base/logger.ts';
import { writeWhole } from '../../base/stored-files.ts';
import { cacheLocation, type ModelCacheEnvironment, repositoryFolderName } from './model-caches.ts';
import { treeBytes } from './model-size.ts';

const WEIGHTS = /\.(?:safetensors|npz|gguf|bin|pth)$/i;
/** A model in several files is loaded by its first, which finds the others beside it. */
const PART = /-\d{5}-of-\d{5}\.gguf$/i;

/** Moves models out of the caches of their engines into a folder of the app, where no clean-up takes them. */
export class ModelAdoption {
  readonly #root: string;
  readonly #caches: ModelCacheEnvironment | undefined;

  constructor(root: string, caches?: ModelCacheEnvironment) {
    this.#root = root;
    this.#caches = caches;
  }

  /** A download that has finished. Null when it stays where it is. */
  async adoptLocalAiModel(reference: string, sourcePath: string): Promise<string | null> {
    const name = repositoryFolderName(reference);
    const source = sourcePath.trim();
    if (name === '' || !isAbsolute(source)) return null;
    if (isBelow(this.#root, source)) return source;
    // The path may be what some server claimed, and the source is removed in the end.
    return cacheLocation(source, this.#caches) ? this.#move(source, join(this.#root, name)) : null;
  }

  /** What a saved row names. Null when it needn't, or can't, be moved. */
  async adoptCachedModelPath(path: string): Promise<string | null> {
    const source = path.trim();
    if (!isAbsolute(source) || isBelow(this.#root, source)) return null;
    const location = cacheLocation(source, this.#caches);
    return location && this.#move(source, join(this.#root, location.name));
  }

  async #move(source: string, folder: string): Promise<string | null> {
    try {
      const isFolder = (await stat(source)).isDirectory();
      if (isFolder ? !(await holdsWeights(source)) : PART.test(source)) return null;
      const target = isFolder ? folder : join(folder, basename(source));
      // A cache may itself be a link to the app's folder, and another server may have brought the model here.
      if (await isSameFile(source, target)) return target;
      await (isFolder ? copyTree(source, target) : copyModelFile(source, target));
      await removeMovedSource(source, target);
      return target;
    } catch (error) {
      Logger.error('A model could not be moved out of its cache:', error);
      return null;
    }
  }
}

/** The copy appears whole or not at all, and holds what the links of the source lead to. */
async function copyTree(source: string, target: string): Promise<void> {
  await mkdir(dirname(target), { recursive: true });
  await writeWhole(target, async (temporary) => {
    const mode = constants.COPYFILE_FICLONE;
    await cp(source, temporary, { recursive: true, dereference: true, filter: isFileOrFolder, mode });
    await rm(target, { recursive: true, force: true });
  });
}

/** On the same disk both names lead to one file: gigabytes needn't be written again. */
async function copyModelFile(source: string, target: string): Promise<void> {
  if (!(await stat(source)).isFile()) throw new Error('That path is not a model file or folder');
  await mkdir(dirname(target), { recursive: true });
  const file = await realpath(source);
  await writeWhole(target, (temporary) => link(file, temporary).catch(() => copyFile(file, temporary)));
}

/** A copy of another size is no reason to lose the original. */
async function removeMovedSource(source: string, target: string): Promise<void> {
  const [before, after] = await Promise.all([treeBytes(source), treeBytes(target)]);
  if (before === 0 || before !== after) return;
  // In the hub's cache a file is a link to what was fetched: that takes the room, and other programs look for it.
  const fetched = await realpath(source);
  if (basename(dirname(fetched)) === 'blobs')
    return (await isSameFile(fetched, target)) ? undefined : replaceByLink(fetched, target);
  await rm(source, { recursive: true, force: true });
  const snapshots = dirname(source);
  const repository = dirname(snapshots);
  if (basename(snapshots) !== 'snapshots' || !basename(repository).startsWith('models--')) return;
  // The weights lie beside the snapshots, which only link to them; another snapshot still needs them.
  const isLast = await succeeds(rmdir(snapshots));
  if (isLast) await rm(repository, { recursive: true, force: true });
}

async function replaceByLink(path: string, target: string): Promise<void> {
  const next = `${path}.moved`;
  await rm(next, { force: true });
  await symlink(target, next);
  await rename(next, path);
}

async function isSameFile(one: string, other: string): Promise<boolean> {
  const [first, second] = await Promise.all([one, other].map((path) => stat(path, { bigint: true }).catch(() => null)));
  return first != null && first.ino === second?.ino && first.dev === second.dev;
}

async function holdsWeights(folder: string): Promise<boolean> {
  const names = await readdir(folder).catch(() => []);
  if (names.some((name) => WEIGHTS.test(name))) return true;
  for (const name of names) {
    const path = join(folder, name);
    const isFolder = await stat(path)
      .then((entry) => entry.isDirectory())
      .catch(() => false);
    if (isFolder && (await holdsWeights(path))) return true;
  }
  return false;
}

/** Fails on a link that leads nowhere: part of the model is still missing. */
async function isFileOrFolder(path: string): Promise<boolean> {
  const entry = await stat(path);
  return entry.isFile() || entry.isDirectory();
}

function isBelow(root: string, path: string): boolean {
  return resolve(path).startsWith(resolve(root) + sep);
}
