/*
 * Runs an HTTP server that answers REST and GraphQL requests from handlers the tests register.
 * Each request is read and recorded, then meets the set trouble or goes on to be matched: first
 * against the paths outside the API, then by its token, then as GraphQL or as a REST route.
 * Handlers give a plain value or a `Reply`, and may throw a `Reply` to break off. Any other error
 * is kept as a fault, answered with 500 and thrown again on disposal, so a misuse the app swallows
 * still fails the test.
 */
import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { text } from 'node:stream/consumers';
import { graphql } from 'graphql';
import { parseJson } from '../../../src/lib/formats/parse-json.ts';
import { isRecord } from '../../../src/lib/validation.ts';
import { githubGraphqlSchema, misfit, type Route, ROUTES, shaped } from './github-schemas.ts';

// oxlint-disable-next-line typescript/no-explicit-any -- checked against GitHub's schema before a handler sees it
export type Fields = Record<string, any>;

export interface Call {
  /** By the names in the route's path. */
  params: Record<string, string>;
  query: URLSearchParams;
  /**
   * An empty object when the request brought no JSON object, so handlers can read fields without a
   * check.
   */
  body: Fields;
  /** Whose token it is. */
  viewer: string;
}

/** Thrown or answered by a handler for anything but the route's usual success. */
export class Reply extends Error {
  readonly status: number;
  readonly body: unknown;
  readonly headers: Record<string, string>;

  /**
   * Being an `Error`, it can be thrown from deep inside a handler, and `graphql` hands it back as
   * `originalError`, by which `#execute` tells a refusal from a fault.
   */
  constructor(status: number, body?: unknown, headers: Record<string, string> = {}) {
    super(`Status ${status}`);
    this.status = status;
    this.body = body;
    this.headers = headers;
  }
}

/**
 * Only null and undefined count as missing; 0, false and an empty string pass through.
 */
export function found<T>(value: T | null | undefined): T {
  if (value === undefined || value === null) throw new Reply(404, { message: 'Not Found' });
  return value;
}

/** One page of a list, with GitHub's link to the next. */
export function paged<T>({ query }: Call, all: readonly T[], wrap: (items: T[]) => unknown = (items) => items): Reply {
  const size = Number(query.get('per_page') ?? 30);
  // Pages count from 1: `per_page=30&page=2` gives an end of 60 and so the entries 30 to 59. A
  // list of 60 then has no next link, one of 61 has.
  const end = size * Number(query.get('page') ?? 1);
  return new Reply(
    200,
    wrap(all.slice(end - size, end)),
    end < all.length ? { link: '<https://api.github.com/next>; rel="next"' } : {},
  );
}

/** A list of GraphQL, told in parts. */
export const connection =
  (nodes: readonly unknown[]) =>
  ({ first, after }: { first: number; after?: string | null }) => {
    // The cursor is the index of the next node as text. With `first` 2 and `after` "2", nodes 2
    // and 3 are told, `endCursor` is "4", and there is a next page only if the list holds more
    // than four.
    const start = Number(after ?? 0);
    const end = start + first;
    const pageInfo = { hasNextPage: end < nodes.length, endCursor: String(end) };
    return { nodes: nodes.slice(start, end), pageInfo };
  };

/**
 * Functions, so that the reset time of the rate limit is reckoned at the request: twelve minutes
 * ahead, in seconds.
 */
const TROUBLES = {
  // No reply at all makes `#serve` cut the connection.
  offline: () => undefined,
  'rate limit': () =>
    new Reply(
      403,
      { message: 'API rate limit exceeded for user ID 1.' },
      { 'x-ratelimit-remaining': '0', 'x-ratelimit-reset': String(Math.floor(Date.now() / 1_000) + 12 * 60) },
    ),
  'no right': () => new Reply(403, { message: 'Resource not accessible by personal access token' }),
  broken: () => new Reply(502),
};

/**
 * GitHub on loopback, without any content. Each request is held against GitHub's published descriptions and each answer
 * is shaped by them; what doesn't fit fails the test when the server is disposed of.
 */
