/*
 * Finds the films below a starters folder and copies one of them into a target folder. Listing and
 * copying go through the same check of a film, so a folder that the list leaves out cannot be
 * copied either. A copy first settles the name, then looks at the target, and only then writes.
 * The recursive copy and its caller share one array of finished paths, which serves as the answer
 * on success and as the list of what to delete on failure.
 */
import { constants } from 'node:fs';
import { copyFile, mkdir, readdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import {
  describeVideoProjectManifest,
  VIDEO_PROJECT_ENTRY,
  VIDEO_PROJECT_MANIFEST,
} from '../../../lib/design/composition-manifest.ts';
import { isFile } from '../../base/stored-files.ts';
import { VIDEO_RUNTIME_FILE } from '../render/install-runtime.ts';

/**
 * Lower-case letters and digits in groups joined by single hyphens: `title-card-2` passes, while
 * `Title`, `a--b` and `../a` do not. A name that passes is therefore a single folder directly
 * below the root.
 */
const STARTER_NAME_PATTERN = /^[a-z0-9]+(?:-[a-z0-9]+)*$/;

/** A film that comes with the app, from which a new one can be begun. */
export interface VideoStarter {
  name: string;
  seconds: number;
  /** Such as `1920x1080`. */
  frame: string;
}

export function startersRootOf(appFolder: string): string {
  return join(appFolder, 'resources/films');
}

export async function listVideoStarters(startersRoot: string): Promise<VideoStarter[]> {
  // A root that cannot be read counts as an empty one, so the caller of a copy is told that the
  // build has no films instead of getting a file system error.
  const entries = await readdir(startersRoot, { withFileTypes: true }).catch(() => []);
  const names = entries.filter((entry) => entry.isDirectory()).map(({ name }) => name);
  const found = await Promise.all(names.map((name) => readStarter(startersRoot, name)));
  return found.filter((starter) => starter !== undefined).toSorted((one, other) => one.name.localeCompare(other.name));
}

/** Never merges a starter into a composition that is there. Answers the copied files, relative to the target. */
export async function copyVideoStarter({
  name: given,
  startersRoot,
  target,
}: {
  name: string;
  startersRoot: string;
  target: string;
}): Promise<{ files: string[]; starter: VideoStarter }> {
  const name = given.trim();
  const starter = await readStarter(startersRoot, name);
  if (!starter) {
    const names = (await listVideoStarters(startersRoot)).map((each) => each.name);
    const available = names.length > 0 ? `The films are ${names.join(', ')}.` : 'This build has no films.';
    throw new Error(
      STARTER_NAME_PATTERN.test(name)
        ? `There is no film named "${name}" in this build. ${available}`
        : `"${given}" is not the name of a shipped film. ${available}`,
    );
  }
  // One of the two files is enough to refuse. Other files in the target are no obstacle here; a
  // clash with one of them makes the copy itself fail.
  const present = await Promise.all(
    [VIDEO_PROJECT_ENTRY, VIDEO_PROJECT_MANIFEST].map((file) => isFile(join(target, file))),
  );
  if (present.includes(true))
    throw new Error(
      'That folder already holds a composition. Name a folder that does not have one, or edit the composition that is there.',
    );
  // Filled while the copy runs, so after a failure halfway it holds just the files that were
  // finished.
  const files: string[] = [];
  try {
    await copyTree(join(startersRoot, name), target, '', files);
  } catch (error) {
    // Half a film would be taken for a composition that is there.
    await Promise.all(files.map((file) => rm(join(target, file), { force: true })));
    throw error;
  }
  return { files: files.toSorted(), starter };
}

/**
 * Undefined covers a malformed name, a missing entry file, and a manifest that is absent, is not
 * JSON or cannot be described. Throwing instead would let one broken folder reject the whole list,
 * which waits for all of them together.
 */
async function readStarter(startersRoot: string, name: string): Promise<VideoStarter | undefined> {
  if (!STARTER_NAME_PATTERN.test(name)) return undefined;
  const folder = join(startersRoot, name);
  try {
    if (!(await isFile(join(folder, VIDEO_PROJECT_ENTRY)))) return undefined;
    const manifest: unknown = JSON.parse(await readFile(join(folder, VIDEO_PROJECT_MANIFEST), 'utf8'));
    const { duration, width, height } = describeVideoProjectManifest(manifest);
    return { name, seconds: duration, frame: `${width}x${height}` };
  } catch {
    return undefined;
  }
}

/** Plain files and folders only. The runtime is written anew by the caller. */
async function copyTree(source: string, target: string, below: string, files: string[]): Promise<void> {
  await mkdir(join(target, below), { recursive: true });
  for (const entry of await readdir(join(source, below), { withFileTypes: true })) {
    // Relative to the film's root and joined with a slash on every platform. The runtime is
    // compared with this whole path, so a file of the same name in another folder is still copied.
    const path = below === '' ? entry.name : `${below}/${entry.name}`;
    if (path === VIDEO_RUNTIME_FILE) continue;
    if (entry.isDirectory()) await copyTree(source, target, path, files);
    else if (entry.isFile()) {
      // Fails if the file exists. As the path is noted only after a successful copy, the clean-up
      // does not delete a file that was in the target before.
      await copyFile(join(source, path), join(target, path), constants.COPYFILE_EXCL);
      files.push(path);
    }
  }
}
