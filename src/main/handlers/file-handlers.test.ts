import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { mkdir, mkdtemp, readFile, realpath, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Project } from '../../lib/types/project.ts';
import { ProjectFilesService } from '../editor/project-files-service.ts';
import { runBackgroundJob } from '../background/background-jobs.ts';
import { Logger } from '../base/logger.ts';
import { PrivilegedIpcValidator } from '../ipc/privileged-ipc-validator.ts';
import { LocalDownloadNames, registerFileHandlers } from './file-handlers.ts';
import type { FileHandlerContext } from './file-handlers.ts';

let home: string;
/**
 * What the save dialog will answer. It is read when the dialog opens, so a test sets it just
 * before it saves.
 */
let saveTo: string | null;
let files: ProjectFilesService;
let invoke: (channel: string, ...args: unknown[]) => Promise<unknown>;
/**
 * Shared by all tests and never emptied. Approvals from one test do not leak into the next because
 * each home has a new random name.
 */
const validator = new PrivilegedIpcValidator();
const localDownloads = new LocalDownloadNames();
const scope = { kind: 'chat', projectId: 'inbox', threadId: 't' };

beforeEach(async () => {
  // Keeps expected errors out of the output and lets tests count them.
  vi.spyOn(Logger, 'error').mockImplementation(() => undefined);
  // The validator compares paths on disk, so the home is given by its real path even where the
  // temporary folder is a link.
  home = await realpath(await mkdtemp(join(tmpdir(), 'file-handlers-')));
  await mkdir(join(home, 'app'));
  await writeFile(join(home, 'app/a b.txt'), 'text');
  const project = { id: 'p', path: join(home, 'app'), source: 'local' } as Project;
  files = new ProjectFilesService({
    projects: { getProject: async (id) => (id === 'p' ? project : undefined), listProjects: () => [project] },
    scopeRoots: { resolveCompatibilityRoot: async () => null },
    // Nothing here lists a project's files; a call would show up as a failure.
    backgroundIo: () => Promise.reject(new Error('nothing is listed here')),
  });
  const handlers = new Map<string, (...args: unknown[]) => unknown>();
  registerFileHandlers({
    ipc: {
      handle: (name: string, handler: (...args: unknown[]) => unknown) => void handlers.set(name, handler),
    } as unknown as FileHandlerContext['ipc'],
    shell: {
      windows: { all: () => [], focused: () => null },
      dialogs: { showSave: async () => saveTo },
    } as unknown as FileHandlerContext['shell'],
    privilegedIpc: validator,
    projectFilesService: files,
    // One folder for every scope.
    attachmentStorageDirectory: async () => join(home, 'attachments'),
    localDownloads,
    // Revealing fails each time, as on a machine without a desktop.
    revealInFileManager: () => Promise.reject(new Error('no desktop')),
    backgroundIo: runBackgroundJob as FileHandlerContext['backgroundIo'],
  });
  invoke = async (channel, ...args) => handlers.get(channel)?.({}, ...args);
});
afterEach(async () => {
  vi.restoreAllMocks();
  await rm(home, { recursive: true });
});

test('a file is read only after somebody chose it', async () => {
  const path = join(home, 'app/a b.txt');
  expect(await invoke('file:read', path)).toBeNull();
  // The revision has the form of a SHA-256 digest, 64 hex digits, so it is the path that gets
  // refused here.
  await expect(invoke('file:writeText', path, 'x', 'a'.repeat(64))).rejects.toThrow('outside the approved project');
  await validator.registerUserSelectedFile(path);
  expect(await invoke('file:read', path)).toEqual(new Uint8Array(Buffer.from('text')));
  expect(await invoke('file:readAsDataUrl', path)).toBe(`data:text/plain;base64,${btoa('text')}`);
  const { revision } = await files.readAbsoluteText(path);
  expect(await invoke('file:writeText', path, 'new', revision)).toMatchObject({ content: 'new' });
  // The file has changed since, so this revision is outdated as well, but the message shows that
  // its form is checked first.
  await expect(invoke('file:writeText', path, 'x', revision.toUpperCase())).rejects.toThrow(
    'File revision must be a SHA-256 digest',
  );

  // From here on the whole folder is approved, and the question is whether links can lead out of
  // it.
  await validator.registerUserSelectedRoot(join(home, 'app'));
  await writeFile(join(home, 'secret.txt'), 'secret');
  await symlink('../secret.txt', join(home, 'app/way-out.txt'));
  await symlink('..', join(home, 'app/away'));
  // Three ways to the same secret: a link to the file, a link to the folder above, and a plain
  // path that `join` shortens to one outside the folder.
  for (const outside of ['way-out.txt', 'away/secret.txt', '../secret.txt'].map((name) => join(home, 'app', name))) {
    for (const channel of ['file:read', 'file:readText', 'file:readAsDataUrl'])
      expect(await invoke(channel, outside), channel).toBeNull();
    // Sends the right digest of the secret, so a write that got past the path check would not be
    // stopped by a wrong revision.
    await expect(
      invoke('file:writeText', outside, 'x', createHash('sha256').update('secret').digest('hex')),
    ).rejects.toThrow('outside the approved project');
  }
});

