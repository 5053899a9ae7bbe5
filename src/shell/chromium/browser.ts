import { spawn, type ChildProcess } from 'node:child_process';
import { existsSync, mkdirSync, statfsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Duplex } from 'node:stream';
import { DevToolsConnection, type DevToolsSession } from './devtools-connection.ts';
import type { Events } from './devtools-protocol.ts';
import { WindowHelper, writeHelperExtension, type NewWindow } from './window-helper.ts';

const ENOUGH_SHARED_MEMORY = 4e9;

export interface BrowserOptions {
  readonly program: string;
  readonly profile: string;
  /** How windows reach the screen. */
  readonly surface: 'offscreen' | 'x11' | 'wayland';
  readonly windowClass: string;
  readonly flags: readonly string[];
}

/** The page in one window of the browser. */
export interface BrowserPage {
  readonly windowId: number;
  readonly targetId: string;
  readonly session: DevToolsSession;
}

/** One run of the browser program, with the windows it shows. */
export class Browser {
  readonly root: DevToolsSession;
  /** Settles with a sentence when the process has ended, for whatever reason. */
  readonly ended: Promise<string>;
  readonly #extension: string;
  readonly #child: ChildProcess;
  readonly #connection: DevToolsConnection;
  readonly #helper = Promise.withResolvers<WindowHelper>();
  /** Of windows that are just being opened. */
  readonly #pages = new Map<number, PromiseWithResolvers<BrowserPage>>();
  readonly #openings = new Set<Promise<number>>();

  constructor(options: BrowserOptions) {
    this.#extension = join(options.profile, 'window-helper');
    writeHelperExtension(this.#extension);
    writePreferences(options.profile);
    this.#child = spawn(options.program, commandLine(options), {
      stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
      // On a desktop without a session bus the browser would start one of its own.
      env: { DBUS_SESSION_BUS_ADDRESS: 'disabled:', ...process.env },
      // Ctrl+C in a terminal reaches the whole group; the windows must stay until the program has saved.
      detached: true,
    });
    this.#connection = new DevToolsConnection(this.#child.stdio[3] as Duplex, this.#child.stdio[4] as Duplex);
    this.root = this.#connection.root;
    this.ended = this.#watch();
    this.#helper.promise.catch(() => {});
    this.root.on('Target.attachedToTarget', (event) => this.#attached(event));
  }

  get pid(): number | undefined {
    return this.#child.pid;
  }

  get helper(): Promise<WindowHelper> {
    return this.#helper.promise;
  }

  /** Begins to see pages and workers; whoever intercepts requests must have said so before. */
  async start(): Promise<void> {
    await Promise.all([
      // Only a discovered target says how its process ended.
      this.root.send('Target.setDiscoverTargets', { discover: true, filter: [{ type: 'page' }] }),
      this.root.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true }),
      // Otherwise a link could put files into the user's folder for downloads unasked.
      this.root.send('Browser.setDownloadBehavior', { behavior: 'deny' }),
      // Not every browser follows the command-line switch for this.
      this.root.send('Extensions.loadUnpacked', { path: this.#extension }),
    ]);
  }

  async openWindow(window: NewWindow): Promise<BrowserPage> {
    const helper = await this.helper;
    const opening = helper.create(window);
    this.#openings.add(opening);
    try {
      const windowId = await opening;
      const page = await this.#page(windowId).promise;
      this.#pages.delete(windowId);
      return page;
    } finally {
      this.#openings.delete(opening);
    }
  }

  async version(): Promise<string> {
    return (await this.root.send('Browser.getVersion', {})).product;
  }

  async close(): Promise<void> {
    this.root.tell('Browser.close', {});
    await this.ended;
  }

  kill(): void {
    this.#child.kill('SIGKILL');
  }

  #page(windowId: number): PromiseWithResolvers<BrowserPage> {
    return this.#pages.getOrInsertComputed(windowId, () => Promise.withResolvers());
  }

  #attached({ sessionId, targetInfo }: Events['Target.attachedToTarget']): void {
    const session = this.#connection.session(sessionId);
    if (targetInfo.type === 'page') void this.#claim(targetInfo.targetId, session).catch(() => {});
    if (targetInfo.type === 'service_worker' && targetInfo.url.startsWith('chrome-extension:')) {
      session.on('Inspector.workerScriptLoaded', () => {
        WindowHelper.attach(session).then(this.#helper.resolve, this.#helper.reject);
      });
    }
    session.tell('Runtime.runIfWaitingForDebugger', {});
  }

  /** Finds the window that a new page belongs to; one that the shell did not open goes away again. */
  async #claim(targetId: string, session: DevToolsSession): Promise<void> {
    const { windowId } = await this.root.send('Browser.getWindowForTarget', { targetId });
    // One that is refused must not cost the others their page.
    const opened = await Promise.allSettled(this.#openings);
    if (opened.some((each) => each.status === 'fulfilled' && each.value === windowId))
      this.#page(windowId).resolve({ windowId, targetId, session });
    else this.root.tell('Target.closeTarget', { targetId });
  }

  #watch(): Promise<string> {
    let complaint = '';
    this.#child.stderr?.on('data', (data: Buffer) => {
      complaint = (complaint + data.toString()).slice(-2000);
    });
    return new Promise((resolve) => {
      const end = (reason: string): void => {
        this.#connection.close();
        this.#helper.reject(new Error(`${reason} ${complaint.trim().split('\n').at(-1) ?? ''}`.trim()));
        resolve(reason);
      };
      this.#child.on('error', (error) => end(`The browser could not be started: ${error.message}.`));
      this.#child.on('exit', (code, signal) =>
        end(signal ? `The browser was ended by ${signal}.` : `The browser ended with code ${code}.`),
      );
    });
  }
}

function commandLine({ profile, surface, windowClass, flags }: BrowserOptions): string[] {
  return [
    '--remote-debugging-pipe',
    `--user-data-dir=${profile}`,
    `--class=${windowClass}`,
    '--enable-unsafe-extension-debugging',
    '--no-startup-window',
    '--no-first-run',
    '--no-default-browser-check',
    // The app's pages come from the app; nothing is fetched for the browser itself.
    '--disable-background-networking',
    '--disable-component-update',
    // A covered window must go on painting and keeping time.
    '--disable-backgrounding-occluded-windows',
    '--disable-background-timer-throttling',
    ...(surface === 'offscreen' ? ['--headless=new', '--screen-info={1920x1080}'] : [`--ozone-platform=${surface}`]),
    ...(hasLittleSharedMemory() ? ['--disable-dev-shm-usage'] : []),
    // The browser's sandbox does not work for root.
    ...(process.getuid?.() === 0 ? ['--no-sandbox', '--test-type'] : []),
    ...flags,
  ];
}

/** Containers often have so little that pages crash. */
function hasLittleSharedMemory(): boolean {
  if (process.platform !== 'linux' || !existsSync('/dev/shm')) return false;
  const { bavail, bsize } = statfsSync('/dev/shm');
  return bavail * bsize < ENOUGH_SHARED_MEMORY;
}

/** Keeps the browser from offering translations and password storage inside the app's windows. */
function writePreferences(profile: string): void {
  const folder = join(profile, 'Default');
  mkdirSync(folder, { recursive: true });
  try {
    writeFileSync(
      join(folder, 'Preferences'),
      JSON.stringify({ translate: { enabled: false }, credentials_enable_service: false }),
      { flag: 'wx' },
    );
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
  }
}
