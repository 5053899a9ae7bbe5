/*
 * Puts a running preview before a target server whose answers the test holds back, and moves a
 * faked clock past the limit of two minutes. An answer that has begun, an upload that is still
 * being sent and a request without an answer then show when that limit counts.
 */
import { once } from 'node:events';
import { createServer, get, type IncomingMessage, request, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { expect, onTestFinished, test, vi } from 'vitest';
import { PreviewAccess } from './preview-access.ts';
import { createRunningPreview } from './running-preview.ts';

async function listen(server: Server): Promise<number> {
  await once(server.listen(0, '127.0.0.1'), 'listening');
  // close alone would wait for connections that are still open.
  onTestFinished(() => server.close().closeAllConnections());
  return (server.address() as AddressInfo).port;
}

test('a server has two minutes to begin its answer, and all the time it takes to end it', async () => {
  const answers = new Map<string | undefined, ServerResponse>();
  const requests = await listen(createServer(({ url }, response) => void answers.set(url, response)));
  const access = new PreviewAccess();
  const headers = { cookie: access.setCookie.split(';')[0] };
  const preview = createRunningPreview(access, requests, { requests, sockets: requests });
  const port = await listen(preview.server);
  onTestFinished(preview.close);

  // The clock also moves with real time, so waiting for the network goes on.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true });
  onTestFinished(() => void vi.useRealTimers());
  const [news, silence] = ['/news', '/silence'].map((path) => once(get({ port, path, headers }), 'response'));
  const upload = request({ port, path: '/upload', method: 'POST', headers });
  const uploaded = once(upload, 'response');
  // The time limit starts at the end of the request, so this unfinished upload has none yet.
  upload.write('A large ');
  await vi.waitFor(() => expect(answers.size).toBe(3));
  answers.get('/news')?.write('one, ');
  const [stream]: IncomingMessage[] = await news!;
  await vi.advanceTimersByTimeAsync(3 * 60_000);
  answers.get('/news')?.end('two');
  expect(await text(stream!)).toBe('one, two');
  upload.end('film');
  const target = answers.get('/upload');
  expect(await text(target!.req)).toBe('A large film');
  target?.end();
  const [thanks]: IncomingMessage[] = await uploaded;
  expect(thanks?.statusCode).toBe(200);
  // Its 120 seconds ran out within the three minutes, before any header was sent, hence a 502.
  const [refusal]: IncomingMessage[] = await silence!;
  expect(refusal?.statusCode).toBe(502);
});