test('a pipe is no file, and nobody waits for what comes out of it', async () => {
  const pipe = join(home, 'app/picture.png');
  // Opening a pipe for reading normally waits until somebody writes to it. Nobody does here, so a
  // handler that opened it that way would hang. The pipe lies in an approved folder and is named
  // like a picture, so neither path nor name gives a reason to refuse it.
  execFileSync('mkfifo', [pipe]);
  await validator.registerUserSelectedRoot(join(home, 'app'));
  for (const channel of ['file:read', 'file:readText', 'file:readAsDataUrl'])
    expect(await invoke(channel, pipe), channel).toBeNull();
});

test('a document is shown as markup, and what is missing is no news for the log', async () => {
  await validator.registerUserSelectedRoot(join(home, 'app'));
  // The upper-case extension must be recognised, and the markup in the cell must come out escaped.
  const table = join(home, 'app/a.CSV');
  await writeFile(table, 'x,<y>');
  expect(await invoke('file:readDocumentPreview', table)).toContain('<th>x</th><th>&lt;y&gt;</th>');
  // One file is of a kind without a preview, the other does not exist; both are answered alike and
  // without a log entry.
  for (const other of ['app/a b.txt', 'app/gone.csv'])
    expect(await invoke('file:readDocumentPreview', join(home, other))).toBeNull();
  expect(Logger.error).not.toHaveBeenCalled();
  expect(await invoke('file:readDocumentPreview', '/etc/x.csv')).toBeNull();
});

test('a file that has nothing to show says why', async () => {
  const root = join(home, 'app');
  await validator.registerUserSelectedRoot(root);
  const old =
    'The letters of this old text are stored in a way that can’t be read here. Open it in another program, and save it there as UTF-8.';
  // Each case reaches a different check. The first file holds a zero byte; the second has 3 ×
  // 1,048,576 bytes, over the limit of 2 MB; in the third, 0xfc can't occur in UTF-8. The UTF-16
  // file holds zero bytes too, yet must be reported as a matter of encoding and not as holding no
  // text. The last has the name of a document but not its contents.
  const cases: [name: string, content: string | Buffer, reason: string][] = [
    ['program', Buffer.from([1, 0, 2]), 'This file holds no text.'],
    ['log.txt', 'a'.repeat(3 * 1024 * 1024), 'This file has 3 MB. Texts are shown up to 2 MB.'],
    ['old.txt', Buffer.from([0x66, 0xfc, 0x72]), old],
    ['notepad.txt', Buffer.from('\uFEFFété', 'utf16le'), old],
    [
      'plan.docx',
      'no archive',
      'This document could not be read. It may be damaged, locked with a password, or too large once it is unpacked.',
    ],
  ];
  for (const [name, content, reason] of cases) {
    await writeFile(join(root, name), content);
    expect(await invoke('file:whyNotShown', join(root, name)), name).toBe(reason);
  }
  // A missing file gets no reason at all.
  expect(await invoke('file:whyNotShown', join(root, 'gone'))).toBeNull();
});

test('a text or a document can be read aloud, and nothing else', async () => {
  const text = join(home, 'app/long.txt');
  // 60,000 lines of three characters make 180,000, more than is read aloud at once, so the answer
  // is marked as cut.
  await writeFile(text, `${'a\r\n'.repeat(60_000)}`);
  await writeFile(join(home, 'app/table.csv'), 'name,age\nAda,36');
  await writeFile(join(home, 'app/blank.md'), ' \n');
  for (const name of ['long.txt', 'table.csv', 'blank.md', 'a b.txt'])
    await validator.registerUserSelectedFile(join(home, 'app', name));
  expect(await invoke('speech:playgroundReadText', text)).toMatchObject({ fileName: 'long.txt', truncated: true });
  expect(await invoke('speech:playgroundReadText', join(home, 'app/table.csv'))).toMatchObject({
    text: expect.stringContaining('Ada'),
    truncated: false,
  });
  // These bytes are not valid UTF-8. Reading aloud still gets the right letters out of them,
  // whereas `file:whyNotShown` reports such a file as unreadable.
  await writeFile(text, Buffer.from('Größe', 'latin1'));
  expect(await invoke('speech:playgroundReadText', text)).toMatchObject({ text: 'Größe' });
  // The first was registered but holds only white space; the second neither exists nor was
  // registered.
  for (const name of ['app/blank.md', 'gone.txt'])
    expect(await invoke('speech:playgroundReadText', join(home, name))).toBeNull();
});

