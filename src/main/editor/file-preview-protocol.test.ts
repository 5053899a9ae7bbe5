import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readlinkSync,
  realpathSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Project } from '../../lib/types/project.ts';
import type { ProtocolHandler } from '../../shell/index.ts';
import { Logger } from '../base/logger.ts';
import { installFilePreviewProtocol } from './file-preview-protocol.ts';
import type { MediaServer } from './media-server.ts';
import { ProjectFilesService } from './project-files-service.ts';

/**
 * Set anew before each test; `handler` is filled while the protocol is being installed, so it can
 * be called only after that.
 */
let home: string;
let files: ProjectFilesService;
let mediaServer: MediaServer;
let handler: ProtocolHandler;
let opened: { path: string }[];

beforeEach(() => {
  // Requests that fail on purpose, such as a path that `resolveScopedPath` rejects, would
  // otherwise fill the output with errors.
  vi.spyOn(Logger, 'error').mockImplementation(() => undefined);
  // The temporary folder may itself be reached through a link. Paths are compared in canonical
  // form, so the root has to be canonical from the start.
  home = realpathSync(mkdtempSync(join(tmpdir(), 'preview-')));
  for (const folder of ['app', 'scope', 'projects/p/spec-context/attachments'])
    mkdirSync(join(home, folder), { recursive: true });
  // Each byte is its own offset, so a served range can be read off its text: bytes 2-3 are '23'.
  for (const path of [
    'app/a b.png',
    'scope/a b.png',
    'app/song.mp3',
    'app/notes.txt',
    'secret.png',
    'projects/p/spec-context/attachments/one',
  ])
    writeFileSync(join(home, path), '0123456789');
  writeFileSync(join(home, 'app/empty.png'), '');
  symlinkSync('../secret.png', join(home, 'app/way-out.png'));
  // Climbs from `attachments` over `spec-context`, `p` and `projects` to the temporary root, so
  // the link lies inside the folder while its target does not.
  symlinkSync('../../../../secret.png', join(home, 'projects/p/spec-context/attachments/link'));
  const project = { id: 'p', path: join(home, 'app'), source: 'local' } as Project;
  files = new ProjectFilesService({
    projects: { getProject: async (id) => (id === 'p' ? project : undefined), listProjects: () => [project] },
    scopeRoots: { resolveCompatibilityRoot: async (_project, scope) => join(home, scope) },
    backgroundIo: () => Promise.reject(new Error('nothing is listed here')),
  });
  opened = [];
  mediaServer = installFilePreviewProtocol({
    protocol: {
      handle: (_scheme, answer) => {
        handler = answer;
      },
    },
    configRoot: home,
    projectFiles: async () => files,
    // Read at each request, so a test can assign a new list to `opened` after the protocol is
    // installed.
    openedPaths: () => opened,
    resolveScopedPath: () => Promise.reject(new Error('outside')),
  });
});
afterEach(() => {
  // The server goes first, so that it no longer serves from the folder while that is being
  // removed.
  mediaServer.stop();
  vi.restoreAllMocks();
  rmSync(home, { recursive: true });
});

/**
 * The first part of the address becomes the host: 'project/p/a%20b.png' has the host `project` and
 * the path '/p/a%20b.png'.
 */
const ask = async (url: string, init?: RequestInit) => handler(new Request(`appfile://${url}`, init));

// An encoded slash, `%2F`, survives URL parsing, which would have resolved a plain `../` before
// the handler saw it. `%ff` cannot be decoded as UTF-8, and 'attachment/p/one' fails because
// without a `name` no type can be told.
test.each([
  'project/p/',
  'project/p/missing.png',
  'project/other/a%20b.png',
  'project/..%2Fp/a%20b.png',
  'project/p/way-out.png',
  'project/p/..%2Fsecret.png',
  'project/p/notes.txt',
  'project/p/notes.txt?mime=image/png',
  'project/p/empty.png',
  'project/p/%ff.png',
  'project/p/a%20b.png?scope=..',
  'nowhere/p/a%20b.png',
  'standalone/?path=',
  'attachment/p/link?name=x.png',
  'attachment/p/one',
  'attachment/p/..%2Fone?name=x.png',
])('%s is not found', async (url) => expect((await ask(url)).status).toBe(404));

test('a picture is served in the part that is asked for', async () => {
  const whole = await ask('project/p/a%20b.png');
  expect(await whole.text()).toBe('0123456789');
  expect(Object.fromEntries(whole.headers)).toMatchObject({
    'content-type': 'image/png',
    'content-length': '10',
    'x-content-type-options': 'nosniff',
  });
  // The same name exists in both folders with the same content, so this shows that a scope is
  // accepted, and that the extra `v` does no harm.
  const part = await ask('project/p/a%20b.png?scope=scope&v=1', { headers: { range: 'bytes=2-3' } });
  expect([part.status, part.headers.get('content-range'), await part.text()]).toEqual([206, 'bytes 2-3/10', '23']);
  // A range that ends before it starts cannot be met; the answer then names just the full size.
  expect((await ask('project/p/a%20b.png', { headers: { range: 'bytes=5-1' } })).headers.get('content-range')).toBe(
    'bytes */10',
  );
  // A range counts for GET alone, so HEAD is answered with 200 and not 206.
  expect([(await ask('project/p/a%20b.png', { method: 'HEAD', headers: { range: 'bytes=0-0' } })).status]).toEqual([
    200,
  ]);
  expect((await ask('project/p/a%20b.png', { method: 'POST' })).status).toBe(405);
  expect(await (await ask('attachment/p/one?name=x.png')).text()).toBe('0123456789');
  // Makes the file longer without writing its content. It is one byte over the limit, which the
  // message still rounds to 32 MB.
  truncateSync(join(home, 'app/a b.png'), 32 * 1024 * 1024 + 1);
  const tooLarge = await ask('project/p/a%20b.png');
  expect([tooLarge.status, await tooLarge.text()]).toEqual([
    404,
    'This file has 32 MB. Only files up to 32 MB are shown.',
  ]);
});

