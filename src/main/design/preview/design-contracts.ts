/*
 * Finds the design contracts of a project and replaces them with a single new one. Reading looks
 * in three folders and refuses a contract that is no regular file or is too large. Writing goes
 * through the same reading first, so such a refusal comes before anything has moved. It then
 * prepares the new text in a scratch file, renames the former contracts to backups and moves the
 * scratch file into place, undoing the renames if a step fails.
 */
import { randomUUID } from 'node:crypto';
import { lstat, readdir, readFile, realpath, rename, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { formatDateTime } from '../../../lib/formats/date-format.ts';
import { isInside } from '../../base/contained-path.ts';
import { moveToNew } from '../../base/replace-file.ts';
import { makeScratchFolder } from '../../base/scratch-folder.ts';

/**
 * Matches design.md and DESIGNS.MD alike. The anchor at the end keeps backups out, whose suffix
 * follows the .md.
 */
const CONTRACT_NAME = /^designs?\.md$/i;
/** Below the project, the first one first. */
const DESIGN_CONTRACT_DIRECTORIES = ['', 'apps', 'src'];
const PUBLISHED_NAME = 'DESIGN.md';
const MAX_CONTRACT_BYTES = 128 * 1024;

/** What a project has agreed on for its look. */
export interface DesignContract {
  /** To the root, with forward slashes. */
  path: string;
  content: string;
}

export interface PublishedContract {
  path: string;
  /** Where the former contracts went. */
  backups: string[];
  changedAt: string;
}

export async function readDesignContracts(root: string): Promise<DesignContract[]> {
  // Resolved first, because the folders below are resolved too and are compared with it.
  const canonical = await realpath(root);
  const contracts: DesignContract[] = [];
  const read = new Set<string>();
  for (const directory of DESIGN_CONTRACT_DIRECTORIES) {
    const folder = await realpath(join(canonical, directory)).catch(() => undefined);
    // A link may make one folder of two.
    if (folder === undefined || !isInside(canonical, folder) || read.has(folder)) continue;
    read.add(folder);
    const names = await readdir(folder).catch(() => []);
    for (const name of names.filter((each) => CONTRACT_NAME.test(each)).sort((a, b) => a.localeCompare(b))) {
      const path = directory === '' ? name : `${directory}/${name}`;
      // lstat doesn't follow links, so a contract that is itself a link is refused like a folder
      // of that name.
      const info = await lstat(join(folder, name));
      if (!info.isFile()) throw new Error(`Design contract ${name} must be a regular file`);
      if (info.size > MAX_CONTRACT_BYTES) throw new Error(`Design contract ${path} exceeds 128 KiB`);
      contracts.push({ path, content: await readFile(join(folder, name), 'utf8') });
    }
  }
  return contracts;
}

/** Roots whose contract is being replaced. */
const writing = new Set<string>();

/** Leaves one contract in the root and the former ones beside their places, or everything as it was. */
export async function writeDesignContract(root: string, markdown: unknown): Promise<PublishedContract> {
  // Two spellings of one root, such as through a link, resolve to the same key and so exclude each
  // other.
  const canonical = await realpath(root);
  if (writing.has(canonical)) throw new Error('Design contract generation is already publishing');
  // Nothing is awaited between the check and this line, so two calls can't both get past it.
  writing.add(canonical);
  try {
    return await publish(canonical, markdown);
  } finally {
    writing.delete(canonical);
  }
}

async function publish(root: string, markdown: unknown): Promise<PublishedContract> {
  // Anything but a string becomes empty text and is refused below. The limit counts bytes, with
  // the final line break included.
  const text = typeof markdown === 'string' ? `${markdown.trimEnd()}\n` : '';
  if (text.trim() === '' || Buffer.byteLength(text) > MAX_CONTRACT_BYTES)
    throw new TypeError('markdown must be nonempty and at most 128 KiB');
  const former = await readDesignContracts(root);
  const now = new Date();
  // Colons are replaced because Windows doesn't allow them in file names. The random part keeps
  // two backups of the same moment apart.
  const suffix = `-old-${now.toISOString().replaceAll(':', '-')}-${randomUUID().slice(0, 8)}`;
  const scratchFolder = join(root, '.tdl/tmp');
  await makeScratchFolder(scratchFolder);
  const scratch = join(scratchFolder, `design-contract-${randomUUID()}.md`);
  await writeFile(scratch, text, { flag: 'wx' });
  const backups: { path: string; backup: string }[] = [];
  try {
    for (const { path } of former) {
      // The former ones go first, as one of them may hold the very name that is published. Each is
      // noted only after its rename, so the list holds just what has to be moved back.
      await rename(join(root, path), join(root, path + suffix));
      backups.push({ path, backup: path + suffix });
    }
    // Unlike a rename it fails where somebody else has written a contract meanwhile.
    await moveToNew(scratch, join(root, PUBLISHED_NAME));
  } catch (error) {
    // Undone in reverse order. A backup that can't be moved back doesn't stop the others or hide
    // the error that led here.
    for (const { path, backup } of backups.toReversed())
      await moveToNew(join(root, backup), join(root, path)).catch(() => undefined);
    throw error;
  } finally {
    // After a successful move there is nothing left to remove, which force accepts.
    await rm(scratch, { force: true }).catch(() => undefined);
  }
  return { path: PUBLISHED_NAME, backups: backups.map(({ backup }) => backup), changedAt: formatDateTime(now) };
}
