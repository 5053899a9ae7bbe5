import { readFile } from 'node:fs/promises';
import { extname } from 'node:path';
import { FILE_ORIGIN, toAppFileAddress } from '../../lib/windows/app-file-address.ts';
import { errorText } from '../../lib/error-text.ts';
import type { DevToolsSession } from './devtools-connection.ts';
import type { Header, PausedRequest } from './devtools-protocol.ts';
import type { LoopbackServer } from './loopback-server.ts';
import { PAGE_ORIGIN, type PageAddresses } from './page-addresses.ts';
import type { ChromiumPage } from './page.ts';

const TYPES: Readonly<Record<string, string>> = {
  '.css': 'text/css',
  '.html': 'text/html; charset=utf-8',
  '.ico': 'image/x-icon',
  '.js': 'text/javascript',
  '.json': 'application/json',
  '.map': 'application/json',
  '.mp3': 'audio/mpeg',
  '.ogg': 'audio/ogg',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.ttf': 'font/ttf',
  '.wasm': 'application/wasm',
  '.wav': 'audio/wav',
  '.webp': 'image/webp',
  '.woff': 'font/woff',
  '.woff2': 'font/woff2',
};

/** Which page asked, and when it is ready for its document; undefined for documents inside frames. */
type PageFinder = (frameId: string) => Promise<ChromiumPage> | undefined;

/** Answers every request that the browser makes for the app's documents, and stops documents from anywhere else. */
export class PageServer {
  readonly #addresses: PageAddresses;
  readonly #loopback: LoopbackServer;
  readonly #findPage: PageFinder;
  readonly #policy: string;

  constructor(addresses: PageAddresses, loopback: LoopbackServer, findPage: PageFinder) {
    this.#addresses = addresses;
    this.#loopback = loopback;
    this.#findPage = findPage;
    this.#policy = contentPolicy(loopback.port);
  }

  async serve(root: DevToolsSession): Promise<void> {
    root.on('Fetch.requestPaused', (request) => {
      // The page that asked may be gone before its answer.
      this.#answer(root, request).catch(() =>
        root.tell('Fetch.failRequest', { requestId: request.requestId, errorReason: 'Failed' }),
      );
    });
    const patterns = [`${PAGE_ORIGIN}/*`, `${FILE_ORIGIN}/*`, 'appfile://*'].map((urlPattern) => ({ urlPattern }));
    await Promise.all([
      root.send('Fetch.enable', { patterns: [...patterns, { urlPattern: '*', resourceType: 'Document' }] }),
      // All else is denied without a prompt, to every page and frame.
      root.send('Browser.grantPermissions', { permissions: ['clipboardSanitizedWrite'] }),
      // What is pasted into a view passes through the window's page.
      root.send('Browser.setPermission', {
        permission: { name: 'clipboard-read' },
        setting: 'granted',
        origin: PAGE_ORIGIN,
      }),
      // For dictation.
      root.send('Browser.setPermission', {
        permission: { name: 'microphone' },
        setting: 'granted',
        origin: PAGE_ORIGIN,
      }),
      // Asked for later, the browser would show a prompt.
      root.send('Browser.setPermission', {
        permission: { name: 'loopback-network' },
        setting: 'granted',
        origin: PAGE_ORIGIN,
      }),
    ]);
  }

  async #answer(
    root: DevToolsSession,
    { requestId, request: { url }, frameId, resourceType }: PausedRequest,
  ): Promise<void> {
    const page = resourceType === 'Document' ? await this.#findPage(frameId) : undefined;
    if (page && !page.admits(url)) {
      await root.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
      return;
    }
    const file = toAppFileAddress(url);
    if (file) {
      const location =
        resourceType === 'Media' ? await this.#loopback.playerAddress(file) : this.#loopback.fileAddress(file);
      await fulfil(root, requestId, 307, { location, 'access-control-allow-origin': '*' });
    } else if (this.#addresses.isPage(url)) {
      await this.#sendFile(root, requestId, url, page);
    } else {
      // A frame inside a page: the page's content policy has admitted it.
      await root.send('Fetch.continueRequest', { requestId });
    }
  }

  async #sendFile(
    root: DevToolsSession,
    requestId: string,
    url: string,
    page: ChromiumPage | undefined,
  ): Promise<void> {
    const path = this.#addresses.toPath(url);
    try {
      const body = await readFile(path);
      const type = TYPES[extname(path)] ?? 'application/octet-stream';
      await fulfil(
        root,
        requestId,
        200,
        { 'content-type': type, 'content-security-policy': this.#policy, 'cache-control': 'no-store' },
        body,
      );
    } catch (error) {
      page?.failed(errorText(error));
      await fulfil(root, requestId, 404, { 'content-type': 'text/plain' });
    }
  }
}

async function fulfil(
  root: DevToolsSession,
  requestId: string,
  responseCode: number,
  headers: Readonly<Record<string, string>>,
  body?: Buffer,
): Promise<void> {
  const responseHeaders: Header[] = Object.entries(headers).map(([name, value]) => ({ name, value }));
  await root.send('Fetch.fulfillRequest', {
    requestId,
    responseCode,
    responseHeaders,
    ...(body && { body: body.toString('base64') }),
  });
}

function contentPolicy(loopbackPort: number): string {
  const files = `appfile: http://127.0.0.1:${loopbackPort}`;
  return [
    "default-src 'none'",
    "script-src 'self' 'wasm-unsafe-eval'",
    // Editors and terminals write their own style elements.
    "style-src 'self' 'unsafe-inline'",
    `img-src 'self' data: blob: ${files}`,
    "font-src 'self' data:",
    // Audio and video come from a media server with a port of its own.
    `media-src 'self' blob: appfile: http://127.0.0.1:*`,
    `frame-src 'self' blob: ${FILE_ORIGIN} ${files}`,
    // The video of a device comes from a process with a port of its own.
    `connect-src 'self' ${FILE_ORIGIN} http://127.0.0.1:${loopbackPort} ws://127.0.0.1:*`,
    "worker-src 'self' blob:",
    "base-uri 'none'",
    "form-action 'none'",
    "frame-ancestors 'self'",
  ].join('; ');
}
