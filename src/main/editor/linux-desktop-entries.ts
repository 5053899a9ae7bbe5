/*
 * Finds the launchers of a Linux desktop and the pictures that go with them. The folders come from
 * the environment, their `.desktop` files are read and parsed into entries, and an entry can then
 * be looked up by the program it starts. Its `icon` is resolved to a data URL through the icon
 * folders, with a generic program picture available apart from that. Whatever cannot be read
 * counts as absent, so callers get fewer results and not an error.
 */
import { readdir, readFile } from 'node:fs/promises';
import { basename, extname, isAbsolute, join } from 'node:path';
import { mapInBatches } from '../../lib/async/work-queue.ts';

/** A launcher of the desktop. */
export interface LinuxDesktopEntry {
  path: string;
  name: string;
  /** A name in the icon theme, or a file. */
  icon: string;
  exec: string;
}

/**
 * Also the list of what can be shown: a picture with another ending is passed over.
 */
const ICON_TYPES: Readonly<Record<string, string>> = { '.svg': 'image/svg+xml', '.png': 'image/png' };
/**
 * Bounds how many files are read at the same time, as a desktop may have hundreds of launchers.
 */
const READ_AT_ONCE = 32;

export function desktopEntryFolders(env: NodeJS.ProcessEnv): string[] {
  const home = env['HOME'] ?? '';
  // `||` and not `??`, because a variable that is set but empty counts as unset.
  const own = env['XDG_DATA_HOME'] || join(home, '.local/share');
  const shared = (env['XDG_DATA_DIRS'] || '/usr/local/share:/usr/share').split(':').filter(Boolean);
  const folders = [
    own,
    ...shared,
    join(home, '.local/share/flatpak/exports/share'),
    '/var/lib/flatpak/exports/share',
    '/var/lib/snapd/desktop',
  ];
  // The set drops repeated folders and keeps the first place of each, so the user's own folder
  // stays in front.
  return [...new Set(folders)].map((folder) => join(folder, 'applications'));
}

/** Unreadable folders and files are left out. */
export async function loadLinuxDesktopEntries(folders: readonly string[]): Promise<LinuxDesktopEntry[]> {
  const lists = await Promise.all(
    folders.map((folder) =>
      readdir(folder).then(
        (names) => names.filter((name) => name.endsWith('.desktop')).map((name) => join(folder, name)),
        () => [],
      ),
    ),
  );
  const entries = await mapInBatches(lists.flat(), READ_AT_ONCE, async (path) => {
    const text = await readFile(path, 'utf8').catch(() => undefined);
    return text === undefined ? undefined : parseDesktopEntry(path, text);
  });
  return entries.filter((entry) => entry !== undefined);
}

export function parseDesktopEntry(path: string, text: string): LinuxDesktopEntry | undefined {
  // Takes what follows the heading; without one the section is empty, no name is found and the
  // file yields nothing.
  const [, section = ''] = text.split(/^\[Desktop Entry\]\s*$/m, 2);
  // Ends at the next heading, so the `Name` and `Exec` of a further action are not mistaken for
  // those of the launcher.
  const main = section.split(/^\[/m, 1)[0] ?? '';
  // A translated line such as `Name[de]=` does not match, since only spaces may stand between the
  // name and the equals sign.
  const field = (name: string): string => new RegExp(`^${name}\\s*=\\s*(.*)$`, 'm').exec(main)?.[1]?.trim() ?? '';
  const name = field('Name');
  return name === '' ? undefined : { path, name, icon: field('Icon'), exec: field('Exec') };
}

/** The launcher that starts the program, whatever folder it names it in. */
export function findLinuxDesktopEntryForExecutable(
  entries: readonly LinuxDesktopEntry[],
  program: string,
): LinuxDesktopEntry | undefined {
  const name = basename(program);
  // Any word of the command may be the program, as it can follow a wrapper: `env A=1 "/opt/x/code"
  // %F` matches '/usr/bin/code' by 'code'. Quoted text stays one word, and placeholders such as
  // `%F` are skipped. The first entry that matches wins.
  return entries.find(({ exec }) =>
    (exec.match(/(?:[^\s"']+|"[^"]*"|'[^']*')+/g) ?? [])
      .map((token) => token.replace(/^["']/, '').replace(/["']$/, ''))
      .some((token) => !token.startsWith('%') && basename(token) === name),
  );
}

/** As a data URL. The scalable picture comes first, then the largest. */
export async function readLinuxIcon(icon: string, home: string): Promise<string | undefined> {
  if (icon === '') return undefined;
  if (isAbsolute(icon)) return fileAsDataUrl(icon);
  // Only a known picture ending counts as one. 'org.kde.kate' seems to end in '.kate', so both
  // endings are still tried on it.
  const names = extname(icon) in ICON_TYPES ? [icon] : [`${icon}.svg`, `${icon}.png`];
  for (const theme of [
    join(home, '.local/share/icons/hicolor'),
    '/usr/local/share/icons/hicolor',
    '/usr/share/icons/hicolor',
  ]) {
    const sizes = await readdir(theme).catch(() => []);
    // Sizes are ordered within one theme folder, so a small picture in an earlier folder wins over
    // a large one in a later.
    for (const size of sizes.toSorted(byIconSize)) {
      for (const name of names) {
        const found = await fileAsDataUrl(join(theme, size, 'apps', name));
        if (found) return found;
      }
    }
  }
  // Tried last, as these pictures come without a choice of sizes.
  for (const name of names) {
    const found = await fileAsDataUrl(join('/usr/share/pixmaps', name));
    if (found) return found;
  }
  return undefined;
}

/** What the desktop shows for any program. */
export async function readProgramIcon(themes = '/usr/share/icons'): Promise<string | undefined> {
  // Any theme will do, and the first picture found is taken.
  for (const theme of await readdir(themes).catch(() => [])) {
    for (const size of ['32x32', '48x48', 'scalable']) {
      for (const type of Object.keys(ICON_TYPES)) {
        const found = await fileAsDataUrl(join(themes, theme, size, 'mimetypes', `application-x-executable${type}`));
        if (found) return found;
      }
    }
  }
  return undefined;
}

export function byIconSize(left: string, right: string): number {
  // Negative when only `left` is scalable, which puts it in front, and 0 when both are.
  if (left === 'scalable' || right === 'scalable') return Number(right === 'scalable') - Number(left === 'scalable');
  // Compares digits as numbers with the sides swapped, so '128x128' comes before '48x48'; as plain
  // text it would come after.
  return right.localeCompare(left, 'en', { numeric: true });
}

async function fileAsDataUrl(path: string): Promise<string | undefined> {
  // Decided by the ending alone, before anything is read.
  const type = ICON_TYPES[extname(path).toLowerCase()];
  if (type === undefined) return undefined;
  return readFile(path).then(
    (bytes) => `data:${type};base64,${bytes.toString('base64')}`,
    () => undefined,
  );
}
