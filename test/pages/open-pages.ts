import { once } from 'node:events';
import { existsSync, readFileSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { delimiter, extname, join, resolve } from 'node:path';
import { build as bundle } from 'esbuild';
import { chromium, type Browser, type Page } from 'playwright-core';
import { notePage, noteSource, recordPage } from '../support/ran-code.ts';
import { findSeenText } from '../support/seen-text.ts';

const BUILT_PAGES = join(import.meta.dirname, '../../out/renderer');
/** Each new window would otherwise load the pages of an address bar, which costs more than the app's own. */
const NO_ADDRESS_BAR = '--disable-features=WebUIOmniboxPopup,WebUIOmniboxAimPopup,WebUIOmniboxFullPopup';
/** Each page lives for seconds. To compile its code once more, for speed, takes more work than it saves. */
const COMPILED_ONCE = '--js-flags=--no-opt,--no-maglev';
const POLICY =
  "default-src 'none'; script-src 'self'; style-src 'self' 'unsafe-inline'; img-src 'self' data: appfile:; font-src 'self' data:; connect-src 'self'";
const TYPES: Record<string, string> = {
  '.html': 'text/html',
  '.js': 'text/javascript',
  '.css': 'text/css',
  '.svg': 'image/svg+xml',
  '.woff2': 'font/woff2',
};

export interface OpenOptions {
  scenario: 'empty' | 'busy' | 'planned' | 'assisted';
  theme?: 'light' | 'dark';
  width?: number;
  height?: number;
}

/** The built pages in a headless browser, with a stand-in for the main process behind them. */
export class PageHost implements AsyncDisposable {
  readonly #server: Server;
  readonly #browser: Browser;
  readonly #page: Page;
  readonly #standIn: string;
  #lastScript: { dispose(): Promise<void> } | undefined;

  private constructor(server: Server, browser: Browser, page: Page, standIn: string) {
    this.#server = server;
    this.#browser = browser;
    this.#page = page;
    this.#standIn = standIn;
  }

  static async start(): Promise<PageHost> {
    const [server, standIn, browser] = await Promise.all([
      serveBuiltPages(),
      bundle({
        entryPoints: [join(import.meta.dirname, 'stand-in.ts')],
        bundle: true,
        write: false,
        format: 'iife',
        target: 'esnext',
        metafile: true,
      }),
      chromium.launch({ executablePath: browserPath(), args: [NO_ADDRESS_BAR, COMPILED_ONCE] }),
    ]);
    for (const source of Object.keys(standIn.metafile.inputs)) noteSource(resolve(source));
    const page = await browser.newPage();
    findSeenText(page);
    await recordPage(page);
    return new PageHost(server, browser, page, standIn.outputFiles[0]?.text ?? '');
  }

  /** Opens the pages afresh. They stay in one tab, as another would load all code anew. */
  async open({ scenario, theme = 'dark', width = 1440, height = 900 }: OpenOptions): Promise<Page> {
    const page = this.#page;
    const origin = `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}`;
    await page.goto('about:blank');
    await this.#lastScript?.dispose();
    this.#lastScript = await page.addInitScript({
      content: `globalThis.scenario = ${JSON.stringify(scenario)};\n${this.#standIn}`,
    });
    const session = await page.context().newCDPSession(page);
    await session.send('Storage.clearDataForOrigin', { origin, storageTypes: 'local_storage,indexeddb,cookies' });
    await session.detach();
    await page.setViewportSize({ width, height });
    await page.emulateMedia({ colorScheme: theme, reducedMotion: 'reduce' });
    await page.goto(origin);
    await page.waitForFunction(() => standIn.calls.some((call) => call.channel === 'app:conversationReady'));
    return page;
  }

  async [Symbol.asyncDispose](): Promise<void> {
    await notePage(this.#page);
    await this.#browser.close();
    this.#server.close();
  }
}

/** From a real server, whose files the browser keeps in the form that it runs: handed over one by one, each opening would compile them all again. */
async function serveBuiltPages(): Promise<Server> {
  const server = createServer(({ url = '/' }, response) => {
    const { pathname } = new URL(url, 'http://localhost');
    const file = join(BUILT_PAGES, pathname === '/' ? 'index.html' : pathname);
    if (!existsSync(file)) return response.writeHead(404).end();
    return response
      .writeHead(200, {
        'content-type': TYPES[extname(file)] ?? 'application/octet-stream',
        'content-security-policy': POLICY,
        'cache-control': 'max-age=3600',
      })
      .end(readFileSync(file));
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  return server;
}

function browserPath(): string {
  const found = (process.env.PATH ?? '')
    .split(delimiter)
    .flatMap((folder) => ['chromium', 'google-chrome'].map((name) => join(folder, name)))
    .find(existsSync);
  if (!found) throw new Error('No browser is installed: install chromium.');
  return found;
}
