/*
 * Runs `HttpDownload` against a real server on the loopback address and a real temporary folder.
 * The table of cases has `meet` ask for the headers and then compares the suggested name. The last
 * test enters at `complete` with a file system that fails on cue, and checks the state, the
 * message and what is left on the disk.
 */
import { once } from 'node:events';
import * as files from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { HttpDownload } from './http-download.ts';

// `vi.spyOn` cannot redefine the exports of a real module namespace. This plain copy can be
// changed, and what no test replaces still works on the disk.
vi.mock('node:fs/promises', async (load) => ({ ...(await load<typeof files>()) }));

test.each<[string, BufferEncoding, string]>([
  ['attachment; filename="Übersicht.pdf"', 'utf8', 'Übersicht.pdf'],
  ['attachment; filename=Übersicht.pdf', 'latin1', 'Übersicht.pdf'],
  [`attachment; filename="x"; filename*=UTF-8''M%C3%A4rz.pdf`, 'utf8', 'März.pdf'],
  ['inline', 'utf8', 'print'],
])('a file is named by its server: %s (%s)', async (disposition, encoding, name) => {
  // Node writes header text one byte per character, so each encoded byte becomes one character
  // here. `Ü` goes out as C3 9C in UTF-8 but as DC in Latin-1.
  const header = Buffer.from(disposition, encoding).toString('latin1');
  await using server = createServer((_request, response) =>
    response.writeHead(200, { 'content-disposition': header }).end(),
  );
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/print`;
  const source = { urlChain: [url], mimeType: '', eTag: '', lastModified: '', totalBytes: 0 };
  const download = new HttpDownload(
    { ...source, partialPath: '', savePath: '' },
    async () => ({ connection: 'close' }),
    { showSave: async () => null },
  );
  await download.meet();
  expect(download.suggestedName).toBe(name);
});

test('a disk that fills up while a download is copied to it keeps all that lies there', async () => {
  const folder = await files.mkdtemp(join(tmpdir(), 'download-'));
  const [partialPath, savePath] = [join(folder, 'partial'), join(folder, 'report.pdf')];
  await files.writeFile(savePath, 'last year');
  await files.writeFile(`${savePath}.part`, 'of another browser');
  vi.spyOn(files, 'rename').mockRejectedValueOnce(new Error('EXDEV'));
  // Leaves four bytes behind before it fails, so that there is half a copy to clear away.
  vi.spyOn(files, 'copyFile').mockImplementationOnce(async (_from, to) => {
    await files.writeFile(to, 'this');
    throw new Error('ENOSPC: no space left on device, copyfile');
  });
  const source = { urlChain: ['http://127.0.0.1/'], mimeType: '', eTag: '', lastModified: '', totalBytes: 0 };
  const download = new HttpDownload({ ...source, partialPath, savePath }, async () => ({}), {
    showSave: async () => null,
  });
  await download.complete(partialPath);
  expect(download.state).toBe('interrupted');
  expect(download.failure).toBe('The disk is full. Make room there, then try again.');
  // The half copy is gone, while the `.part` file that was there before still stands.
  expect(await files.readdir(folder)).toEqual(['report.pdf', 'report.pdf.part']);
  expect(await files.readFile(savePath, 'utf8')).toBe('last year');
  await files.rm(folder, { recursive: true });
});
