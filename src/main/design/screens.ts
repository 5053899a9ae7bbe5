import { lstat, readdir } from 'node:fs/promises';
import type { Dirent } from 'node:fs';
import { join } from 'node:path';
import { designScreenName, isCanvasEntry, MAX_DESIGN_SCREENS } from '../../lib/design/screen-entries.ts';
import type { DesignScreen } from '../../lib/types/design.ts';
import { SERVED_FOLDER_ENTRY_FILE } from './roots/served-folder.ts';

const SCREEN_EXTENSION = '.html';

type Page = Omit<DesignScreen, 'name'>;

/** The pages that a board shows. */
export async function listDesignScreens(absoluteFolder: string): Promise<DesignScreen[]> {
  return (await listAllDesignScreens(absoluteFolder)).slice(0, MAX_DESIGN_SCREENS);
}

/** The pages of a design, its first page at the top, then those one folder below. A folder that is missing has none. */
export async function listAllDesignScreens(absoluteFolder: string): Promise<DesignScreen[]> {
  const entries = await listed(absoluteFolder);
  const own = await pagesOf(absoluteFolder, entries);
  const first = own.filter(({ entry }) => entry === SERVED_FOLDER_ENTRY_FILE);
  const pages = [...first, ...own.filter((page) => !first.includes(page))];
  for (const folder of entries.filter((entry) => entry.isDirectory()).sort(byName)) {
    const path = join(absoluteFolder, folder.name);
    pages.push(...(await pagesOf(path, await listed(path), `${folder.name}/`)));
  }
  return pages
    .filter(({ entry }) => !isCanvasEntry(entry))
    .map((page) => ({ ...page, name: designScreenName(page.entry) }));
}

/** A name with a dot is hidden, one with an underscore is a part that pages include. */
async function listed(folder: string): Promise<Dirent[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  return entries.filter(({ name }) => !/^[._]/.test(name));
}

async function pagesOf(folder: string, entries: readonly Dirent[], prefix = ''): Promise<Page[]> {
  const files = entries.filter((entry) => entry.isFile() && entry.name.toLowerCase().endsWith(SCREEN_EXTENSION));
  const pages = await Promise.all(
    files.sort(byName).map(async ({ name }) => {
      const info = await lstat(join(folder, name)).catch(() => undefined);
      return info && { entry: prefix + name, updatedAt: Math.round(info.mtimeMs) };
    }),
  );
  return pages.filter((page) => page !== undefined);
}

function byName(a: Dirent, b: Dirent): number {
  return a.name.localeCompare(b.name);
}
