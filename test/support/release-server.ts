import { once } from 'node:events';
import { openSync, readFileSync, readSync, closeSync, statSync } from 'node:fs';
import { createServer, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';

const REPOSITORY = '/hollowmere/reroruv';

/** A repository's releases, as GitHub and a mirror serve them. */
export class ReleaseServer {
  /** The newest release; none while this is absent. */
  newest: string | undefined;
  /** Connections for release files break after so many bytes. */
  cutAfter = Infinity;
  /** Changes a feed before it is served. */
  tamper: (feed: string) => string = (feed) => feed;
  /** The start of each range that was asked of a release file. */
  readonly ranges: number[] = [];
  readonly #server: Server;
  readonly #folder: string;

  private constructor(server: Server, folder: string) {
    this.#server = server;
    this.#folder = folder;
    server.on('request', ({ url = '', headers }, response) => {
      const path = new URL(url, this.url).pathname;
      if (path.startsWith(`/api/v3/repos${REPOSITORY}/releases`)) this.#describe(path, response);
      else if (path.startsWith(`${REPOSITORY}/releases/download/`)) this.#serve(path, headers.range, response);
      else response.writeHead(404).end();
    });
  }

  /** The folder holds the releases' files, each named after its version. */
  static async start(folder: string): Promise<ReleaseServer> {
    const server = createServer().listen(0, '127.0.0.1');
    await once(server, 'listening');
    return new ReleaseServer(server, folder);
  }

  get url(): string {
    return `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}`;
  }

  /** What a build names as its releases. */
  get releases(): string {
    return `${this.url}${REPOSITORY}/releases`;
  }

  async [Symbol.asyncDispose](): Promise<void> {
    this.#server.closeAllConnections();
    this.#server.close();
    await once(this.#server, 'close');
  }

  #describe(path: string, response: ServerResponse): void {
    const tag = path.endsWith('/latest') ? this.newest && `v${this.newest}` : /tags\/(.+)$/.exec(path)?.[1];
    if (!tag) response.writeHead(404).end();
    else
      response.end(
        JSON.stringify({ tag_name: tag, body: `- Invoices round **half up**`, published_at: '2026-12-01T09:00:00Z' }),
      );
  }

  #serve(path: string, range: string | undefined, response: ServerResponse): void {
    const [tag = '', name = ''] = path.split('/').slice(-2);
    const file = join(this.#folder, tag.slice(1), name);
    if (name.endsWith('.yml')) {
      response.end(this.tamper(readFileSync(file, 'utf8')));
      return;
    }
    const { size } = statSync(file);
    const from = Number(/^bytes=(\d+)-/.exec(range ?? '')?.[1] ?? 0);
    this.ranges.push(from);
    response.writeHead(from > 0 ? 206 : 200, {
      'content-length': size - from,
      ...(from > 0 && { 'content-range': `bytes ${from}-${size - 1}/${size}` }),
    });
    const bytes = Buffer.alloc(Math.min(size - from, this.cutAfter));
    const open = openSync(file, 'r');
    readSync(open, bytes, 0, bytes.length, from);
    closeSync(open);
    if (bytes.length < size - from) response.write(bytes, () => response.destroy());
    else response.end(bytes);
  }
}
