import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, test } from 'vitest';
import { HttpDownload } from './http-download.ts';

test.each<[string, BufferEncoding, string]>([
  ['attachment; filename="Übersicht.pdf"', 'utf8', 'Übersicht.pdf'],
  ['attachment; filename=Übersicht.pdf', 'latin1', 'Übersicht.pdf'],
  [`attachment; filename="x"; filename*=UTF-8''M%C3%A4rz.pdf`, 'utf8', 'März.pdf'],
  ['inline', 'utf8', 'print'],
])('a file is named by its server: %s (%s)', async (disposition, encoding, name) => {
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