export class GitHubServer {
  /** The login of each token that is good. */
  readonly tokens = new Map<string, string>();
  readonly requests: { line: string; token: string | undefined; body: unknown }[] = [];
  /** The fields of GraphQL's queries and mutations: each is called with its arguments and `{ viewer }`. */
  readonly graphql: Record<string, (args: Fields, context: { viewer: string }) => unknown> = {};
  /** What is outside the API and needs no token, by the start of its path. */
  readonly site = new Map<string, (url: URL, body: Fields) => Reply>();
  /** Meets the requests whose method, path and body match `only`, or all. */
  trouble: { kind: keyof typeof TROUBLES; only?: RegExp } | undefined;
  /**
   * Newest first, as `#answer` takes the first pattern that matches.
   */
  readonly #handlers: { pattern: RegExp; route: Route; handle: (call: Call) => unknown }[] = [];
  readonly #faults: string[] = [];
  readonly #server = createServer((request, response) => void this.#serve(request, response));

  get url(): string {
    // The address is null until the server listens, so the URL has a port only after `listen`.
    // Whatever needs it should read it late.
    const address = this.#server.address();
    return `http://localhost:${isRecord(address) ? String(address['port']) : ''}`;
  }

  async listen(): Promise<this> {
    // Port 0 lets the system choose a free one, so that servers can run side by side.
    await once(this.#server.listen(0, '127.0.0.1'), 'listening');
    return this;
  }

  /** `name` is a route of GitHub's description, which may leave out `/repos/{owner}/{repo}`. A later handler wins. */
  on(name: string, handle: (call: Call) => unknown): void {
    // `GET /pulls` becomes `GET /repos/{owner}/{repo}/pulls`, since only the first space is
    // replaced.
    const full = name in ROUTES ? name : name.replace(' ', ' /repos/{owner}/{repo}');
    const route = ROUTES[full];
    if (!route) throw new Error(`GitHub has no route ${name}`);
    const pattern = full.replace(/\{(\w+)\}/g, (_, key: string) => {
      // Branches and refs may contain slashes. Numbers and ids take digits only, so that a word in
      // that place is left to another route. The group's name becomes the key in `params`.
      const form = /^(ref|branch|basehead)$/.test(key) ? '.+' : /_(number|id)$/.test(key) ? '\\d+' : '[^/]+';
      return `(?<${key}>${form})`;
    });
    this.#handlers.unshift({ pattern: new RegExp(`^${pattern}$`), route, handle });
  }

  async [Symbol.asyncDispose](): Promise<void> {
    // Connections kept alive would otherwise hold back the `close` event.
    this.#server.closeAllConnections();
    await once(this.#server.close(), 'close');
    if (this.#faults.length > 0)
      throw new Error(`Not as GitHub describes it:\n${[...new Set(this.#faults)].join('\n')}`);
  }

  async #serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    // A request that breaks off while being read counts as one with an empty body.
    const sent = await text(request).catch(() => '');
    const line = `${request.method} ${request.url}`;
    const token = request.headers.authorization?.replace('Bearer ', '');
    const body = parseJson(sent);
    // Recorded before any trouble is chosen, so that requests which met one are listed too.
    this.requests.push({ line, token, body });
    // Only a pattern that fails to match spares the request; without `only`, the test is undefined
    // and the trouble strikes.
    const trouble = this.trouble?.only?.test(`${line} ${sent}`) === false ? undefined : this.trouble?.kind;
    const reply = trouble
      ? TROUBLES[trouble]()
      : await this.#answer(request, token, body).catch((error: unknown) => {
          if (error instanceof Reply) return error;
          this.#faults.push(`${line}: ${String(error)}`);
          return new Reply(500);
        });
    if (!reply) return void response.destroy();
    // Text and bytes go out as they are, anything else as JSON; an undefined body sends none.
    const raw = typeof reply.body === 'string' || reply.body instanceof Uint8Array;
    response.writeHead(reply.status, reply.headers).end(raw ? reply.body : JSON.stringify(reply.body));
  }

