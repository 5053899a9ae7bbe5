/*
 * Drives the project file channels end to end, against real files in a temporary folder that is
 * made anew for each test. The handlers are registered with the real file service, validator and
 * trash, while dialogs, windows, the editor and the checkpoint manager are stubs. Those stubs note
 * what they were asked in arrays at the top, which the tests then compare. `invoke` plays the
 * page: it looks a handler up by channel and calls it with an empty event.
 */
import { createHash } from 'node:crypto';
import { mkdir, mkdtemp, readdir, readFile, realpath, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import type { AppConfig } from '../../lib/types/app-config.ts';
import type { Project } from '../../lib/types/project.ts';
import type { HandChangeRecorder } from '../checkpoints/changes-by-hand.ts';
import { ProjectFilesService } from '../editor/project-files-service.ts';
import { moveToTrash } from '../editor/system-trash.ts';
import { createBackgroundIo } from '../system/background-io.ts';
import { PrivilegedIpcValidator } from '../ipc/privileged-ipc-validator.ts';
import { registerProjectFileHandlers } from './project-file-handlers.ts';
import type { ProjectFileHandlerContext } from './project-file-handlers.ts';

const backgroundIo = createBackgroundIo();
const validator = new PrivilegedIpcValidator();
/**
 * Nothing empties these lists between tests, so an expected empty or exact list relies on the
 * earlier tests having added nothing to it.
 */
const saves: string[] = [];
const opened: string[] = [];
/**
 * While it holds anything, the stub reports that an agent is working in the tree.
 */
const atWork = new Set<string>();
const moves: unknown[][] = [];
let home: string;
let invoke: (channel: string, ...args: unknown[]) => Promise<unknown>;

beforeEach(async () => {
  // The temporary folder may itself lie behind a link, as on macOS. Without `realpath` the
  // expected paths would differ from the resolved ones that the handlers return.
  home = await realpath(await mkdtemp(join(tmpdir(), 'project-files-')));
  await mkdir(join(home, 'app/src'), { recursive: true });
  await writeFile(join(home, 'app/src/main.ts'), 'one');
  // Lies beside the project folder, not in it: the target that no channel may reach.
  await writeFile(join(home, 'secret.txt'), 'secret');
  // Link targets count from the link's own folder, so `way-out` leads to the secret file and
  // `away`, below, to the folder that holds both it and the project.
  await symlink('../secret.txt', join(home, 'app/way-out'));
  await symlink('..', join(home, 'app/away'));
  const project = { id: 'p', path: join(home, 'app'), source: 'local', name: 'App' } as Project;
  const handlers = new Map<string, (...args: unknown[]) => unknown>();
  // Both ways of registering fill the same map, so `invoke` can reach either kind of channel.
  const register = (name: string, handler: (...args: unknown[]) => unknown) => void handlers.set(name, handler);
  registerProjectFileHandlers({
    ipc: { handle: register, on: register } as unknown as ProjectFileHandlerContext['ipc'],
    shell: {
      windows: { all: () => [], focused: () => null },
      dialogs: { showSave: async () => join(home, 'copy.ts') },
    } as unknown as ProjectFileHandlerContext['shell'],
    storage: { getConfig: async () => ({ preferredEditor: 'code' }) as AppConfig },
    privilegedIpc: validator,
    projectFilesService: new ProjectFilesService({
      projects: { getProject: async (id) => (id === 'p' ? project : undefined), listProjects: () => [project] },
      scopeRoots: { resolveCompatibilityRoot: async () => null },
      backgroundIo,
    }),
    // A fixed platform and home put the trash below the temporary folder on every machine, out of
    // reach of the real one.
    moveToTrash: (path) => moveToTrash(path, { env: { HOME: home }, platform: 'linux' }),
    openInEditor: async (_editor, path) => void opened.push(path),
    // The file is noted only after the save succeeded, so a refused save leaves no entry.
    recordUserFileSave: async (file, save) => {
      const saved = await save();
      saves.push(file);
      return saved;
    },
    checkpointManager: {
      isWorkedIn: async () => atWork.size > 0,
      fingerprint: async () => ({}),
      // A fixed answer that names both ends of the one move tested below, as if comparing the tree
      // before and after had found it.
      diffFingerprints: () => ['docs/main.ts', 'src/main.ts'],
      noteUserMove: async (...move: unknown[]) => void moves.push(move),
    } as unknown as HandChangeRecorder,
    directoryPreviewService: { open: async (directory) => ({ url: `http://127.0.0.1:1${directory}/` }) },
  });
  // A bare name gets the `projectFiles:` prefix, a name with a colon is used as it is. Being
  // async, it also turns what a handler throws synchronously into a rejection, which `rejects`
  // needs.
  invoke = async (channel, ...args) =>
    handlers.get(channel.includes(':') ? channel : `projectFiles:${channel}`)?.({}, ...args);
});
afterEach(() => rm(home, { recursive: true }));

test('a draft is never written over what came to the disk meanwhile', async () => {
  const { revision } = (await invoke('read', 'p', 'src/main.ts')) as { revision: string };
  // Changes the file behind the editor's back, so the revision that was read no longer fits.
  await writeFile(join(home, 'app/src/main.ts'), 'two');
  await expect(invoke('save', 'p', 'src/main.ts', 'draft', revision)).rejects.toThrow(
    'This file changed on disk. Reload it before saving your draft.',
  );
  expect(await readFile(join(home, 'app/src/main.ts'), 'utf8')).toBe('two');
  expect(saves).toEqual([]);
  // Reading again gives the revision of `two`, and with it the same draft goes through.
  const current = (await invoke('read', 'p', 'src/main.ts')) as { revision: string };
  expect(await invoke('save', 'p', 'src/main.ts', 'draft', current.revision)).toMatchObject({ content: 'draft' });
  expect(saves).toEqual([join(home, 'app/src/main.ts')]);
  // The copy holds what is on disk, which is the draft that was just saved.
  expect(await invoke('saveAs', 'p', 'src/main.ts')).toBe(join(home, 'copy.ts'));
  expect(await readFile(join(home, 'copy.ts'), 'utf8')).toBe('draft');
  // The digest in capitals fails the format check, which comes before any comparison with the
  // file, so the message is a different one from above.
  await expect(invoke('save', 'p', 'src/main.ts', '', current.revision.toUpperCase())).rejects.toThrow(
    'must be a SHA-256 digest',
  );
});

test('no channel reaches beyond the project', async () => {
  // `read` and `resolveCitations` answer null for what they refuse, so they are checked apart from
  // the channels below, which reject.
  expect(await invoke('read', 'p', 'way-out')).toBeNull();
  expect(await invoke('read', 'p', '../secret.txt')).toBeNull();
  expect(await invoke('read', 'p', 'away/secret.txt')).toBeNull();
  expect(await invoke('resolveCitations', 'p', ['away/secret.txt', 'way-out'])).toEqual({
    'away/secret.txt': null,
    'way-out': null,
  });
  // The true digest of the secret file: a `save` below cannot be refused for a stale revision,
  // only for its path.
  const revision = createHash('sha256').update('secret').digest('hex');
  for (const [channel, ...args] of [
    ['list', '..'],
    ['getInfo', 'way-out'],
    ['measure', 'way-out'],
    ['delete', 'way-out'],
    ['rename', 'way-out', 'x'],
    ['saveAs', 'way-out'],
    ['createFile', '..', 'x'],
    ['createFile', '', '../x'],
    ['paste', 'way-out', 'p', 'src', 'copy'],
    ['importPaths', [join(home, 'secret.txt')], ''],
    ['dropPaths', [join(home, 'app/way-out')], 'src'],
    // Through a folder that is a link.
    ['list', 'away'],
    ['getInfo', 'away/secret.txt'],
    ['measure', 'away'],
    ['delete', 'away/secret.txt'],
    ['rename', 'away/secret.txt', 'x'],
    ['saveAs', 'away/secret.txt'],
    ['save', 'away/secret.txt', 'x', revision],
    ['save', 'way-out', 'x', revision],
    ['createFile', 'away', 'x'],
    ['createDirectory', 'away', 'x'],
    ['paste', 'src/main.ts', 'p', 'away', 'copy'],
    ['importPaths', [join(home, 'app/src/main.ts')], 'away'],
    ['dropPaths', [join(home, 'app/src/main.ts')], 'away'],
    ['openInEditor', 'away/secret.txt'],
    ['directoryPreview:open', 'away'],
  ] as const)
    await expect(invoke(channel, 'p', ...args), channel).rejects.toThrow();
  // A rejection alone would not prove that nothing happened first. A copy from `saveAs` or a trash
  // folder from `delete` would show up in the listing of `home`.
  expect(await readFile(join(home, 'secret.txt'), 'utf8')).toBe('secret');
  expect(await readdir(join(home, 'app/src'))).toEqual(['main.ts']);
  expect([await readdir(home), opened]).toEqual([['app', 'secret.txt'], []]);

  // The same import that was refused above works once the person has picked the file.
  await validator.registerUserSelectedFile(join(home, 'secret.txt'));
  expect(await invoke('importPaths', 'p', [join(home, 'secret.txt')], 'src')).toEqual([
    { name: 'secret.txt', path: 'src/secret.txt', kind: 'file' },
  ]);
});

test('what is deleted can be brought back', async () => {
  // Two files of the same path go to the trash one after the other, so the second must take
  // another name there: `main.2.ts`.
  await invoke('delete', 'p', 'src/main.ts');
  await writeFile(join(home, 'app/src/main.ts'), 'new');
  await invoke('delete', 'p', 'src/main.ts');
  const trash = join(home, '.local/share/Trash');
  expect(await invoke('list', 'p', 'src')).toEqual([]);
  expect(await readFile(join(trash, 'files/main.ts'), 'utf8')).toBe('one');
  expect(await readFile(join(trash, 'files/main.2.ts'), 'utf8')).toBe('new');
  expect(await readFile(join(trash, 'info/main.2.ts.trashinfo'), 'utf8')).toContain(
    `\nPath=${join(home, 'app/src/main.ts')}\n`,
  );
  // The handler remembers the latest deletion of a path, so `new` returns and `one` stays in the
  // trash.
  await invoke('bringBack', 'p', 'src/main.ts');
  expect(await readFile(join(home, 'app/src/main.ts'), 'utf8')).toBe('new');
  // Bringing back removes the file's entry and its info record together.
  expect([await readdir(join(trash, 'files')), await readdir(join(trash, 'info'))]).toEqual([
    ['main.ts'],
    ['main.ts.trashinfo'],
  ]);
  // Another file of that name stays.
  await invoke('delete', 'p', 'src/main.ts');
  // The place is taken before the file is asked back, and the newer content must survive.
  await writeFile(join(home, 'app/src/main.ts'), 'newer');
  await expect(invoke('bringBack', 'p', 'src/main.ts')).rejects.toThrow('Something else is called main.ts now.');
  expect(await readFile(join(home, 'app/src/main.ts'), 'utf8')).toBe('newer');
  // The longest name that a disk takes.
  const report = `${'報'.repeat(84)}.md`;
  // Each character takes 3 bytes in UTF-8, so the name has 84 × 3 + 3 = 255 bytes. No room is left
  // to append anything, such as `.trashinfo`, to the full name.
  await writeFile(join(home, 'app/src', report), 'long');
  await invoke('delete', 'p', `src/${report}`);
  await invoke('bringBack', 'p', `src/${report}`);
  expect(await readFile(join(home, 'app/src', report), 'utf8')).toBe('long');
});

test('what is dragged in from the project’s own folder has moved there, with all that agents did in it', async () => {
  await mkdir(join(home, 'app/docs'));
  const file = join(home, 'app/src/main.ts');
  // Sources of a drop must be admitted by the validator, even from the project's own folder, and
  // no project roots are set up for it here.
  await validator.registerUserSelectedFile(file);
  atWork.add('t');
  try {
    expect(await invoke('dropPaths', 'p', [file], 'docs')).toMatchObject([{ movedFrom: 'src/main.ts' }]);
  } finally {
    // The set is shared by all tests, so it is emptied even when the expectation fails.
    atWork.clear();
  }
  // The move is noted once, with the project, its root and both paths relative to that root.
  expect(moves).toEqual([['p', join(home, 'app'), 'src/main.ts', 'docs/main.ts']]);
});

test('a page of the project opens in the browser with the folder around it', async () => {
  // The space shows that the name is encoded in the address but stays plain in `entryFile`.
  await writeFile(join(home, 'app/src/a b.html'), '');
  const url = `http://127.0.0.1:1${home}/app/src/`;
  expect(await invoke('directoryPreview:open', 'p', 'src/a b.html')).toEqual({
    url: `${url}a%20b.html`,
    directory: 'src',
    entryFile: 'a b.html',
  });
  // A folder opens without an entry file, at the bare address of the folder.
  expect(await invoke('directoryPreview:open', 'p', 'src')).toEqual({ url, directory: 'src', entryFile: null });
  await expect(invoke('directoryPreview:open', 'p', 'src/main.ts')).rejects.toThrow(
    'Only a directory or an HTML file can be opened in the browser',
  );
});
