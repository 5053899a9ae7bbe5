/*
 * Keeps one Jar for each partition name and one WindowLayers for each application window, and
 * joins the two through a services object built once in the constructor. From it the jars take the
 * user agent, the next view number and the layers of a window. Menus and copied text need no jar:
 * they go as messages straight to the window's layers.
 */
import { randomUUID } from 'node:crypto';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { brandUserAgent } from '../../../lib/brand.ts';
import type { LayerMenuEntry, Point } from '../../../lib/windows/view-layers.ts';
import type { PopupMenuItem, Web, WebOptions } from '../../web/web.ts';
import type { AppWindow } from '../../windows.ts';
import type { LoopbackServer } from '../loopback-server.ts';
import { Jar, type JarServices } from './jar.ts';
import { WindowLayers } from './window-layers.ts';

const SYSTEMS: Partial<Record<NodeJS.Platform, string>> = {
  darwin: 'Macintosh; Intel Mac OS X 10_15_7',
  win32: 'Windows NT 10.0; Win64; x64',
};

interface ChromiumWebOptions extends WebOptions {
  readonly program: string;
  readonly version: string;
  readonly loopback: LoopbackServer;
}

/** One headless browser for each session; a view's picture is streamed into its window, and the input comes back. */
export class ChromiumWeb implements Web {
  readonly #folder: string;
  readonly version: string;
  readonly #services: JarServices;
  readonly #jars = new Map<string, Jar>();

  constructor({ program, folder, version, loopback, dialogs }: ChromiumWebOptions) {
    this.#folder = folder;
    this.version = version;
    // Weak, so that this map alone does not keep a closed window in memory.
    const layers = new WeakMap<AppWindow, WindowLayers>();
    let lastViewId = 0;
    const system = SYSTEMS[process.platform] ?? 'X11; Linux x86_64';
    this.#services = {
      program,
      dialogs,
      // By itself the browser would call itself headless, and many sites would turn it away.
      userAgent: brandUserAgent(
        `Mozilla/5.0 (${system}) AppleWebKit/537.36 (KHTML, like Gecko) Safari/537.36`,
        version,
      ),
      // Counted over all jars, because a window's layers are keyed by this number and views of
      // several sessions may share a window.
      nextViewId: () => ++lastViewId,
      layersOf: (window) => layers.getOrInsertComputed(window, () => new WindowLayers(window, loopback)),
    };
  }

  session(partition: string, { temporary = false } = {}): Jar {
    // The name becomes a folder below #folder. Without slashes or a leading dot, a name such as
    // ".." can't lead out of it.
    if (!/^\w[\w.-]*$/.test(partition)) throw new TypeError(`"${partition}" can't name a browser session`);
    // `temporary` counts only in the call that makes the jar; later calls get the same one,
    // whatever they pass.
    return this.#jars.getOrInsertComputed(partition, () => {
      const profile = temporary ? join(tmpdir(), `web-session-${randomUUID()}`) : join(this.#folder, partition);
      return new Jar(partition, profile, temporary, this.#services);
    });
  }

  async forget(partition: string): Promise<void> {
    // It stays listed meanwhile: a second process on its folder would hand its work to the first.
    await this.#jars.get(partition)?.forget();
    this.#jars.delete(partition);
  }

  async popupMenu(window: AppWindow, items: readonly PopupMenuItem[], at?: Point): Promise<void> {
    const clicks: ((() => void) | undefined)[] = [];
    const entries = toEntries(items, clicks);
    const anchor = at && { x: at.x, y: at.y, width: 0, height: 0 };
    const chosen = await this.#services.layersOf(window).ask({ kind: 'menu', entries, anchor });
    // The first entry's id is 0, so the test has to be against null.
    if (chosen !== null) clicks[chosen]?.();
  }

  copyText(window: AppWindow, text: string): void {
    this.#services.layersOf(window).send({ kind: 'copy', content: { 'text/plain': text } });
  }

  async close(): Promise<void> {
    await Promise.all(this.#jars.keys().map((partition) => this.forget(partition)));
  }
}

/** An entry's id is the place of its `click` in `clicks`. */
function toEntries(items: readonly PopupMenuItem[], clicks: ((() => void) | undefined)[]): LayerMenuEntry[] {
  return items.flatMap((item, at) => {
    if (item === 'separator') return [];
    const { label, enabled = true, checked, icon, submenu, click } = item;
    // A separator is no entry of its own but a mark on the next one. In [separator, A, separator,
    // B], A at 1 is not set apart, as nothing lies above it, while B at 3 is.
    const apart = at > 1 && items[at - 1] === 'separator';
    // All levels share `clicks`, which keeps ids unique in the whole menu. A submenu is numbered
    // before its parent: for A holding B and C, B gets 0, C gets 1 and A gets 2.
    const entries = submenu && toEntries(submenu, clicks);
    return { id: clicks.push(click) - 1, label, disabled: !enabled, apart, checked, icon, entries };
  });
}
