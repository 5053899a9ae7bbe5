/*
 * Drives the project file service against real files in a temporary folder, and checks its helpers
 * for paths, texts and folder sizes beside it. Before each test a new tree is built with a file,
 * links of several kinds and a folder outside the project, and a new service is set over it;
 * afterwards the tree is deleted. Most checks compare the service's answer with what then lies on
 * disk. The tests of saving also play another program that writes the same file at an awkward
 * moment, some of them by stepping in at the rename that puts the new text in place.
 */
import {
  appendFile,
  chmod,
  chown,
  mkdir,
  mkdtemp,
  open,
  readdir,
  readFile,
  readlink,
  realpath,
  rename,
  rm,
  stat,
  symlink,
  writeFile,
} from 'node:fs/promises';
import disk from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Project } from '../../lib/types/project.ts';
import { createBackgroundIo } from '../system/background-io.ts';
import { measureDirectorySize } from './project-files/directory-size.ts';
import { decodeText, validateEntryName, validateRelativePath } from './project-files/project-files-paths.ts';
import { ProjectFilesService } from './project-files-service.ts';

const backgroundIo = createBackgroundIo();
let home: string;
let root: string;
let files: ProjectFilesService;
/**
 * Where a scope's folder lies below `home`; a scope without an entry uses its own name. The
 * service's callback reads it at each lookup, so a test can move a scope while the service lives.
 */
let scopeFolders: Record<string, string>;

beforeEach(async () => {
  // The temporary folder may itself be reached through a link, as on macOS. The service answers
  // with real paths, so the expected ones must be built on a real path too.
  home = await realpath(await mkdtemp(join(tmpdir(), 'files-')));
  root = join(home, 'app');
  await mkdir(join(root, 'docs'), { recursive: true });
  await mkdir(join(home, 'outside'));
  // The byte order mark takes three bytes in UTF-8 and `hello` five, which gives the size of 8
  // that later tests expect.
  await writeFile(join(root, 'docs/guide.md'), '\uFEFFhello');
  await writeFile(join(home, 'outside/secret'), 'x');
  // The four links cover a file inside, a file outside, a folder outside and a target that doesn't
  // exist.
  await symlink('docs/guide.md', join(root, 'link'));
  await symlink('../outside/secret', join(root, 'escape'));
  await symlink('../outside', join(root, 'away'));
  await symlink('nowhere', join(root, 'broken'));
  const project = (id: string, path: string, source: 'local' | 'ssh' = 'local') =>
    ({ id, path, source, name: id }) as Project;
  // The folders are nested on purpose: `home` holds `root`, and `root` holds `docs`. A file in
  // `docs` thus lies in three projects at once, which the test of the innermost project needs.
  const projects = [
    project('inbox', home),
    project('p', root),
    project('inner', join(root, 'docs')),
    project('remote', '/srv', 'ssh'),
  ];
  scopeFolders = {};
  // No `fileIndex` is given, so invalidating does nothing here and a search would be refused.
  files = new ProjectFilesService({
    projects: { getProject: async (id) => projects.find((each) => each.id === id), listProjects: () => projects },
    backgroundIo,
    scopeRoots: { resolveCompatibilityRoot: async (_project, scope) => join(home, scopeFolders[scope] ?? scope) },
    threadWorkspaces: { chatWorkspace: { resolve: () => join(home, 'outside') } },
  });
});
afterEach(() => rm(home, { recursive: true }));

// The second column is a piece of the error's message, so each path must fail for its own reason
// and not just fail.
test.each([
  ['a//b', 'normalized'],
  ['a/', 'normalized'],
  ['/a', 'relative'],
  ['c:notes', 'relative'],
  ['./a', 'not available'],
  ['a/../b', 'not available'],
  ['a\\b', 'unsupported'],
  ['a\0', 'unsupported'],
  ['', 'required'],
  ['a'.repeat(4097), 'too long'],
])('the path %j is refused', (path, reason) => expect(() => validateRelativePath(path)).toThrow(reason));

