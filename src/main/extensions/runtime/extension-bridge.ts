import { setTimeout as delay } from 'node:timers/promises';
import { errorText } from '../../../lib/error-text.ts';
import type { BridgeCommand, BridgeNews } from '../../../lib/extensions/wire.ts';
import { isRecord } from '../../../lib/validation.ts';
import type { HiddenPage, SessionExtensions } from '../../../shell/index.ts';
import { Logger } from '../../base/logger.ts';
import { COMPAT_BRIDGE_PAGE_FILE_NAME } from '../copy/compatibility.ts';
import type { ExtensionBridge } from '../extension-service.ts';

const LOAD_LIMIT_MS = 15_000;
const LOAD_LOOK_MS = 50;
/** An extension that changes its badge all the time is not drawn more often. */
const PAUSE_MS = 100;
/** One that crashes again and again does not keep the machine busy. */
const ANEW_MS = 1_000;

interface BridgeServices {
  readonly session: SessionExtensions;
  readonly extensionId: string;
  /** What the extension is told whenever the jar's process has started. */
  greetings(): BridgeCommand[];
  hear(news: BridgeNews): void;
}

/** The hidden page of an extension through which it and the app speak. It comes back with the jar's process, and after a crash. */
export class BrowserExtensionBridge implements ExtensionBridge {
  readonly #services: BridgeServices;
  readonly #leaveSession: () => void;
  /** Settles when the page can be spoken to. */
  #page: Promise<HiddenPage>;
  #isDisposed = false;

  constructor(services: BridgeServices) {
    this.#services = services;
    this.#page = this.#open();
    this.#leaveSession = services.session.onRestarted(() => (this.#page = this.#open()));
  }

  async push(command: BridgeCommand): Promise<void> {
    await this.ask(`__tdlBridgeReceive(${JSON.stringify(command)})`).catch((error: unknown) =>
      Logger.dev('Extension bridge delivery dropped:', this.#services.extensionId, errorText(error)),
    );
  }

  request(command: BridgeCommand): Promise<unknown> {
    return this.ask(`__tdlBridgeRequest(${JSON.stringify(command)})`);
  }

  async ask(source: string): Promise<unknown> {
    return (await this.#page).evaluate(source);
  }

  wake(): void {
    void this.push({ kind: 'keep-alive' });
  }

  dispose(): void {
    this.#isDisposed = true;
    this.#leaveSession();
    void this.#page.then((page) => page.close()).catch(() => {});
  }

  /** Unless the jar's process starts anew meanwhile. */
  #openAnew(): void {
    const anew: Promise<HiddenPage> = delay(ANEW_MS, undefined, { ref: false }).then(() =>
      this.#page === anew ? this.#open() : this.#page,
    );
    anew.catch(() => {});
    this.#page = anew;
  }

  #open(): Promise<HiddenPage> {
    const { session, extensionId } = this.#services;
    const opened = (async () => {
      const page = await session.openHiddenPage(`chrome-extension://${extensionId}/${COMPAT_BRIDGE_PAGE_FILE_NAME}`);
      try {
        await waitUntilLoaded(page);
        await page.evaluate('__tdlBridgeBegin()');
        // Not by `push`, which waits for what is being made here.
        for (const command of this.#services.greetings())
          await page.evaluate(`__tdlBridgeReceive(${JSON.stringify(command)})`);
      } catch (error) {
        page.close();
        throw error;
      }
      void this.#listen(page);
      void page.ended.then((how) => {
        if (how === 'crashed') this.#openAnew();
      });
      return page;
    })();
    opened.catch((error: unknown) => {
      if (!this.#isDisposed) Logger.dev('Browser extension bridge unavailable:', extensionId, errorText(error));
    });
    return opened;
  }

  async #listen(page: HiddenPage): Promise<void> {
    let hasEnded = false;
    void page.ended.then(() => (hasEnded = true));
    while (!hasEnded && !this.#isDisposed) {
      try {
        const news: unknown = JSON.parse(String(await Promise.race([page.evaluate('__tdlBridgeNext()'), page.ended])));
        if (isRecord(news)) this.#services.hear(news);
      } catch (error) {
        if (!hasEnded && !this.#isDisposed)
          Logger.dev('Extension bridge could not be read:', this.#services.extensionId, errorText(error));
      }
      await delay(PAUSE_MS, undefined, { ref: false });
    }
  }
}

async function waitUntilLoaded(page: HiddenPage): Promise<void> {
  const limit = performance.now() + LOAD_LIMIT_MS;
  // Its first, empty document goes meanwhile, and takes the question with it.
  while ((await page.evaluate('typeof __tdlBridgeNext').catch(() => '')) !== 'function') {
    if (performance.now() > limit) throw new Error('the bridge page did not finish loading');
    await delay(LOAD_LOOK_MS);
  }
}
