import { readdir, stat } from 'node:fs/promises';
import type { Stats } from 'node:fs';
import { join } from 'node:path';
import {
  type CompositionManifest,
  describeVideoProjectManifest,
  VIDEO_PROJECT_MANIFEST,
} from '../../../lib/design/composition-manifest.ts';
import { folderName } from '../../../lib/design/work-roots.ts';
import { whenMissing } from '../../../lib/error-code.ts';
import { errorText } from '../../../lib/error-text.ts';
import type { WorkFolderEntry } from '../../../lib/types/design.ts';
import type { AuthoredWorkKind } from '../../../lib/types/thread.ts';
import { mapInBatches } from '../../../lib/async/work-queue.ts';
import { readPlainText } from '../../base/read-plain-file.ts';
import { listDesignScreens } from '../screens.ts';
import { SERVED_FOLDER_ENTRY_FILE } from './served-folder.ts';

/** Enough to see a change of any screen, few enough to stay quick in a folder full of frames. */
const MAX_STAMPED_FILES = 200;
export const FOLDERS_AT_ONCE = 8;

/** The folders of the kind that lie one level below a root, from disk, the newest first. */
export async function listProjectWorkFolders(
  projectPath: string,
  root: string,
  kind: AuthoredWorkKind,
): Promise<WorkFolderEntry[]> {
  const names = (await readdir(join(projectPath, root), { withFileTypes: true }).catch(() => []))
    .filter((entry) => entry.isDirectory() && !entry.name.startsWith('.'))
    .map(({ name }) => name);
  const found = await mapInBatches(names, FOLDERS_AT_ONCE, async (name) => {
    const directory = `${root}/${name}`;
    return (await holdsWorkOfKind(projectPath, directory, kind)) ? describe(projectPath, directory) : undefined;
  });
  return newestFirst(found.filter((entry) => entry !== undefined));
}

/** Undefined when there is no such folder. */
export async function readWorkFolder(projectPath: string, directory: string): Promise<WorkFolderEntry | undefined> {
  return (await isFolder(join(projectPath, directory))) ? describe(projectPath, directory) : undefined;
}

/** Fails when the disk doesn't say. */
export async function isFolder(path: string): Promise<boolean> {
  const info = await stat(path).catch(whenMissing(undefined));
  return info?.isDirectory() ?? false;
}

/** On a disk that is unplugged, or moved: what lies in it is not gone. */
export async function requireProjectFolder(path: string): Promise<void> {
  if (!(await isFolder(path))) throw new Error('The folder of the project is not there');
}

/** A composition has its manifest; any other folder with a page is a design. */
export async function holdsWorkOfKind(
  projectPath: string,
  directory: string,
  kind: AuthoredWorkKind,
): Promise<boolean> {
  const folder = join(projectPath, directory);
  const manifest = await statOf(join(folder, VIDEO_PROJECT_MANIFEST));
  if (manifest?.isFile()) return kind === 'video';
  return kind === 'design' && (await listDesignScreens(folder)).length > 0;
}

/** Undefined when the folder holds none that can be read. */
export async function readCompositionManifest(folder: string): Promise<CompositionManifest | undefined> {
  return loadCompositionManifest(folder, folder).catch(() => undefined);
}

/** Fails with what is wrong with it, for whoever knows the folder as `display`. */
export async function loadCompositionManifest(folder: string, display: string): Promise<CompositionManifest> {
  const text = await readPlainText(join(folder, VIDEO_PROJECT_MANIFEST)).catch((cause: unknown) => {
    throw new Error(`"${display}" is no composition yet: it has no ${VIDEO_PROJECT_MANIFEST}.`, { cause });
  });
  try {
    return describeVideoProjectManifest(JSON.parse(text));
  } catch (cause) {
    throw new Error(`The composition "${display}" cannot be used: ${errorText(cause)}`, { cause });
  }
}

export function newestFirst(entries: readonly WorkFolderEntry[]): WorkFolderEntry[] {
  return entries.toSorted((a, b) => b.updatedAt - a.updatedAt);
}

async function describe(projectPath: string, directory: string): Promise<WorkFolderEntry> {
  const folder = join(projectPath, directory);
  const [entry, stamps] = await Promise.all([statOf(join(folder, SERVED_FOLDER_ENTRY_FILE)), folderStamps(folder)]);
  return {
    directory,
    name: folderName(directory),
    hasEntry: entry?.isFile() ?? false,
    ...stamps,
    creatorThreadId: null,
    missing: false,
  };
}

/** Changing a file's content leaves its folder's time as it was. */
async function folderStamps(folder: string): Promise<Pick<WorkFolderEntry, 'createdAt' | 'updatedAt'>> {
  const info = await statOf(folder);
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const files = await Promise.all(
    entries
      .slice(0, MAX_STAMPED_FILES)
      .filter((entry) => entry.isFile())
      .map(({ name }) => statOf(join(folder, name))),
  );
  return {
    createdAt: Math.round(info?.birthtimeMs || info?.ctimeMs || 0),
    updatedAt: Math.round(Math.max(info?.mtimeMs ?? 0, ...files.map((file) => file?.mtimeMs ?? 0))),
  };
}

function statOf(path: string): Promise<Stats | undefined> {
  return stat(path).catch(() => undefined);
}