test('names and texts are held to what the tree and its editor can show', () => {
  // A colon is refused in `c:notes` at the start of a path but allowed in a later segment, and
  // `..x` is an ordinary name although it starts with two dots.
  expect(validateRelativePath('docs/c:notes/..x')).toEqual(['docs', 'c:notes', '..x']);
  for (const name of ['', '.', '..', 'a/b', 'a'.repeat(256)])
    expect(() => validateEntryName(name)).toThrow('one valid path segment');
  // A zero byte is valid UTF-8, so it needs a check of its own; 0xff occurs in no UTF-8 text.
  expect(() => decodeText(Uint8Array.of(65, 0))).toThrow('Binary files');
  expect(() => decodeText(Uint8Array.of(0xff))).toThrow('valid UTF-8');
});

test('a listing shows folders first and no link that leads out', async () => {
  await writeFile(join(root, 'a10'), '');
  await writeFile(join(root, 'a2'), '');
  // `a2` stands before `a10` because digits are compared as numbers. Of the links, the two that
  // lead to files are listed, even `escape`, whose file lies outside and can't be read; `away` and
  // `broken` are missing.
  expect((await files.listDirectory('p', '')).map((entry) => entry.path)).toEqual([
    'docs',
    'a2',
    'a10',
    'escape',
    'link',
  ]);
  expect(await files.listDirectory('p', 'docs')).toEqual([{ name: 'guide.md', path: 'docs/guide.md', kind: 'file' }]);
  await expect(files.listDirectory('p', 'away')).rejects.toThrow('escapes the project root');
  await expect(files.listDirectory('remote', '')).rejects.toThrow('not available for remote projects');
  await expect(files.listDirectory('gone', '')).rejects.toThrow('Project not found: gone');
});

test('of a folder with very many entries the first are listed, and the last one tells of the others', async () => {
  // With `guide.md` the folder holds 10,004 entries. The list stops at 10,000, and its last entry
  // carries the 4 that are left: `10000.png` to `10002.png` and `guide.md`.
  const names = Array.from({ length: 10_003 }, (_, index) => `${index}.png`);
  await Promise.all(names.map((name) => writeFile(join(root, 'docs', name), '')));
  const entries = await files.listDirectory('p', 'docs');
  expect([entries.length, entries[2]?.name]).toEqual([10_000, '2.png']);
  expect(entries.at(-1)).toEqual({ name: '9999.png', path: 'docs/9999.png', kind: 'file', further: 4 });
});

test('a save replaces exactly what was read and keeps the mode', async () => {
  await chmod(join(root, 'docs/guide.md'), 0o755);
  const read = await files.readText('p', 'link');
  expect(read).toMatchObject({ path: 'link', content: '\uFEFFhello', size: 8 });
  // Both saves start from the same revision. They are queued in the order of the calls, so `one`
  // is written first, and `two` then finds a revision that is no longer its own.
  const both = await Promise.allSettled(
    ['one', 'two'].map((text) => files.writeText('p', 'docs/guide.md', text, read.revision)),
  );
  expect(both.map((result) => result.status)).toEqual(['fulfilled', 'rejected']);
  // The link leads to the same file, so a stale revision is noticed under this name as well.
  await expect(files.writeText('p', 'link', 'late', read.revision)).rejects.toThrow(
    'This file changed on disk. Reload it before saving your draft.',
  );
  expect(await readFile(join(root, 'docs/guide.md'), 'utf8')).toBe('one');
  expect((await stat(join(root, 'docs/guide.md'))).mode & 0o777).toBe(0o755);
  // A program that writes on does so in the file that it has opened.
  await using program = await open(join(root, 'docs/guide.md'), 'a');
  // The handle was opened before this save. That the file then reads `ab` shows that the program's
  // next write lands behind the saved text, and not in a file that the path no longer leads to.
  await files.writeText('p', 'docs/guide.md', 'a', (await files.readText('p', 'docs/guide.md')).revision);
  await program.write('b');
  const { content, revision } = await files.readText('p', 'docs/guide.md');
  expect(content).toBe('ab');
  // One that doesn't append would go on in the middle of another text, or leave a gap.
  const other = await open(join(root, 'docs/guide.md'), 'r+');
  await expect(files.writeText('p', 'docs/guide.md', 'a longer text', revision)).rejects.toThrow(
    'A program is writing',
  );
  // Closed first, so that the next refusals come from the texts themselves: one is a single byte
  // over 2 MiB, the other holds a zero character.
  await other.close();
  await expect(files.writeText('p', 'docs/guide.md', 'x'.repeat(2 * 1024 * 1024 + 1), revision)).rejects.toThrow(
    'larger than 2 MiB',
  );
  await expect(files.writeText('p', 'docs/guide.md', 'a\0', revision)).rejects.toThrow('Binary files');
  await expect(files.readText('p', 'escape')).rejects.toThrow('escapes the project root');
  // Neither the saves that went through nor the refused ones may leave a helper file beside the
  // text.
  expect(await readdir(join(root, 'docs'))).toEqual(['guide.md']);
});

