import { Agent, createServer, type IncomingMessage, request as ask, type Server, type ServerResponse } from 'node:http';
import { connect } from 'node:net';
import type { Duplex } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { foreignCookies, type PreviewAccess } from './preview-access.ts';

const MAX_CONNECTIONS = 4;
const TIMEOUT_MS = 120_000;
const UNAVAILABLE = 'The development server is unavailable on this Vantle.';

export interface RunningPreview {
  server: Server;
  /** Ends what the server cannot end by itself. */
  close(): void;
}

/** Local ports that lead to the development server. */
interface Ways {
  requests: number;
  sockets: number;
}

/** Passes everything on to a development server, which takes the page for one of its own machine. */
export function createRunningPreview(access: PreviewAccess, remotePort: number, ways: Ways): RunningPreview {
  // A browser asks for more at once; those requests wait for a connection.
  const agent = new Agent({ keepAlive: true, maxSockets: MAX_CONNECTIONS, timeout: TIMEOUT_MS });
  const sockets = new Set<Duplex>();
  const host = `127.0.0.1:${remotePort}`;

  // An upload takes as long as the line to the Vantle.
  const server = createServer({ requestTimeout: 0 }, (request, response) => {
    if (request.url?.startsWith(access.entrance)) {
      // With more slashes it would name another host.
      const Location = `/${request.url.slice(access.entrance.length).replace(/^[/\\]+/, '')}`;
      response.writeHead(302, { Location, 'Cache-Control': 'no-store', 'Set-Cookie': access.setCookie }).end();
    } else if (access.hasCookie(request)) forward(request, response, { agent, host, port: ways.requests });
    else response.writeHead(404).end();
  });

  server.on('upgrade', (request: IncomingMessage, socket: Duplex, head: Buffer) => {
    socket.on('error', () => socket.destroy());
    if (!access.hasCookie(request) || sockets.size >= MAX_CONNECTIONS) {
      socket.destroy();
      return;
    }
    sockets.add(socket);
    const upstream = connect(ways.sockets, '127.0.0.1', () => {
      const { origin, ...headers } = headersFor(request, host);
      const lines = Object.entries({ ...headers, ...(origin !== undefined && { origin: `http://${host}` }) }).map(
        ([name, value]) => `${name}: ${[value].flat().join(', ')}`,
      );
      upstream.write([`${request.method} ${request.url} HTTP/1.1`, ...lines, '', ''].join('\r\n'));
      upstream.write(head);
      socket.pipe(upstream).pipe(socket);
    });
    upstream.on('error', () => socket.destroy());
    upstream.on('close', () => socket.destroy());
    socket.on('close', () => {
      sockets.delete(socket);
      upstream.destroy();
    });
  });

  return {
    server,
    close: () => {
      for (const socket of sockets) socket.destroy();
      agent.destroy();
    },
  };
}

function forward(
  request: IncomingMessage,
  response: ServerResponse,
  { agent, host, port }: { agent: Agent; host: string; port: number },
): void {
  const fail = (): void => {
    // What has begun would pass for the whole answer.
    if (response.headersSent) response.destroy();
    else response.writeHead(502, { 'Content-Type': 'text/plain' }).end(UNAVAILABLE);
  };
  const { method, url: path } = request;
  const upstream = ask(
    { agent, host: '127.0.0.1', port, method, path, headers: headersFor(request, host) },
    (answer) => {
      // News for the page may go on for as long as that is open.
      clearTimeout(timer);
      // How long the server keeps a connection says nothing of the reader's own.
      const { connection: _connection, 'keep-alive': _keepAlive, ...headers } = answer.headers;
      response.writeHead(answer.statusCode ?? 502, headers);
      pipeline(answer, response).catch(() => response.destroy());
    },
  );
  let timer: NodeJS.Timeout | undefined;
  request.on('end', () => {
    if (!response.headersSent) timer = setTimeout(() => upstream.destroy(new Error('Preview timed out.')), TIMEOUT_MS);
  });
  upstream.on('error', fail);
  response.on('close', () => {
    clearTimeout(timer);
    upstream.destroy();
  });
  request.pipe(upstream);
}

function headersFor(request: IncomingMessage, host: string): NodeJS.Dict<string | string[]> {
  const { cookie: _all, ...headers } = request.headers;
  const cookie = foreignCookies(request);
  return { ...headers, host, ...(cookie !== undefined && { cookie }) };
}
