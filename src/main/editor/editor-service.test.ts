/*
 * Checks how EditorService turns an editor's id and a path into a program start, and how desktop
 * entries and icons are found on Linux. The editors helper builds a service whose program search,
 * file checks and launches are replaced, so nothing is started when a project or file is opened;
 * the tests compare the recorded launches. Files are real and lie in a folder made anew for each
 * test, because the service asks the disk whether a target is a folder.
 */
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { EditorService, type EditorServiceOptions } from './editor-service.ts';
import {
  byIconSize,
  findLinuxDesktopEntryForExecutable,
  loadLinuxDesktopEntries,
  readLinuxIcon,
  readProgramIcon,
} from './linux-desktop-entries.ts';

let folder: string;
let file: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'editors-'));
  // The apostrophe, the space and the dollar sign would each break a command that doesn't quote
  // the path.
  file = join(folder, `it's $here.txt`);
  await writeFile(file, '');
});
afterEach(() => rm(folder, { recursive: true, force: true }));

function editors(platform: NodeJS.Platform, installed: readonly string[], more: Partial<EditorServiceOptions> = {}) {
  const launched: unknown[][] = [];
  const openDefault = vi.fn(async () => {});
  const service = new EditorService({
    platform,
    resources: '/none',
    openDefault,
    log: { dev: () => {}, info: () => {}, error: () => {} },
    // One list serves both lookups: bare names stand for programs on the search path, full paths
    // for files that exist.
    findProgram: async (name) => (installed.includes(name) ? `/bin/${name}` : undefined),
    exists: async (path) => installed.includes(path),
    // Records one flat row per launch: program, arguments and, only when a working folder was
    // given, an object with it at the end.
    launch: async (program, args, { cwd }) => void launched.push([program, ...args, ...(cwd ? [{ cwd }] : [])]),
    ...more,
  });
  return { service, launched, openDefault };
}

it('opens projects and files on Linux in what is installed', async () => {
  const { service, launched, openDefault } = editors('linux', ['code', 'kitty', 'gnome-terminal']);
  for (const id of ['vscode', 'kitty', 'terminal']) await service.openInEditor(id, folder);
  for (const id of ['vscode', 'kitty', 'terminal']) await service.openInEditor(id, file, 'file');
  expect(launched).toEqual([
    ['/bin/code', folder],
    ['/bin/kitty', `--directory=${folder}`],
    ['/bin/gnome-terminal', { cwd: folder }],
    ['/bin/code', file],
    ['/bin/kitty', 'vim', '--', file, { cwd: folder }],
    ['/bin/gnome-terminal', '--', 'vim', '--', file, { cwd: folder }],
  ]);
  // An editor that isn't installed, two ids that aren't in the table and the system itself all end
  // at the system's own choice.
  for (const id of ['webstorm', '', 'no such editor', 'system']) await service.openInEditor(id, folder);
  expect(openDefault.mock.calls).toEqual([[folder], [folder], [folder], [folder]]);
});

it('falls back to the system when a program does not start', async () => {
  const launch = () => Promise.reject(new Error('ENOENT'));
  const linux = editors('linux', ['code', 'xterm'], { launch });
  await linux.service.openInEditor('vscode', folder);
  // A file for a terminal has no second way: the error reaches the caller, and openDefault keeps
  // its single call from the folder above.
  await expect(linux.service.openInEditor('terminal', file, 'file')).rejects.toThrow(
    'xterm could not be started: ENOENT',
  );
  expect(linux.openDefault.mock.calls).toEqual([[folder]]);
  const mac = editors('darwin', [], { launch });
  // Here two steps fail to find or start anything: no program is found, then `open` is refused,
  // and only then does the system's choice follow.
  await mac.service.openInEditor('zed', folder);
  expect(mac.openDefault.mock.calls).toEqual([[folder]]);
});

it('drives the terminals of macOS, with every path as an argument or quoted', async () => {
  const { service, launched } = editors('darwin', []);
  for (const id of ['zed', 'ghostty', 'alacritty']) await service.openInEditor(id, folder);
  for (const id of ['iterm2', 'ghostty', 'warp']) await service.openInEditor(id, file, 'file');
  expect(launched.slice(0, 3)).toEqual([
    ['open', '-a', 'Zed', folder],
    ['open', '-a', 'Ghostty', folder],
    ['open', '-a', 'Alacritty', '-n', '--args', '--working-directory', folder],
  ]);
  const [script, ghostty, warp] = launched.slice(3);
  // The two paths must be the last arguments of osascript, and the folder must not appear anywhere
  // in the script before them.
  expect([script?.[0], script?.slice(-2), script?.slice(0, -2).join(' ').includes(folder)]).toEqual([
    'osascript',
    [folder, file],
    false,
  ]);
  // Within single quotes an apostrophe is written by closing the quote, adding it in double quotes
  // and opening the quote again.
  expect(ghostty?.at(-1)).toBe(`--initial-command=shell:vim -- '${file.replaceAll("'", `'"'"'`)}'`);
  expect(warp).toEqual(['open', '-a', 'Warp', expect.stringMatching(/reroruv-vim-[0-9a-f]{16}\.command$/)]);
  // The service's own removal waits a minute on a timer that doesn't keep the process alive, so
  // the test clears the script away itself.
  await rm(String(warp?.[3]));
});

it('finds the icons of the desktop', async () => {
  const entry = (name: string, exec: string, icon = '') =>
    writeFile(
      join(folder, `${name}.desktop`),
      `[Desktop Entry]\nName=${name}\nExec=${exec}\nIcon=${icon}\n[Desktop Action x]\nName=Other\n`,
    );
  // The program is found behind `env` and its assignment, by its file name alone: /usr/bin/editor
  // matches /opt/my tools/editor. The second entry shows that a placeholder such as %F is no
  // program.
  await entry('One', 'env A=1 "/opt/my tools/editor" --new %F');
  await entry('Two', '%F other');
  const entries = await loadLinuxDesktopEntries([join(folder, 'missing'), folder]);
  expect([
    findLinuxDesktopEntryForExecutable(entries, '/usr/bin/editor')?.name,
    findLinuxDesktopEntryForExecutable(entries, '%F'),
  ]).toEqual(['One', undefined]);
  expect(['48x48', 'scalable', '256x256', '512x512'].toSorted(byIconSize)).toEqual([
    'scalable',
    '512x512',
    '256x256',
    '48x48',
  ]);
  for (const size of ['48x48', '256x256']) {
    const apps = join(folder, '.local/share/icons/hicolor', size, 'apps');
    await mkdir(apps, { recursive: true });
    // Each file contains the name of its size, so the data URL shows that the larger icon was
    // chosen.
    await writeFile(join(apps, 'my-editor.png'), size);
  }
  expect(await readLinuxIcon('my-editor', folder)).toBe(`data:image/png;base64,${btoa('256x256')}`);
  const generic = join(folder, 'themes/Some/48x48/mimetypes');
  await mkdir(generic, { recursive: true });
  await writeFile(join(generic, 'application-x-executable.png'), 'any');
  expect(await readProgramIcon(join(folder, 'themes'))).toBe(`data:image/png;base64,${btoa('any')}`);
});

it('tells which programs this computer has', async () => {
  const found = await editors('linux', ['zed']).service.detect();
  // Name and icon are left out because they depend on the folder handler of the computer that runs
  // the test.
  expect(found[0]).toMatchObject({ id: 'system', available: true });
  expect(found.filter(({ available }) => available).map(({ id }) => id)).toEqual(['system', 'zed']);
});