// Giving a file to another user takes root's rights, so the test is skipped for everybody else.
test.runIf(process.getuid?.() === 0)('a save leaves a file to its owner and group', async () => {
  const path = join(root, 'docs/guide.md');
  await chown(path, 1234, 5678);
  await files.writeText('p', 'docs/guide.md', 'new', (await files.readText('p', 'docs/guide.md')).revision);
  expect(await stat(path)).toMatchObject({ uid: 1234, gid: 5678 });
});

test('a file that a program empties to write it anew is never taken for empty', async () => {
  const path = join(root, 'docs/guide.md');
  await writeFile(path, '');
  // The read starts while the file is empty and is not awaited yet. It has to hold out for the 50
  // ms until the new text arrives, and must not answer with an empty one.
  const read = files.readText('p', 'docs/guide.md');
  await pause(50);
  await writeFile(path, 'new');
  expect(await read).toMatchObject({ content: 'new' });
  // Whoever saves hears of what was saved, even if it is written over at once.
  const saved = files.writeText('p', 'docs/guide.md', 'mine', (await read).revision);
  // Looks again and again until the saved text is on disk, so that the file is emptied after the
  // save has written it but possibly before the save has answered.
  while ((await readFile(path, 'utf8')) !== 'mine');
  await writeFile(path, '');
  expect(await saved).toMatchObject({ content: 'mine' });
});

/** Does something right before a file's new text takes its place. */
function asItIsReplaced(act: (path: string) => Promise<unknown>): void {
  // Restores itself on the first call, so one rename is caught, and the `disk.rename` below is the
  // real one. Without that the mock would call itself.
  const replace = vi.spyOn(disk, 'rename').mockImplementation(async (from, to) => {
    replace.mockRestore();
    await act(String(to));
    await disk.rename(from, to);
  });
  // Modules that import `rename` by name see the mock only after this call. They also keep it
  // until the next one, which is why each caller runs it again in `finally`, whether the save
  // succeeds or fails.
  syncBuiltinESMExports();
}

test('a line that a program adds as its log is replaced goes on in the new one', async () => {
  const { revision } = await files.readText('p', 'docs/guide.md');
  // The addition goes to the old file when the new text is ready but not yet in place. Unless it
  // is carried over, it is gone with the old file.
  asItIsReplaced((path) => appendFile(path, ' late'));
  await files.writeText('p', 'docs/guide.md', 'mine', revision).finally(syncBuiltinESMExports);
  expect(await readFile(join(root, 'docs/guide.md'), 'utf8')).toBe('mine late');
});

test('a text that a program writes as the file is replaced is neither lost nor mixed with the new one', async () => {
  const { revision } = await files.readText('p', 'docs/guide.md');
  // Longer than `mine`, so that a mix of the two would show as a leftover tail.
  const theirs = 'Another text, and a much longer one.';
  asItIsReplaced((path) => writeFile(path, theirs));
  const saved = files.writeText('p', 'docs/guide.md', 'mine', revision).finally(syncBuiltinESMExports);
  // The real rename still goes ahead after their text was written, and yet the save must be
  // refused and the file must hold their text whole.
  await expect(saved).rejects.toThrow('changed on disk');
  expect(await readFile(join(root, 'docs/guide.md'), 'utf8')).toBe(theirs);
});

