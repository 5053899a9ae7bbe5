import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { mkdir, mkdtemp, readdir, readFile, rm, stat, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import {
  checkAttachableMediaUrl,
  isTemporaryAttachmentPath,
  retainTemporaryAttachment,
} from '../editor/attachment-retention.ts';
import { registerAttachmentHandlers } from './attachment-handlers.ts';

async function start() {
  const home = await mkdtemp(join(tmpdir(), 'attachments-'));
  const handlers = new Map<string, (...args: unknown[]) => unknown>();
  const known: string[] = [];
  registerAttachmentHandlers({
    ipc: {
      handle: (channel: string, handler: (event: never, ...args: never[]) => unknown) =>
        void handlers.set(channel, handler as never),
    } as never,
    privilegedIpc: { registerUserSelectedFile: async (path: string) => void known.push(path) } as never,
    attachmentStorageDirectory: async ({ threadId }) => join(home, 'threads', threadId),
  });
  return {
    home,
    known,
    invoke: async (channel: string, ...args: unknown[]) => handlers.get(channel)?.(undefined, ...args),
    async [Symbol.asyncDispose]() {
      await rm(home, { recursive: true, force: true });
    },
  };
}
const SCOPE = { kind: 'project', projectId: 'p', threadId: 't' };

test('a dropped file is used where it lies, and kept when it lies where files vanish', async () => {
  await using running = await start();
  const { home, known, invoke } = running;
  const source = join(home, 'a.txt');
  await writeFile(source, 'words');
  const kept = (await invoke('file:registerSelection', source, SCOPE)) as string;
  expect(kept).toMatch(/threads\/t\/[\da-f-]{36}\/a\.txt$/);
  expect(await readFile(kept, 'utf8')).toBe('words');
  expect((await stat(kept)).mode & 0o777).toBe(0o600);
  expect(await invoke('file:registerSelection', source)).toBe(source);
  expect(known).toEqual([kept, source]);

  const elsewhere = { platform: 'linux', environment: {}, osTemporaryDirectory: join(home, 'tmp') } as const;
  const link = join(home, 'link');
  await symlink(source, link);
  expect(await retainTemporaryAttachment('/etc/hostname', home, elsewhere)).toBe('/etc/hostname');
  const ofProject = join(home, '.tdl/tmp/threads/t/attachments');
  expect(await retainTemporaryAttachment(source, ofProject)).toBe(source);
  await expect(invoke('file:registerSelection', home, SCOPE)).rejects.toThrow('Attachment source must be a file');
});

test('bytes without a path become a file of their own', async () => {
  await using running = await start();
  const { home, invoke } = running;
  const bytes = new Uint8Array([1, 2]);
  expect(await invoke('file:registerSelection', { filename: '../x/photo.JPEG', bytes }, SCOPE)).toMatch(
    /threads\/t\/dropped-[\da-f-]{36}\.jpeg$/,
  );
  expect(await invoke('file:registerSelection', { filename: 'x.tar gz', bytes }, SCOPE)).toMatch(
    /dropped-[\da-f-]{36}$/,
  );
  expect(await invoke('file:registerSelection', { filename: 'x', bytes })).toBeNull();
  expect(await invoke('file:registerSelection', '', SCOPE)).toBeNull();
  await expect(invoke('file:registerSelection', { filename: 'x', bytes: new Uint8Array() }, SCOPE)).rejects.toThrow(
    'between 1 byte and 32 MB',
  );
  await expect(invoke('file:registerSelection', { filename: 'x'.repeat(256), bytes }, SCOPE)).rejects.toThrow(
    'between 1 and 255 characters',
  );
  expect(await readdir(join(home, 'threads/t'))).toHaveLength(2);
});

test('what was attached before a chat existed moves into it', async () => {
  await using running = await start();
  const { home, known, invoke } = running;
  expect(await invoke('attachment:adoptDraft', 'new')).toEqual([]);
  await mkdir(join(home, 'threads/draft'), { recursive: true });
  await writeFile(join(home, 'threads/draft/a'), '');
  expect(await invoke('attachment:adoptDraft', 'new')).toEqual([
    { from: join(home, 'threads/draft/a'), to: join(home, 'threads/new/a') },
  ]);
  expect(known).toEqual([join(home, 'threads/new/a')]);
});

test('media behind a link is saved, and a link to anything else is refused', async () => {
  await using running = await start();
  const server = createServer((request, response) => {
    const type = request.url === '/page' ? 'text/html' : 'image/png';
    response.writeHead(200, { 'content-type': type }).end('content');
  });
  await new Promise<void>((resolve) => {
    server.listen(0, '127.0.0.1', resolve);
  });
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  try {
    const saved = (await running.invoke('attachment:retainRemote', SCOPE, `${address}/blue%20sky?x=1`)) as string;
    expect(saved).toMatch(/blue sky\.png$/);
    expect(await readFile(saved, 'utf8')).toBe('content');
    await expect(running.invoke('attachment:retainRemote', SCOPE, `${address}/page`)).rejects.toThrow(
      'it leads to no image, video or sound',
    );
  } finally {
    server.close();
  }
});

test.for([
  [' ', 'the link is empty'],
  [`https://a.test/${'a'.repeat(4_082)}`, 'longer than 4096'],
  ['blue', 'not a web address'],
  ['ftp://a.test/x', 'uses "ftp:"'],
  ['https://me:secret@a.test/x', 'carries credentials'],
  ['http://a.test/x', 'plain http'],
  ['https://169.254.1.1/x', 'only this machine'],
  ['https://a.test/x', undefined],
  ['http://192.168.1.10/x', undefined],
  ['http://app.localhost/x', undefined],
  ['http://2130706433/x', undefined],
] as const)('the link %s: %s', ([link, reason]) => {
  expect(checkAttachableMediaUrl(link)).toMatchObject(
    reason === undefined ? { ok: true } : { ok: false, reason: expect.stringContaining(reason) },
  );
});

test('temporary folders are those of the system at hand', () => {
  const mac = { platform: 'darwin', environment: {}, osTemporaryDirectory: '' } as const;
  expect(isTemporaryAttachmentPath('/private/var/folders/x1/y2/T/a.png', mac)).toBe(true);
  expect(isTemporaryAttachmentPath('/var/folders/x1/y2/C/a.png', mac)).toBe(false);
  const linux = {
    platform: 'linux',
    environment: { XDG_RUNTIME_DIR: '/run/user/1' },
    osTemporaryDirectory: '',
  } as const;
  expect(
    ['/run/user/1/a', '/tmp/..a', '/home/me/a', '/tmpx/a'].map((path) => isTemporaryAttachmentPath(path, linux)),
  ).toEqual([true, true, false, false]);
  expect(
    isTemporaryAttachmentPath('c:\\Users\\Me\\AppData\\Local\\TEMP\\a', {
      platform: 'win32',
      environment: { LOCALAPPDATA: 'C:\\Users\\me\\AppData\\Local' },
      osTemporaryDirectory: '',
    }),
  ).toBe(true);
});
