import { once } from 'node:events';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import { createWorkQueue } from '../../../../lib/async/work-queue.ts';
import { DEFAULT_MIME_TYPE, mimeTypeForPath } from '../../../../lib/formats/mime-types.ts';
import type { PreviewAccess } from './preview-access.ts';

const MAX_REQUESTS = 4;
const UNAVAILABLE = 'The file is unavailable on this Vantle.';

/** One piece of a file of the previewed folder. */
export type ReadPiece = (path: string, offset: number) => Promise<{ data: string; size: number }>;

/** Serves a folder of a Vantle, always as it is there now. */
export function createStaticPreview(access: PreviewAccess, read: ReadPiece): Server {
  // A browser asks for more files at once; they wait, or the page would lack some.
  const inTurn = createWorkQueue(MAX_REQUESTS);
  return createServer({ requestTimeout: 30_000 }, (request, response) => {
    const place = placeOf(request, access);
    if (typeof place === 'number') response.writeHead(place).end();
    else
      inTurn(() => send(response, place, read)).catch(() => {
        // What has begun would pass for the whole file.
        if (response.headersSent) response.destroy();
        else response.writeHead(404, { 'Content-Type': 'text/plain' }).end(UNAVAILABLE);
      });
  });
}

interface Place {
  path: string;
  headers: Record<string, string>;
}

/** The file that a request means, or the status that refuses it. */
function placeOf(request: IncomingMessage, access: PreviewAccess): Place | number {
  if (request.method !== 'GET') return 429;
  const [address = ''] = (request.url ?? '').split('?', 1);
  const isEntering = address.startsWith(access.entrance);
  if (!isEntering && !access.hasCookie(request)) return 404;
  const path = decode(address.slice(isEntering ? access.entrance.length : 1));
  if (path === undefined) return 400;
  return { path: path || 'index.html', headers: isEntering ? { 'Set-Cookie': access.setCookie } : {} };
}

async function send(response: ServerResponse, { path, headers }: Place, read: ReadPiece): Promise<void> {
  const type = mimeTypeForPath(path);
  // Listened for from the start: a reader may leave while a piece is on its way.
  const closed = new Promise((resolve) => response.once('close', resolve));
  for (let offset = 0; !response.destroyed;) {
    const { data, size } = await read(path, offset);
    if (offset === 0)
      response.writeHead(200, {
        'Content-Type': type === DEFAULT_MIME_TYPE ? 'text/plain; charset=utf-8' : type,
        'Cache-Control': 'no-store',
        'X-Content-Type-Options': 'nosniff',
        'Content-Security-Policy': 'sandbox allow-scripts allow-same-origin allow-forms allow-popups',
        ...headers,
      });
    const piece = Buffer.from(data, 'base64');
    offset += piece.length;
    if (piece.length === 0 || offset >= size) {
      response.end(piece);
      return;
    }
    if (!response.write(piece)) await Promise.race([once(response, 'drain'), closed]);
  }
}

function decode(path: string): string | undefined {
  try {
    return decodeURIComponent(path);
  } catch {
    return undefined;
  }
}