// Only the platform's name is changed; the check itself reads `/proc`, which Linux has.
test.runIf(process.platform === 'linux')('Windows, which replaces no open file, finds it closed', async () => {
  const { revision } = await files.readText('p', 'docs/guide.md');
  const platform = vi.spyOn(process, 'platform', 'get').mockReturnValue('win32');
  const held: string[] = [];
  asItIsReplaced(async () => {
    // Each entry is a link to what this process has open. One may be closed between the listing
    // and `readlink`, as the listing's own is, hence the `catch`.
    for (const name of await readdir('/proc/self/fd'))
      held.push(await readlink(`/proc/self/fd/${name}`).catch(() => ''));
  });
  await files.writeText('p', 'docs/guide.md', 'mine', revision).finally(syncBuiltinESMExports);
  platform.mockRestore();
  expect(held.filter((path) => path.endsWith('guide.md'))).toEqual([]);
});

test('entries are created and renamed without ever replacing another', async () => {
  expect(await files.createFile('p', 'docs', 'new.md')).toEqual({ name: 'new.md', path: 'docs/new.md', kind: 'file' });
  expect((await stat(join(root, 'docs/new.md'))).mode & 0o777).toBe(0o600);
  expect(await files.createDirectory('p', '.', 'lib')).toMatchObject({ path: 'lib', kind: 'directory' });
  // The name belongs to a link that leads nowhere. It counts as taken all the same, though looking
  // through the link would find nothing.
  await expect(files.createFile('p', '', 'broken')).rejects.toThrow(
    'A file or directory named "broken" already exists',
  );
  await expect(files.renameEntry('p', 'docs/new.md', 'guide.md')).rejects.toThrow('already exists');
  // The two forms of `été` look the same but differ in their characters: NFD writes each accent as
  // a character of its own. The second form is refused as a new file, yet an entry may be renamed
  // from one form to the other, as it isn't in its own way.
  await files.createFile('p', 'lib', 'été'.normalize('NFD'));
  await expect(files.createFile('p', 'lib', 'été'.normalize('NFC'))).rejects.toThrow('already exists');
  await files.renameEntry('p', `lib/${'été'.normalize('NFD')}`, 'été'.normalize('NFC'));
  expect((await files.renameEntry('p', 'docs/new.md', 'old.md')).path).toBe('docs/old.md');
  expect((await files.renameEntry('p', 'lib', 'source')).path).toBe('source');
  expect(await readdir(join(root, 'docs'))).toEqual(['guide.md', 'old.md']);
  await expect(files.renameEntry('p', 'link', 'x')).rejects.toThrow('Symbolic links are not available');
  // The link is in the middle of the path here, not at its end, and is refused there too.
  await expect(files.resolveForTrash('p', 'away/secret')).rejects.toThrow('Symbolic links are not available');
});

test('a link is described by what it leads to, and says why when it leads nowhere', async () => {
  // The name stays that of the link, while size and absolute path are those of the file behind it.
  expect(await files.getInfo('p', 'link')).toMatchObject({
    name: 'link',
    kind: 'file',
    size: 8,
    absolutePath: join(root, 'docs/guide.md'),
  });
  await expect(files.getInfo('p', 'broken')).rejects.toThrow('Project symbolic link is broken: broken');
  await expect(files.getInfo('p', 'escape')).rejects.toThrow('resolves outside the project root: escape');
  await expect(files.getInfo('p', 'docs/none')).rejects.toThrow('Project path does not exist: docs/none');
  // A repeated path and one below a folder that is dragged as well fall away, so three paths
  // become one.
  expect(await files.resolveForDrag('p', ['docs', 'docs/guide.md', 'docs'])).toEqual([join(root, 'docs')]);
});