  async #answer(request: IncomingMessage, token: string | undefined, sent: unknown): Promise<Reply> {
    const url = new URL(request.url ?? '', this.url);
    const body: Fields = isRecord(sent) ? sent : {};
    // Comes before the token check, because someone signing in has no token yet.
    const outside = [...this.site].find(([start]) => url.pathname.startsWith(start));
    if (outside) return outside[1](url, body);
    const viewer = this.tokens.get(token ?? '');
    if (!viewer) return new Reply(401, { message: 'Bad credentials' });
    if (url.pathname === '/graphql') return this.#execute(body, viewer);

    const name = `${request.method} ${url.pathname}`;
    const handler = this.#handlers.find(({ pattern }) => pattern.test(name));
    // A plain error and not a 404 `Reply`, so that calling a route no handler was registered for
    // fails the test.
    if (!handler) throw new Error('There is no such route');
    checkRequest(handler.route, url.searchParams, sent);
    const groups = Object.entries(handler.pattern.exec(name)?.groups ?? {});
    // The path is matched while still encoded, so `a%2Fb` stays one segment and reaches the
    // handler as `a/b`.
    const params = Object.fromEntries(groups.map(([key, value]) => [key, decodeURIComponent(value)]));
    return checkedAnswer(handler.route, handler.handle({ params, query: url.searchParams, body, viewer }));
  }

  async #execute({ query, variables }: Fields, viewer: string): Promise<Reply> {
    // Without resolvers, GraphQL calls the functions it finds on the root value, and on what they
    // return, with the arguments and the context.
    const { data, errors = [] } = await graphql({
      schema: githubGraphqlSchema(),
      source: query,
      variableValues: variables,
      rootValue: this.graphql,
      contextValue: { viewer },
    });
    // A query that doesn't fit the schema has no `Reply` behind its error and becomes a fault.
    // Refusals go out with status 200, as GraphQL tells errors in the body.
    const refusals = errors.map(({ originalError, message }) => {
      if (!(originalError instanceof Reply)) throw new Error(message);
      return { type: originalError.status === 404 ? 'NOT_FOUND' : 'FORBIDDEN', message };
    });
    return new Reply(200, { data, ...(refusals.length > 0 && { errors: refusals }) });
  }
}

function checkRequest(route: Route, query: URLSearchParams, body: unknown): void {
  for (const [key, value] of query) {
    const schema = route.query[key];
    // Query values arrive as text, so they are parsed first unless the schema asks for a string.
    const fault = schema ? misfit(schema, schema['type'] === 'string' ? value : parseJson(value)) : 'is unknown';
    if (fault) throw new Error(`The query key ${key}: ${fault}`);
  }
  if (body === undefined) return;
  // `shaped` drops what the schema doesn't know, so a top-level key missing from its result is
  // unknown. A route without a body schema knows none.
  const known = route.body && shaped(route.body, body);
  const unknown = Object.keys(body ?? {}).find((key) => !(isRecord(known) && key in known));
  const fault = unknown ? `${unknown} is unknown` : misfit(route.body ?? {}, body);
  if (fault) throw new Error(`The body: ${fault}`);
}

function checkedAnswer({ answers }: Route, answer: unknown): Reply {
  // Keys that are whole numbers come in ascending order, so a plain value gets the lowest status
  // described: 201 for a route with 201 and 422.
  const reply = answer instanceof Reply ? answer : new Reply(Number(Object.keys(answers)[0]), answer);
  if (reply.status >= 400) return reply;
  const schema = answers[reply.status];
  // Undefined means the status isn't described, null that it is described without a body.
  if (schema === undefined) throw new Error(`It doesn't answer ${reply.status}`);
  const body = schema ? shaped(schema, reply.body) : undefined;
  const fault = schema && misfit(schema, body);
  if (fault) throw new Error(`The answer: ${fault}`);
  return new Reply(reply.status, body, reply.headers);
}
