import { execFile } from 'node:child_process';
import { copyFile, mkdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { desktopEntry, pathValue } from './desktop-entry.ts';

const run = promisify(execFile);
const FOLDERS = 'inode/directory';

interface MenuEntry {
  /** As people read it; windows say the same of themselves. */
  readonly name: string;
  /** As notices and the number on the icon name the program. */
  readonly id: string;
  readonly comment: string;
  /** The one file that the program is. The entry is seen only as long as that file is there. */
  readonly program: string;
  /** 128 pixels wide. */
  readonly icon: string;
}

/** Puts the program into the menu of a Linux desktop. An entry for the same file stays as its user may have changed it. */
export async function writeMenuEntry(
  { name, id, comment, program, icon }: MenuEntry,
  { home, env = process.env }: { readonly home: string; readonly env?: NodeJS.ProcessEnv },
): Promise<void> {
  const data = env.XDG_DATA_HOME || join(home, '.local/share');
  const [entries, icons] = [join(data, 'applications'), join(data, 'icons/hicolor/128x128/apps')];
  const path = join(entries, `${id}.desktop`);
  const more = {
    Comment: comment,
    Icon: id,
    StartupWMClass: name,
    Categories: 'Development;',
  };
  const current = await readFile(path, 'utf8').catch(() => '');
  const isKnown = current.includes(`TryExec=${pathValue(program)}\n`);
  if (isKnown && current.includes('\nMimeType=')) return;
  // The first program that offers to open folders would open all of them.
  const opener = await folderOpener(env);
  const opens = opener ? { MimeType: `${FOLDERS};` } : undefined;
  if (isKnown && !opens) return;
  await Promise.all([entries, icons].map((folder) => mkdir(folder, { recursive: true })));
  await copyFile(icon, join(icons, `${id}.png`));
  const entry = desktopEntry({ name, command: [program], takesPaths: true, more: { ...more, ...opens } });
  // One from before folders could be opened with the program.
  const extended = `${current.trimEnd().replace(/^(Exec=.*"$)/m, '$1 %F')}\nMimeType=${opens?.MimeType}\n`;
  await writeFile(path, isKnown ? extended : entry);
  // Menus look up there who opens what.
  await run('update-desktop-database', [entries], { env }).catch(() => undefined);
  // Where nobody has chosen one, a program from the home folder comes before those of the system.
  if (opener && (await folderOpener(env)) !== opener)
    await run('xdg-mime', ['default', opener, FOLDERS], { env }).catch(() => undefined);
}

/** The entry of the program that opens folders by itself; empty without one. */
function folderOpener(env: NodeJS.ProcessEnv): Promise<string> {
  return run('xdg-mime', ['query', 'default', FOLDERS], { env }).then(
    ({ stdout }) => stdout.trim(),
    () => '',
  );
}
