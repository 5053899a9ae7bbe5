import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { BrowserProcess } from './browser-process.ts';
import type { DevToolsSession } from './devtools-connection.ts';
import type { Events } from './devtools-protocol.ts';
import { WindowHelper, writeHelperExtension, type NewWindow } from './window-helper.ts';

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
  /** Where downloads are gathered. */
  readonly downloads: string;
  readonly #extension: string;
  readonly #process: BrowserProcess;
  readonly #helper = Promise.withResolvers<WindowHelper>();
  /** Of windows that are just being opened. */
  readonly #pages = new Map<number, PromiseWithResolvers<BrowserPage>>();
  readonly #openings = new Set<Promise<number>>();

  constructor(options: BrowserOptions) {
    this.downloads = join(options.profile, 'blob-downloads');
    this.#extension = join(options.profile, 'window-helper');
    writeHelperExtension(this.#extension);
    forgetPages(options.profile);
    this.#process = new BrowserProcess({ ...options, flags: windowFlags(options) });
    this.root = this.#process.connection.root;
    this.ended = this.#process.ended;
    void this.ended.then(() => forgetPages(options.profile));
    this.#process.failure().catch(this.#helper.reject);
    this.#helper.promise.catch(() => {});
    this.root.on('Target.attachedToTarget', (event) => this.#attached(event));
  }

  get pid(): number | undefined {
    return this.#process.pid;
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

  closePage(targetId: string): void {
    this.#process.closePage(targetId);
  }

  close(): Promise<void> {
    return this.#process.close();
  }

  kill(): void {
    this.#process.kill();
  }

  #page(windowId: number): PromiseWithResolvers<BrowserPage> {
    return this.#pages.getOrInsertComputed(windowId, () => Promise.withResolvers());
  }

  #attached({ sessionId, targetInfo }: Events['Target.attachedToTarget']): void {
    const session = this.#process.connection.session(sessionId);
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
    else this.closePage(targetId);
  }
}

/**
 * No page comes back to what it held for its session. The browser has written it down, words of the user among it. And
 * where a loss of power has emptied a file of its workers, it starts none the next time, so no window would open.
 */
function forgetPages(profile: string): void {
  for (const name of ['Session Storage', 'Service Worker']) {
    try {
      rmSync(join(profile, 'Default', name), { recursive: true, force: true });
    } catch {
      // A browser that is still ending writes there. The next one begins without it.
    }
  }
}

function windowFlags({ surface, windowClass, flags }: BrowserOptions): string[] {
  return [
    `--class=${windowClass}`,
    // A covered window must go on painting and keeping time.
    '--disable-backgrounding-occluded-windows',
    '--disable-background-timer-throttling',
    // Or else keys are dropped until the page has drawn something, long after its window stands on a busy machine.
    '--allow-pre-commit-input',
    // Its few pages are the app's own: no process is kept ready for the next, and none for what they fetch. The browser
    // asks its maker for the dictionary of their fields, and not for the time, hints about sites or what a field is for.
    '--disable-features=SpareRendererForSitePerProcess,NetworkTimeServiceQuerying,OptimizationHints,AutofillServerCommunication',
    // One of its parts is updated although that is off, and accounts are looked for. Nobody answers there.
    '--component-updater=url-source=http://127.0.0.1:9/',
    '--gaia-url=http://127.0.0.1:9/',
    // No network knows the pages' own address, which is looked up before they are handed over.
    '--host-resolver-rules=MAP *.reroruv.invalid ~NOTFOUND',
    '--enable-features=NetworkServiceInProcess2',
    // These pages keep no cookies and passwords; for them the browser would hold back the window until a keyring is open.
    '--password-store=basic',
    ...(surface === 'offscreen' ? ['--headless=new', '--screen-info={1920x1080}'] : [`--ozone-platform=${surface}`]),
    ...flags,
  ];
}
