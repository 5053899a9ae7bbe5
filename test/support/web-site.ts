import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';

type Route = string | ((request: IncomingMessage, response: ServerResponse) => void);

/** Pages on loopback. A text is served as HTML; a path without a route is an empty 404. */
export class WebSite {
  readonly routes: Record<string, Route>;
  /** The path and query of every request. */
  readonly requests: string[] = [];
  readonly #server: Server;

  private constructor(routes: Record<string, Route>) {
    this.routes = routes;
    this.#server = createServer((request, response) => {
      this.requests.push(request.url ?? '');
      const route = this.routes[new URL(request.url ?? '', this.origin).pathname];
      if (typeof route === 'function') return route(request, response);
      if (route === undefined) return void response.writeHead(404).end();
      response.writeHead(200, { 'content-type': 'text/html; charset=utf-8' }).end(`<!doctype html>${route}`);
    });
  }

  static async serve(routes: Record<string, Route>): Promise<WebSite> {
    const site = new WebSite(routes);
    await new Promise<void>((resolve) => site.#server.listen(0, '127.0.0.1', resolve));
    return site;
  }

  get origin(): string {
    return `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}`;
  }

  /** The same server as another site, whose frames get a process of their own. */
  get otherOrigin(): string {
    return this.origin.replace('127.0.0.1', 'localhost');
  }

  [Symbol.dispose](): void {
    this.#server.closeAllConnections();
    this.#server.close();
  }
}
