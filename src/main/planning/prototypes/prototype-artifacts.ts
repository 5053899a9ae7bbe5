/*
 * Turns a folder of files that an agent wrote into a recorded prototype. The paths are derived
 * from the project, feature and prototype id; then the folder is checked, measured and hashed, its
 * record is written into it, and a link in the preview folder is pointed at it. The checks of the
 * content all come before the first write, so a refused prototype leaves no new record. The
 * functions share no state but the disk.
 */
import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { lstat, mkdir, readdir, readlink, realpath, rm, symlink, writeFile } from 'node:fs/promises';
import { dirname, isAbsolute, join, normalize, resolve } from 'node:path';
import { SAFE_PROTOTYPE_ID } from '../../../lib/planning/prototype-plan.ts';
import { featureArtifactDirectory } from '../../../lib/slug.ts';
import type { PrototypeArtifact } from '../../../lib/types/planning/brainstorm.ts';
import { isInside } from '../../base/contained-path.ts';
import { replaceFile } from '../../base/replace-file.ts';

export const PROTOTYPE_ASSET_BYTE_LIMIT = 25 * 1024 * 1024;
/**
 * Holds for the sum of all files in one prototype's folder: four files of 25 MiB just fit, and one
 * byte more is refused.
 */
const PROTOTYPE_SESSION_BYTE_LIMIT = 100 * 1024 * 1024;
const READ_SIZE = 256 * 1024;
/**
 * Without dots and slashes a slug stays a single path segment when it is joined below. It has at
 * most 128 characters; "Checkout" and "-checkout" both fail.
 */
const SAFE_FEATURE = /^[a-z0-9][a-z0-9-]{0,127}$/;
const MANIFEST = 'prototype.json';
const PREVIEW_FOLDER = 'tdl';

export interface PrototypeArtifactPaths {
  /** The folder that the agent writes. */
  canonicalRoot: string;
  /** A visible way to it in the project. */
  previewRoot: string;
  previewSlug: string;
  /** Relative to the project, with forward slashes. */
  artifactPath: string;
  previewPath: string;
}

export interface PrototypeArtifactInput extends Pick<PrototypeArtifact, 'fidelity' | 'title' | 'entryFile'> {
  projectRoot: string;
  featureSlug: string;
  prototypeId: string;
  parentPrototypeId?: string;
  /**
   * The time of finalizing is used where this is left out.
   */
  createdAt?: number;
}

/**
 * Computes paths without touching the disk. For /p, "checkout" and "L1" the preview slug is
 * "checkout-l1" and the preview path "tdl/checkout-l1/", while the artifact path keeps the capital
 * L.
 */
export function resolvePrototypeArtifactPaths(
  projectRoot: string,
  featureSlug: string,
  prototypeId: string,
): PrototypeArtifactPaths {
  if (!isAbsolute(projectRoot)) throw new TypeError('Project root must be absolute');
  if (!SAFE_FEATURE.test(featureSlug)) throw new TypeError('Invalid feature slug');
  if (!SAFE_PROTOTYPE_ID.test(prototypeId)) throw new TypeError('Invalid prototype identifier');
  const previewSlug = `${featureSlug}-${prototypeId.toLowerCase()}`;
  const artifactPath = `${featureArtifactDirectory(featureSlug)}/prototypes/${prototypeId}`;
  return {
    canonicalRoot: join(projectRoot, artifactPath),
    previewRoot: join(projectRoot, PREVIEW_FOLDER, previewSlug),
    previewSlug,
    artifactPath,
    previewPath: `${PREVIEW_FOLDER}/${previewSlug}/`,
  };
}

/** Checks and measures what an agent wrote, records it beside the files, and links it into the project's preview folder. */
export async function finalizePrototypeArtifact(input: PrototypeArtifactInput): Promise<PrototypeArtifact> {
  const paths = resolvePrototypeArtifactPaths(input.projectRoot, input.featureSlug, input.prototypeId);
  // Throws if the agent never made the folder.
  const folder = await realpath(paths.canonicalRoot);
  // A link would lead out of the project's own documents.
  assertInside(await realpath(dirname(paths.canonicalRoot)), folder, 'Artifact');
  // An absolute entry file would replace the folder in resolve, and "../index.html" would climb
  // out of it, so the result is checked and not the input.
  const entry = resolve(folder, input.entryFile);
  assertInside(folder, entry, 'Prototype entry file');
  // lstat does not follow links, so a link to a regular file is refused too.
  if (!(await lstat(entry)).isFile()) throw new TypeError('Prototype entry file must be a regular file');
  const contentHash = await hashOfFolder(folder);
  const title = input.title.trim();
  if (!title) throw new TypeError('Prototype title is required');
  const artifact: PrototypeArtifact = {
    id: input.prototypeId,
    fidelity: input.fidelity,
    title,
    ...(input.parentPrototypeId !== undefined && { parentPrototypeId: input.parentPrototypeId }),
    entryFile: input.entryFile,
    artifactPath: paths.artifactPath,
    previewPath: paths.previewPath,
    contentHash,
    createdAt: input.createdAt ?? Date.now(),
  };
  // Written after the hash was taken, so the record does not count towards its own hash.
  await replaceFile(join(folder, MANIFEST), `${JSON.stringify(artifact, null, 2)}\n`);
  await ensurePreviewLink(paths);
  return artifact;
}