test('a picture beside an older answer is the one that it showed', async () => {
  const then = Date.now() - 60_000;
  // Gives back its own first three arguments as content, so the test sees what was asked for. It
  // knows one moment only and has nothing for any other.
  files.contentAt = async (...asked) => (asked[3] === then ? Buffer.from(asked.slice(0, 3).join()) : undefined);
  expect(await (await ask(`project/p/a%20b.png?v=x&at=${then}`)).text()).toBe(`p,${join(home, 'app')},a b.png`);
  // A moment for which no older content is found, or one still to come, falls back to the file as
  // it is now.
  for (const time of [then - 1, Date.now() + 1])
    expect(await (await ask(`project/p/a%20b.png?at=${time}`)).text()).toBe('0123456789');
  rmSync(join(home, 'app/a b.png'));
  expect((await ask(`project/p/a%20b.png?at=${then}`)).status, 'also when its file is gone').toBe(200);
  expect((await ask(`project/p/a%20b.png?at=${then - 1}`)).status).toBe(404);
});

test('a file outside every project is served once the system handed it over', async () => {
  const path = join(home, 'secret.png');
  expect((await ask(`standalone/?path=${encodeURIComponent(path)}`)).status).toBe(404);
  opened = [{ path }];
  expect((await ask(`standalone/?path=${encodeURIComponent(path)}`)).status).toBe(200);
});

test('a file on another machine is read as fast as the page takes it', async () => {
  // Yields at most four bytes a call, so the six bytes of 1-6 need more than one read: '1234' from
  // offset 1, then the rest from offset 5.
  const read = vi.fn(async (offset: number) => Buffer.from('0123456789').subarray(offset, offset + 4));
  files.remoteFileReader = async () => ({ size: 10, read });
  const part = await ask('thread/p/t/x.png', { headers: { range: 'bytes=1-6' } });
  // The answer is there before any byte is fetched; reading starts when the body is consumed.
  expect(read).not.toHaveBeenCalled();
  expect(await part.text()).toBe('123456');
  // Promises ten bytes but ends after one. The body has to fail then, as a short one would pass
  // for the whole file.
  files.remoteFileReader = async () => ({ size: 10, read: async (offset) => Buffer.from(offset === 0 ? 'a' : '') });
  await expect((await ask('thread/p/t/x.png')).text()).rejects.toThrow('The remote preview changed while being read.');
});

test('sound comes from the media server, which serves nothing else', async () => {
  const redirect = async () => (await ask('project/p/song.mp3')).headers.get('location') ?? '';
  const url = await redirect();
  expect(url).toMatch(/^http:\/\/127\.0\.0\.1:\d+\/media\/[0-9a-f]{32}\?token=[0-9a-f]{48}$/);
  // An unchanged file keeps its address, so a player that asks again is not sent elsewhere.
  expect(await redirect()).toBe(url);
  // A range without a start counts from the end: the last three of ten bytes are '789'.
  const part = await fetch(url, { headers: { range: 'bytes=-3' } });
  expect([part.status, part.headers.get('content-type'), await part.text()]).toEqual([206, 'audio/mpeg', '789']);
  // The token is hexadecimal, so an 'x' in its first place is sure to make it wrong.
  expect((await fetch(url.replace(/token=./, 'token=x'))).status).toBe(403);
  expect((await fetch(url.replace(/media\/../, 'media/xx'))).status).toBe(404);
  // Offsets run from 0 to 9, so 10 is the first that lies past the end.
  expect((await fetch(url, { headers: { range: 'bytes=10-' } })).status).toBe(416);

  // Players that seek leave again and again; each file left open would count.
  truncateSync(join(home, 'app/song.mp3'), 50_000_000);
  // The time limits go round 0, 1 and 2 milliseconds, so that requests break off at different
  // stages.
  for (let times = 0; times < 50; times += 1)
    await fetch(url, { signal: AbortSignal.timeout(times % 3) }).catch(() => undefined);
  // The worker is a thread of this same process, so its open files appear in the process's own
  // list. Closing takes a moment, hence the wait.
  await vi.waitFor(() => expect(openFiles()).not.toContain(join(home, 'app/song.mp3')), 20_000);
  expect(await redirect()).toBe(url);

  rmSync(join(home, 'app/song.mp3'));
  expect((await fetch(url)).status).toBe(404);
  writeFileSync(join(home, 'app/song.mp3'), 'new');
  // The new file gets a new address, though not necessarily at once, so the question is repeated
  // until it does.
  await vi.waitFor(async () => expect(await redirect()).not.toBe(url), 20_000);
  expect(await (await fetch(await redirect())).text()).toBe('new');
});

/**
 * Lists the targets of this process's open descriptors through Linux's `/proc`.
 */
function openFiles(): string[] {
  return readdirSync('/proc/self/fd').flatMap((file) => {
    try {
      return readlinkSync(`/proc/self/fd/${file}`);
    } catch {
      // A descriptor may close between listing and reading, as the one used for the listing itself
      // does.
      return [];
    }
  });
}
