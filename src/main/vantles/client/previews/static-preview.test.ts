/*
 * Gives the static preview a made-up reader, so that the tests decide when a piece arrives or
 * fails. A file has 200,000 bytes in pieces of 100,000, so a whole one takes two reads.
 */
import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { expect, test } from 'vitest';
import { PreviewAccess } from './preview-access.ts';
import { createStaticPreview } from './static-preview.ts';

test('Readers who leave while a piece is on its way keep no others waiting', async () => {
  const access = new PreviewAccess();
  // Four held reads take up every place in the queue of the preview.
  const reads = Array.from({ length: 4 }, () => Promise.withResolvers<void>());
  const begun: string[] = [];
  await using server = createStaticPreview(access, async (path) => {
    begun.push(path);
    // Later reads find no promise here and go on at once.
    await reads[begun.length - 1]?.promise;
    return { data: Buffer.alloc(100_000, 'a').toString('base64'), size: 200_000 };
  });
  let closed = 0;
  server.on('request', (_, response) => response.on('close', () => (closed += 1)));
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}${access.entrance}`;

  const leaving = new AbortController();
  const left = reads.map((_, at) => fetch(`${address}${at}`, { signal: leaving.signal }).catch(() => undefined));
  await expect.poll(() => begun).toHaveLength(4);
  leaving.abort();
  await Promise.all(left);
  // The pieces are released only after the server has seen all four leave; a send that waited for
  // drain alone would then keep its place for good.
  await expect.poll(() => closed).toBe(4);
  for (const read of reads) read.resolve();
  const answer = await fetch(`${address}next`, {
    headers: { connection: 'close' },
    signal: AbortSignal.timeout(5_000),
  });
  expect(await answer.text()).toHaveLength(200_000);
});

test('A file that is lost on its way does not pass for a whole one', async () => {
  const access = new PreviewAccess();
  await using server = createStaticPreview(access, async (_path, offset) => {
    // By now the status 200 is sent, so only a broken connection can tell the reader, and text()
    // rejects.
    if (offset > 0) throw new Error('The connection to the Vantle was lost.');
    return { data: Buffer.alloc(100_000, 'a').toString('base64'), size: 200_000 };
  });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const answer = fetch(`http://127.0.0.1:${(server.address() as AddressInfo).port}${access.entrance}plan.svg`);
  await expect(answer.then((it) => it.text())).rejects.toThrow();
});
