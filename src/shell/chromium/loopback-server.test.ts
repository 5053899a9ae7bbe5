/*
 * Checks that `LoopbackServer` cancels a file's stream when the request ends before the handler
 * has answered.
 */
import { once } from 'node:events';
import { expect, test, vi } from 'vitest';
import { LoopbackServer } from './loopback-server.ts';

test('a file is given back when the page that asked for it has gone before the answer', async () => {
  const cancel = vi.fn();
  const page = new AbortController();
  const server = await LoopbackServer.listen('', async ({ signal }) => {
    page.abort();
    // The server's own signal: the body is returned only once the server has seen the connection
    // close.
    await once(signal, 'abort');
    // Never ends by itself, so only a cancel can stop it.
    return new Response(
      new ReadableStream({ pull: (controller) => controller.enqueue(new Uint8Array(65_536)), cancel }),
    );
  });
  await expect(fetch(server.fileAddress('appfile://project/p/a.png'), { signal: page.signal })).rejects.toThrow(
    'aborted',
  );
  await vi.waitFor(() => expect(cancel).toHaveBeenCalled());
});
