import { existsSync, readFileSync } from 'node:fs';
import { delimiter, extname, join } from 'node:path';
import { build as bundle } from 'esbuild';
import { chromium, type Browser, type Page } from 'playwright-core';
import { buildIfStale } from '../../scripts/build-if-stale.ts';

const ORIGIN = 'https://app.reroruv.invalid';
const BUILT_PAGES = join(import.meta.dirname, '../../out/renderer');
/** Each new window would otherwise load the pages of an address bar, which costs more than the app's own. */
const NO_ADDRESS_BAR = '--disable-features=WebUIOmniboxPopup,WebUIOmniboxAimPopup,WebUIOmniboxFullPopup';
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
  readonly #browser: Browser;
  readonly #page: Page;
  readonly #standIn: string;
  #lastScript: { dispose(): Promise<void> } | undefined;

  private constructor(browser: Browser, page: Page, standIn: string) {
    this.#browser = browser;
    this.#page = page;
    this.#standIn = standIn;
  }

  static async start(): Promise<PageHost> {
    buildIfStale();
    const [standIn, browser] = await Promise.all([
      bundle({
        entryPoints: [join(import.meta.dirname, 'stand-in.ts')],
        bundle: true,
        write: false,
        format: 'iife',
        target: 'esnext',
      }),
      chromium.launch({ executablePath: browserPath(), args: [NO_ADDRESS_BAR] }),
    ]);
    const page = await browser.newPage();
    await page.route(`${ORIGIN}/**`, (route) => {
      const path = new URL(route.request().url()).pathname;
      const file = join(BUILT_PAGES, path === '/' ? 'index.html' : path);
      if (!existsSync(file)) return route.fulfill({ status: 404 });
      return route.fulfill({
        body: readFileSync(file),
        contentType: TYPES[extname(file)] ?? 'application/octet-stream',
        headers: { 'content-security-policy': POLICY },
      });
    });
    return new PageHost(browser, page, standIn.outputFiles[0]?.text ?? '');
  }

  /** Opens the pages afresh. They stay in one tab, as another would load all code anew. */
  async open({ scenario, theme = 'dark', width = 1440, height = 900 }: OpenOptions): Promise<Page> {
    const page = this.#page;
    await page.goto('about:blank');
    await this.#lastScript?.dispose();
    this.#lastScript = await page.addInitScript({
      content: `globalThis.scenario = ${JSON.stringify(scenario)};\n${this.#standIn}`,
    });
    const session = await page.context().newCDPSession(page);
    await session.send('Storage.clearDataForOrigin', { origin: ORIGIN, storageTypes: 'all' });
    await session.detach();
    await page.setViewportSize({ width, height });
    await page.emulateMedia({ colorScheme: theme, reducedMotion: 'reduce' });
    await page.goto(ORIGIN);
    await page.waitForFunction(() => standIn.calls.some((call) => call.channel === 'app:conversationReady'));
    return page;
  }

  async [Symbol.asyncDispose](): Promise<void> {
    await this.#browser.close();
  }
}

function browserPath(): string {
  const found = (process.env.PATH ?? '')
    .split(delimiter)
    .flatMap((folder) => ['chromium', 'google-chrome'].map((name) => join(folder, name)))
    .find(existsSync);
  if (!found) throw new Error('No browser is installed: install chromium.');
  return found;
}
