import { readdir, realpath, stat } from 'node:fs/promises';
import type { IncomingMessage, Server, ServerResponse } from 'node:http';
import { join, relative, sep } from 'node:path';
import { escapeHtml } from '../../lib/formats/html.ts';
import { mapInBatches } from '../../lib/async/work-queue.ts';
import { type Log, Logger } from '../base/logger.ts';
import { isInside } from '../base/contained-path.ts';
import { decodeSegments, sendFile, sendText } from '../base/serve-files.ts';
import { DEFAULT_PROTECTED_PATTERNS, globMatcher } from '../drivers/protected-paths.ts';

export interface PreviewEndpoint {
  /** Ends in `/`. */
  url: string;
  port: number;
}

interface ListingEntry {
  name: string;
  isDirectory: boolean;
  size?: number;
}

const HOST = '127.0.0.1';
const MAX_LISTING_ENTRIES = 2_000;
const LISTING_STAT_CONCURRENCY = 32;
const INDEX_DOCUMENT = /^index\.x?html?$/i;
const UNITS = ['kB', 'MB', 'GB', 'TB'];
const SENSITIVE_NAMES = DEFAULT_PROTECTED_PATTERNS.map(globMatcher);

/** Any script of a served page could fetch it. */
const isPrivate = (name: string): boolean =>
  name.startsWith('.') || SENSITIVE_NAMES.some((matches) => matches(name.toLowerCase()));

/** Serves one folder to browsers on this computer, at an origin of its own, with its scripts and styles at work. */
export class DirectoryPreviewServer {
  #root: string;
  readonly #log: Log;
  #server: Server | undefined;
  #starting: Promise<PreviewEndpoint> | undefined;
  #port = 0;
  #disposed = false;

  constructor(directory: string, log: Log = Logger) {
    this.#root = directory;
    this.#log = log;
  }

  /** Canonical once the server has started. */
  get canonicalRoot(): string {
    return this.#root;
  }