test('references and citations name only what the tree shows', async () => {
  // `note` is no part of what is checked; it must come back untouched.
  const reference = { id: 'r', name: 'guide.md', path: 'docs/guide.md', kind: 'file', note: 1 } as const;
  expect(await files.validatePromptReferences('p', [reference])).toEqual([reference]);
  await expect(files.validatePromptReferences('p', [{ ...reference, kind: 'directory' }])).rejects.toThrow(
    'kind does not match',
  );
  await expect(files.validatePromptReferences('p', [{ ...reference, name: 'other' }])).rejects.toThrow(
    'name does not match',
  );
  // Each key is a candidate and its value the expected answer. Detours are resolved, but the root
  // itself, a link and a path below a file name nothing. A composed `été.md` is answered in the
  // spelling on disk, and a name too long for the file system gives null instead of an error.
  const cited = {
    './docs/guide.md': 'docs/guide.md',
    'docs/../docs': 'docs',
    [`file://${root}/docs/guide.md`]: 'docs/guide.md',
    [root]: null,
    link: null,
    'docs/guide.md/x': null,
    'docs/été.md': 'docs/été.md'.normalize('NFD'),
    '../outside/secret': null,
    ['a'.repeat(300)]: null,
  };
  await writeFile(join(root, 'docs', 'été.md'.normalize('NFD')), '');
  expect(await files.resolveCitationPaths('p', Object.keys(cited))).toEqual(cited);
  expect(await files.resolveCitationPaths('remote', ['a'])).toEqual({ a: null });
});

test('a file belongs to the innermost project', async () => {
  // The link is in `p`, but what counts is the file it leads to, which lies in `inner` as well.
  expect(await files.findProjectOwner(join(root, 'link'))).toEqual({ projectId: 'inner', relativePath: 'guide.md' });
  // The first file lies in the inbox's folder alone, which owns nothing; the second path is a
  // folder, not a file.
  expect([await files.findProjectOwner(join(home, 'outside/secret')), await files.findProjectOwner(root)]).toEqual([
    null,
    null,
  ]);
});

test('scopes and chats have trees of their own, and a moved project is found at its new place', async () => {
  expect((await files.listDirectory('p', '', 'outside')).map((entry) => entry.name)).toEqual(['secret']);
  // Another instance gave the scope a folder of its own.
  scopeFolders['outside'] = 'app/docs';
  // The scope was already looked up at its old folder, and nobody calls `forgetRoots`. A change
  // must find the new folder nevertheless.
  expect(await files.createFile('p', '', 'new.md', 'outside')).toMatchObject({ path: 'new.md' });
  expect(await readdir(join(root, 'docs'))).toEqual(['guide.md', 'new.md']);
  expect((await files.listDirectory('inbox', '', undefined, 't')).map((entry) => entry.name)).toEqual(['secret']);
  // Makes the service look up the root before the move, so that there is something to forget.
  await files.readText('p', 'docs/guide.md');
  await rename(root, join(home, 'moved'));
  await symlink('moved', root);
  files.forgetRoots('p');
  expect(await files.resolveMountRoot('p')).toBe(join(home, 'moved'));

  // Somebody looked while it moved.
  files.forgetRoots('p');
  // This lookup begins before the roots are forgotten and ends after it. Its answer, the moved
  // folder, must not be kept, or the last line would get it instead of the new folder at `root`.
  const early = files.resolveMountRoot('p');
  files.forgetRoots('p');
  await early;
  await rm(root);
  await mkdir(root);
  expect(await files.resolveMountRoot('p')).toBe(root);
});

test('a folder is measured within limits', async () => {
  // The 8 bytes are those of `guide.md`, and `docs` is the one folder. The four links add nothing.
  expect(await measureDirectorySize(root)).toEqual({ bytes: 8, files: 1, directories: 1, truncated: false });
  expect(await measureDirectorySize(home, { maxEntries: 2 })).toMatchObject({ truncated: true });
  expect(await measureDirectorySize(join(home, 'none'))).toEqual({
    bytes: 0,
    files: 0,
    directories: 0,
    truncated: false,
  });
});
