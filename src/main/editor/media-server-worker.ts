/*
 * Serves media files over HTTP on the loopback address from a worker thread. The parent passes a
 * token at the start and then sends grants, and a request is answered only if it carries the token
 * and names a granted id. Messages go back to the parent about the port, grants received, requests
 * served, the number of running transfers and failures. That number and the grants are shared by
 * all requests.
 */
import { constants } from 'node:fs';
import { open } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { pipeline } from 'node:stream/promises';
import { parentPort, workerData } from 'node:worker_threads';
import { errorText } from '../../lib/error-text.ts';
import { rangeAnswer } from '../../lib/previews/preview-range.ts';
import type { MediaGrant, MediaServerMessage, MediaServerRequest } from './media-server.ts';

const { token } = workerData as { token: string };
const grants = new Map<string, MediaGrant>();
let active = 0;

const server = createServer((request, response) => void answer(request, response));
server.on('error', (error) => post({ type: 'failed', message: error.message }));
// Port 0 lets the system choose a free one, so the parent has to wait for `ready` to learn it.
server.listen(0, '127.0.0.1', () => {
  const address = server.address();
  if (address && typeof address === 'object') post({ type: 'ready', port: address.port });
});

parentPort?.on('message', (message: MediaServerRequest) => {
  if (message.type === 'stop') {
    server.close();
    parentPort?.close();
    return;
  }
  grants.set(message.grant.id, message.grant);
  // Sent after the grant is stored, so an address given out from then on is found.
  post({ type: 'granted', id: message.grant.id });
});

async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
  const url = URL.parse(request.url ?? '', 'http://127.0.0.1');
  // An address that cannot be parsed gives null, whose token is undefined, and is refused here
  // too. Past this line `url` is therefore set.
  if (url?.searchParams.get('token') !== token) return refuse(response, 403, 'Forbidden');
  const grant = url.pathname.startsWith('/media/') ? grants.get(url.pathname.slice('/media/'.length)) : undefined;
  if (!grant) return refuse(response, 404, 'Not found');
  post({ type: 'served' });
  if (request.method !== 'GET' && request.method !== 'HEAD') {
    response.writeHead(405, { Allow: 'GET, HEAD' }).end();
    return;
  }
  try {
    await serve(request, response, grant);
  } catch (error) {
    // Once the head is out the status can no longer change, so breaking the connection is the only
    // way to show that the body is incomplete.
    if (response.headersSent) response.destroy();
    else refuse(response, 404, 'Not found');
    post({ type: 'failed', message: errorText(error) });
  }
}

async function serve(request: IncomingMessage, response: ServerResponse, grant: MediaGrant): Promise<void> {
  // `await using` closes the file on every way out, early returns and broken transfers included.
  // Without O_NONBLOCK, opening a named pipe could wait for a writer; O_NOFOLLOW refuses a link as
  // the last part of the path. A platform that lacks a flag adds 0.
  await using file = await open(
    grant.path,
    constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0) | (constants.O_NONBLOCK ?? 0),
  );
  const info = await file.stat();
  if (!info.isFile() || info.size === 0) return refuse(response, 404, 'Not found');
  const head = rangeAnswer(grant, info.size, request.headers.range);
  // The range cannot be met, so the answer gives the size from which a player can choose another.
  if (!head) {
    response.writeHead(416, { 'Content-Range': `bytes */${info.size}` }).end();
    return;
  }
  response.writeHead(head.status, head.headers);
  if (request.method === 'HEAD') {
    response.end();
    return;
  }
  active += 1;
  post({ type: 'busy', active });
  // A player that seeks leaves in the middle, and often before the first byte.
  await pipeline(file.createReadStream({ start: head.start, end: head.end, autoClose: false }), response).catch(
    () => {},
  );
  active -= 1;
  post({ type: 'busy', active });
}

function refuse(response: ServerResponse, status: number, text: string): void {
  response.writeHead(status, { 'Content-Type': 'text/plain', 'Cache-Control': 'no-store' }).end(text);
}

function post(message: MediaServerMessage): void {
  parentPort?.postMessage(message);
}