  start(): Promise<PreviewEndpoint> {
    if (this.#disposed) return Promise.reject(new Error('Directory preview server is closed'));
    return (this.#starting ??= this.#listen().catch((error: unknown) => {
      this.#starting = undefined;
      throw error;
    }));
  }

  async dispose(): Promise<void> {
    this.#disposed = true;
    await this.#starting?.catch(() => undefined);
    const server = this.#server;
    this.#server = undefined;
    if (!server) return;
    server.closeAllConnections();
    await new Promise<void>((resolve) => {
      server.close(() => resolve());
    });
  }

  async #listen(): Promise<PreviewEndpoint> {
    this.#root = await realpath(this.#root);
    const { createServer } = await import('node:http');
    const server = createServer((request, response) => void this.#respond(request, response));
    await new Promise<void>((resolve, reject) => {
      server.once('error', reject);
      server.listen(0, HOST, resolve);
    });
    const address = server.address();
    if (!address || typeof address === 'string') throw new Error('Directory preview port unavailable');
    this.#server = server;
    this.#port = address.port;
    return { url: `http://${HOST}:${address.port}/`, port: address.port };
  }

  async #respond(request: IncomingMessage, response: ServerResponse): Promise<void> {
    response.setHeader('X-Content-Type-Options', 'nosniff');
    response.setHeader('Referrer-Policy', 'same-origin');
    response.setHeader('Cache-Control', 'no-store');
    try {
      // A site could give its own name this computer's address, and would then read the folder as its own.
      if (request.headers.host !== `${HOST}:${this.#port}`) return sendText(request, response, 403, 'Forbidden');
      if (request.method !== 'GET' && request.method !== 'HEAD') {
        response.setHeader('Allow', 'GET, HEAD');
        return sendText(request, response, 405, 'Method not allowed');
      }
      const url = URL.parse(request.url ?? '', `http://${HOST}`);
      const segments = url && decodeSegments(url.pathname);
      if (!segments) return sendText(request, response, 400, 'Malformed request path');
      const target = await this.#resolve(segments);
      const info = target === undefined ? undefined : await stat(target).catch(() => undefined);
      if (target !== undefined && info?.isDirectory()) {
        if (!url.pathname.endsWith('/')) {
          response
            .writeHead(302, {
              Location: `/${segments.map(encodeURIComponent).join('/')}/${url.search}`,
              'Content-Length': 0,
            })
            .end();
          return;
        }
        return sendText(
          request,
          response,
          200,
          await renderListing(target, segments.join('/')),
          'text/html; charset=utf-8',
        );
      }
      if (target === undefined || !info?.isFile()) return sendText(request, response, 404, 'Not found');
      await sendFile(request, response, target);
    } catch (error) {
      // Whoever asked may have left in the middle.
      if (response.destroyed) return;
      this.#log.error('Directory preview request failed:', error);
      if (response.headersSent) response.destroy();
      else sendText(request, response, 500, 'Directory preview failed');
    }
  }

  /** Nothing for what is missing or private, and for what a link leads to outside the folder. */
  async #resolve(segments: readonly string[]): Promise<string | undefined> {
    const path = join(this.#root, ...segments);
    const real = isInside(this.#root, path) ? await realpath(path).catch(() => undefined) : undefined;
    if (real === undefined || !isInside(this.#root, real)) return undefined;
    return [...segments, ...relative(this.#root, real).split(sep)].some(isPrivate) ? undefined : real;
  }
}

async function renderListing(folder: string, title: string): Promise<string> {
  const found = (await readdir(folder, { withFileTypes: true }))
    .filter(({ name }) => !isPrivate(name))
    .map((entry): ListingEntry => ({ name: entry.name, isDirectory: entry.isDirectory() }))
    .sort(compareEntries);
  const shown = found.slice(0, MAX_LISTING_ENTRIES);
  const entries =
    found.length > shown.length
      ? shown
      : (
          await mapInBatches(shown, LISTING_STAT_CONCURRENCY, async (entry) => {
            const info = await stat(join(folder, entry.name)).catch(() => undefined);
            return info
              ? { ...entry, isDirectory: info.isDirectory(), ...(info.isFile() && { size: info.size }) }
              : entry;
          })
        ).sort(compareEntries);
  const name = escapeHtml(title || 'Folder');
  return `<!doctype html><html lang="en"><meta charset="utf-8"><title>${name}</title>
<style>body{font:14px system-ui;margin:2rem auto;max-width:60rem;padding:0 1rem;color-scheme:light dark}li{display:flex;justify-content:space-between;padding:.25rem 0}ul{list-style:none;padding:0}</style>
<h1>${name}</h1><ul>${entries.map(renderRow).join('\n')}</ul>${found.length > shown.length ? `<p>Only the first ${MAX_LISTING_ENTRIES} of ${found.length} entries are shown.</p>` : ''}</html>`;
}

function renderRow({ name, isDirectory, size }: ListingEntry): string {
  const slash = isDirectory ? '/' : '';
  const badge = !isDirectory && INDEX_DOCUMENT.test(name) ? ' <small>Start here</small>' : '';
  // Without the dot, a name with a colon would be read as an address of another kind.
  return `<li data-name="${escapeHtml(name.toLowerCase())}"><span><a href="./${escapeHtml(encodeURIComponent(name))}${slash}">${escapeHtml(name)}${slash}</a>${badge}</span> <span>${formatBytes(size)}</span></li>`;
}

function compareEntries(a: ListingEntry, b: ListingEntry): number {
  return Number(b.isDirectory) - Number(a.isDirectory) || a.name.localeCompare(b.name, undefined, { numeric: true });
}

/** In powers of 1,000. */
export function formatBytes(size: number | undefined): string {
  if (size === undefined) return '';
  if (size < 1_000) return `${size} B`;
  let value = size / 1_000;
  let unit = 0;
  for (; value >= 1_000 && unit < UNITS.length - 1; unit += 1) value /= 1_000;
  return `${value < 10 ? value.toFixed(1) : Math.round(value)} ${UNITS[unit]}`;
}