/**
 * Compares paths as given and does not resolve links; callers that care about links pass real
 * paths.
 */
function assertInside(root: string, path: string, label: string): void {
  if (!isInside(root, path)) throw new TypeError(`${label} escapes its approved root`);
}

/** Of the contents alone: a file may move within the folder. */
async function hashOfFolder(root: string): Promise<string> {
  const hashes: string[] = [];
  let bytes = 0;
  const folders = [root];
  // The list grows while it is walked: subfolders pushed below are visited by this same loop,
  // which covers the whole tree without recursion.
  for (const folder of folders) {
    for (const name of await readdir(folder)) {
      const path = join(folder, name);
      // With stat a link would look like its target and slip past the next check.
      const entry = await lstat(path);
      if (entry.isSymbolicLink()) throw new TypeError('Prototype assets cannot contain symlinks');
      if (entry.isDirectory()) folders.push(path);
      if (!entry.isFile()) continue;
      if (entry.size > PROTOTYPE_ASSET_BYTE_LIMIT)
        throw new RangeError(`Prototype asset exceeds ${PROTOTYPE_ASSET_BYTE_LIMIT} bytes`);
      // Sizes are added up before the file is read, so a folder over the limit is refused without
      // hashing the file that exceeds it.
      bytes += entry.size;
      if (bytes > PROTOTYPE_SESSION_BYTE_LIMIT)
        throw new RangeError(`Prototype session exceeds ${PROTOTYPE_SESSION_BYTE_LIMIT} bytes`);
      hashes.push(await hashOfFile(path));
    }
  }
  // Sorting makes the result independent of names and of the order in which readdir lists them.
  return createHash('sha256')
    .update(JSON.stringify({ bytes, hashes: hashes.toSorted() }))
    .digest('hex');
}

async function hashOfFile(path: string): Promise<string> {
  const hash = createHash('sha256');
  // Read in pieces, so that a large asset is never held in memory whole.
  for await (const chunk of createReadStream(path, { highWaterMark: READ_SIZE })) hash.update(chunk);
  return hash.digest('hex');
}

/** The link of a project that was moved or copied leads to where the project was. */
async function ensurePreviewLink(paths: PrototypeArtifactPaths): Promise<void> {
  const { previewRoot, canonicalRoot, previewPath, artifactPath } = paths;
  await ensurePreviewFolder(dirname(previewRoot));
  // Only a missing path counts as free; any other error is passed on.
  const existing = await lstat(previewRoot).catch((error: NodeJS.ErrnoException) => {
    if (error.code !== 'ENOENT') throw error;
  });
  if (existing) {
    const target = existing.isSymbolicLink() ? resolve(dirname(previewRoot), await readlink(previewRoot)) : '';
    // Only the end of the target is compared. A link to /old/.tdl/specs/checkout/prototypes/L1 is
    // thus recognized after the project moved, and replaced. A real folder or a link to elsewhere
    // is not ours to remove and stops here.
    if (!target.endsWith(normalize(`/${artifactPath}`)))
      throw new Error(`Prototype preview path already exists: ${previewPath}`);
    // Removes the link itself, not the files it leads to.
    await rm(previewRoot);
  }
  // A junction needs no special rights on Windows, but an absolute target, which the check of the
  // project root provides.
  await symlink(canonicalRoot, previewRoot, process.platform === 'win32' ? 'junction' : 'dir');
  if ((await realpath(previewRoot)) !== (await realpath(canonicalRoot)))
    throw new Error('Prototype preview link resolves to an unexpected target');
}

/** One that is made here keeps itself out of git; one that the user has stays as it is. */
async function ensurePreviewFolder(folder: string): Promise<void> {
  // With recursive, mkdir answers undefined if the folder was there already, which tells a new
  // folder from the user's own.
  const created = await mkdir(folder, { recursive: true });
  if (created !== undefined) await writeFile(join(folder, '.gitignore'), '*\n');
}
