import type { App, AppPaths, BrowserLoss, Launch } from './app.ts';
import type { VetoableEvent } from './event.ts';
import { allows, Signal } from './signal.ts';
import type { SingleInstance } from './single-instance.ts';
import type { AppWindow } from './windows.ts';

/** One run of whatever draws the windows. */
export interface Engine {
  /** Settles with the reason. */
  readonly ended: Promise<string>;
  close(): Promise<void>;
  version(): Promise<string>;
}

export interface WindowList {
  all(): readonly AppWindow[];
  /** The engine has gone; windows wait for the next one. */
  loseEngine(): void;
}

/** More losses than this within the window below mean that the browser cannot be kept alive. */
const LOSSES = 3;
const LOSS_WINDOW = 60_000;

interface AppOptions {
  readonly name: string;
  readonly version: string;
  readonly paths: AppPaths;
  readonly windows: WindowList;
  readonly instance: Pick<SingleInstance, 'request' | 'release' | 'onLaunch' | 'makeWay'>;
  /** Starts an engine that is ready to show windows. */
  readonly launch: () => Promise<Engine>;
  readonly endProcess: (code: number) => void;
}

/** The life of the program, whatever draws its windows. */
export class ShellApp implements App {
  readonly name: string;
  readonly version: string;
  readonly paths: AppPaths;
  readonly #options: AppOptions;
  readonly onSecondInstance: App['onSecondInstance'];
  readonly #beforeQuit = new Signal<VetoableEvent>();
  readonly #browserLost = new Signal<BrowserLoss>();
  readonly onBeforeQuit = this.#beforeQuit.subscribe;
  readonly onBrowserLost = this.#browserLost.subscribe;
  #engine: Engine | undefined;
  #losses: number[] = [];
  #state: 'running' | 'quitting' | 'ended' = 'running';

  constructor(options: AppOptions) {
    this.name = options.name;
    this.version = options.version;
    this.paths = options.paths;
    this.#options = options;
    this.onSecondInstance = options.instance.onLaunch;
  }

  requestSingleInstanceLock(launch: Launch): Promise<boolean> {
    return this.#options.instance.request(launch);
  }

  makeWayBy(end: (isUnseen: boolean) => boolean): void {
    this.#options.instance.makeWay = end;
  }

  async start(): Promise<void> {
    const engine = await this.#options.launch();
    this.#engine = engine;
    void engine.ended.then((reason) => this.#lost(reason));
  }

  async engineVersion(): Promise<string | undefined> {
    return await this.#engine?.version().catch(() => undefined);
  }

  quit(): void {
    if (this.#state !== 'running' || !allows(this.#beforeQuit)) return;
    this.#state = 'quitting';
    for (const window of this.#options.windows.all()) {
      window.close();
      if (window.isDestroyed()) continue;
      this.#state = 'running';
      return;
    }
    void this.#end();
  }

  exit(code = 0): void {
    this.#state = 'ended';
    this.#options.instance.release();
    // The browser ends by itself when this process does.
    this.#options.endProcess(code);
  }

  /** An orderly end: the browser writes its storage first. */
  async #end(): Promise<void> {
    this.#state = 'ended';
    await this.#engine?.close();
    this.exit(0);
  }

  async #lost(reason: string): Promise<void> {
    if (this.#state === 'ended') return;
    this.#options.windows.loseEngine();
    this.#browserLost.emit({ reason, recovered: await this.#startAgain() });
  }

  async #startAgain(): Promise<boolean> {
    const now = performance.now();
    this.#losses = [...this.#losses.filter((time) => now - time < LOSS_WINDOW), now];
    if (this.#losses.length > LOSSES) return false;
    return await this.start().then(
      () => true,
      () => this.#startAgain(),
    );
  }
}