test('what the desktop cannot show is no failure', async () => {
  for (const path of [join(home, 'app/a b.txt'), join(home, 'gone'), 'app'])
    expect(await invoke('shell:revealExternalPath', path)).toBe(false);
  // Three answers of false, but a single log entry: two of the paths are turned down without one.
  expect(Logger.error).toHaveBeenCalledOnce();
});

test('a composer writes its own pasted text again and no other file', async () => {
  // Without a path the channel picks one itself; the second call hands it back to write the same
  // file again.
  const path = String(await invoke('attachment:saveText', scope, ' one '));
  expect(await invoke('attachment:saveText', scope, 'two', path)).toBe(path);
  expect(await readFile(path, 'utf8')).toBe('two');
  // The test registered nothing, so saving must have made the file readable.
  expect(await invoke('file:read', path)).not.toBeNull();
  // A file elsewhere, a file in the right folder that no composer pasted, and a pasted-looking
  // name that `join` resolves into the wrong folder. Folder and name both have to fit.
  for (const other of [
    join(home, 'app/a b.txt'),
    join(home, 'attachments/notes.txt'),
    join(home, 'attachments/../app/pasted-1.txt'),
  ]) {
    await expect(invoke('attachment:saveText', scope, 'x', other)).rejects.toThrow('outside this composer');
  }
  // Text of nothing but white space counts as empty.
  await expect(invoke('attachment:saveText', scope, ' \n')).rejects.toThrow(
    'Text attachment must be a non-empty string',
  );
});

test('a served file is copied to where the user wants it', async () => {
  saveTo = join(home, 'copy.txt');
  // A project file needs no registration, and the `%20` in its address stands for the space in its
  // name.
  expect(await invoke('dialog:saveCopy', { url: 'appfile://project/p/a%20b.txt', suggestedName: 'a b.txt' })).toBe(
    saveTo,
  );
  expect(await readFile(saveTo, 'utf8')).toBe('text');
  // Addresses a file outside any project by its full path, which travels encoded in the query.
  const alone = (path: string) => ({
    url: `appfile://standalone/?path=${encodeURIComponent(path)}`,
    suggestedName: 'x',
  });
  await writeFile(join(home, 'opened.txt'), 'opened');
  // Such a file is refused until the user has chosen it; the same address works after the
  // registration below.
  await expect(invoke('dialog:saveCopy', alone(join(home, 'opened.txt')))).rejects.toThrow('outside the approved');
  await validator.registerUserSelectedFile(join(home, 'opened.txt'));
  await invoke('dialog:saveCopy', alone(join(home, 'opened.txt')));
  expect(await readFile(saveTo, 'utf8')).toBe('opened');
  // Promises 6 bytes but delivers two at offset 0, two at offset 2 and none at offset 4. The copy
  // ends after 4 bytes and has to fail instead of passing for complete.
  files.remoteFileReader = async () => ({ size: 6, read: async (offset) => Buffer.from(offset < 4 ? 'ab' : '') });
  await expect(invoke('dialog:saveCopy', { url: 'appfile://thread/p/t/x', suggestedName: 'x' })).rejects.toThrow(
    'The file changed while it was being copied.',
  );
  // An unknown host, a project without a file path, and `%ff`, which can't be decoded as UTF-8;
  // all three get the same answer.
  for (const url of ['appfile://other/p/a', 'appfile://project/p', 'appfile://project/p/%ff']) {
    await expect(invoke('dialog:saveCopy', { url, suggestedName: 'x' })).rejects.toThrow(
      'This file is not available to save.',
    );
  }
  // The encoded slash hides a step out of the project, which must be noticed after decoding.
  await expect(
    invoke('dialog:saveCopy', { url: 'appfile://project/p/..%2Fsecret', suggestedName: 'x' }),
  ).rejects.toThrow('not available in the sidebar');
});

test('a download of a page has the name the page gave it', async () => {
  await invoke('download:nameLocalBlob', 'blob:x', 'chart.png');
  expect(localDownloads.get('blob:x')).toBe('chart.png');
  // Null takes the name away again.
  await invoke('download:nameLocalBlob', 'blob:x', null);
  expect(localDownloads.get('blob:x')).toBeUndefined();
  // A slash would make the name a path, so it is refused.
  await expect(invoke('download:nameLocalBlob', 'blob:x', 'a/b')).rejects.toThrow(
    'Choose a plain file name without a path.',
  );
});
