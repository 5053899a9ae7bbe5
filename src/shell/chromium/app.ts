/*
 * Leads the program through its life around a browser process: it starts the browser, starts it
 * again after a loss, and ends both. One state governs this: a quit begins only while `running`,
 * and once `ended` the browser's end no longer counts as a loss. `quit` asks listeners and windows
 * before the browser is closed, while `exit` goes straight to the end of the process.
 */
import type { App, AppPaths, BrowserLoss, Launch } from '../app.ts';
import type { VetoableEvent } from '../event.ts';
import { allows, Signal } from '../signal.ts';
import { SingleInstance } from '../single-instance.ts';
import type { Browser } from './browser.ts';
import type { ChromiumWindows } from './windows.ts';

/** More losses than this within the window below mean that the browser cannot be kept alive. */
const LOSSES = 3;
const LOSS_WINDOW = 60_000;

export interface AppOptions {
  readonly name: string;
  readonly version: string;
  readonly paths: AppPaths;
  readonly windows: ChromiumWindows;
  /** Starts a browser that is ready to show windows. */
  readonly launch: () => Promise<Browser>;
  readonly endProcess: (code: number) => void;
}

export class ChromiumApp implements App {
  readonly name: string;
  readonly version: string;
  readonly paths: AppPaths;
  readonly #options: AppOptions;
  readonly #instance: SingleInstance;
  readonly #beforeQuit = new Signal<VetoableEvent>();
  readonly #windowAllClosed = new Signal();
  readonly #browserLost = new Signal<BrowserLoss>();
  readonly onBeforeQuit = this.#beforeQuit.subscribe;
  readonly onWindowAllClosed = this.#windowAllClosed.subscribe;
  readonly onBrowserLost = this.#browserLost.subscribe;
  #browser: Browser | undefined;
  #losses: number[] = [];
  #state: 'running' | 'quitting' | 'ended' = 'running';

  constructor(options: AppOptions) {
    this.name = options.name;
    this.version = options.version;
    this.paths = options.paths;
    this.#options = options;
    this.#instance = new SingleInstance(options.paths.profile);
    // During a quit the last window closes as well, and the state keeps that from being reported.
    options.windows.allClosed.subscribe(() => { if (this.#state === 'running') this.#windowAllClosed.emit(); });
  }

  get onSecondInstance(): App['onSecondInstance'] {
    return this.#instance.onLaunch;
  }

  requestSingleInstanceLock(launch: Launch): Promise<boolean> {
    return this.#instance.request(launch);
  }

  async start(): Promise<void> {
    const browser = await this.#options.launch();
    this.#browser = browser;
    // A restart after a loss comes through here too, so the new browser is watched like the first.
    void browser.ended.then(reason => this.#lost(reason));
  }

  quit(): void {
    // The state is checked first, so a second call during a quit does not ask the listeners again.
    if (this.#state !== 'running' || !allows(this.#beforeQuit)) return;
    this.#state = 'quitting';
    for (const window of this.#options.windows.all()) {
      window.close();
      // A window that is still there after `close()` counts as a refusal. Those before it stay
      // closed, and a later `quit()` can begin anew.
      if (window.isDestroyed()) continue;
      this.#state = 'running';
      return;
    }
    void this.#end();
  }

  exit(code = 0): void {
    this.#state = 'ended';
    this.#instance.release();
    // The browser ends by itself when this process does.
    this.#options.endProcess(code);
  }

  /** An orderly end: the browser writes its storage first. */
  async #end(): Promise<void> {
    // Set before the browser closes; otherwise its end would be taken for a loss and answered with
    // a restart.
    this.#state = 'ended';
    await this.#browser?.close();
    this.exit(0);
  }

  async #lost(reason: string): Promise<void> {
    if (this.#state === 'ended') return;
    this.#options.windows.loseBrowser();
    const now = performance.now();
    // Losses a minute old or more drop out before this one is added. With losses at 10, 20 and 30
    // seconds the browser is started each time; a fourth at 40 makes the length 4, and no start
    // follows.
    this.#losses = [...this.#losses.filter(time => now - time < LOSS_WINDOW), now];
    let recovered = false;
    if (this.#losses.length <= LOSSES) {
      // A failed start is not tried again here; it is reported as not recovered.
      recovered = await this.start().then(() => true, () => false);
    }
    this.#browserLost.emit({ reason, recovered });
  }
}
