/*
 * Manages the extensions of one jar: loads and disables them, erases what they stored, opens their
 * hidden pages and presses their buttons, through DevTools commands and the helper extension. The
 * set of loaded folders belongs to this object and not to a process, so `started` can load the
 * same extensions into the next process and then announce the restart. For each load a small twin
 * extension is prepared on disk under the same id; it outlasts `unload`, and `erase` needs it to
 * have the stored data deleted. Button presses run one after another, while the other operations
 * may overlap.
 */
import { existsSync } from 'node:fs';
import { mkdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { withTimeout } from '../../../lib/async/timing.ts';
import type { Unsubscribe } from '../../event.ts';
import { Signal } from '../../signal.ts';
import type { HiddenPage, SessionExtensions, WebNavigationEvent } from '../../web/extensions.ts';
import type { View } from '../../web/web.ts';
import { FileBarrier } from './file-barrier.ts';
import type { Jar } from './jar.ts';
import type { JarProcess } from './jar-process.ts';
import { ChromiumView } from './view.ts';

/**
 * Bounds the wait from the press to the arrival of the pop-up's page. Without it a button that
 * opens nothing would hold up each later press in the queue.
 */
const POPUP_LIMIT_MS = 10_000;

export class JarExtensions implements SessionExtensions {
  readonly #jar: Jar;
  /** By id: its folder. */
  readonly #loaded = new Map<string, string>();
  /**
   * Keyed by process, so a new process starts with a barrier of its own and the old one can be
   * collected together with its process.
   */
  readonly #barriers = new WeakMap<JarProcess, FileBarrier>();
  /** By id: whether its worker has run since it was loaded. */
  readonly #listening = new Map<string, PromiseWithResolvers<void>>();
  readonly #restarted = new Signal();
  readonly onRestarted = this.#restarted.subscribe;
  readonly #navigation = new Signal<WebNavigationEvent>();
  /**
   * Kept as a count so that a process started later knows whether to follow navigation at all.
   */
  #navigationListeners = 0;
  /** By target: what tells that such a page has ended. */
  readonly #hidden = new Map<string, (how: 'closed' | 'crashed') => void>();
  /** Two pop-ups at once could not be told apart. */
  #pressing: Promise<unknown> = Promise.resolve();

  constructor(jar: Jar) {
    this.#jar = jar;
  }

  /** The process has started, and has no page yet. */
  async started(process: JarProcess): Promise<void> {
    const { root, helper } = process;
    root.on('Target.detachedFromTarget', ({ targetId }) => this.#ended(targetId));
    // The host of an extension's address is its id, so the worker's URL names the entry in
    // `#listening` to resolve. The worker stands still during this call, so the handler is in
    // place before its script loads.
    process.serviceWorker.subscribe(({ url, session }) => {
      const { protocol, hostname } = new URL(url);
      if (protocol === 'chrome-extension:')
        session.on('Inspector.workerScriptLoaded', () => this.#listeningOf(hostname).resolve());
    });
    (await helper).navigation.subscribe((event) => this.#navigation.emit(event));
    if (this.#navigationListeners > 0) await (await helper).followNavigation();
    // A first start has nothing to restore, so `onRestarted` stays silent.
    if (this.#loaded.size === 0) return;
    // Settling all of them lets one extension fail to load without holding back the others or the
    // restart signal.
    await Promise.allSettled(this.#loaded.entries().map(([id, path]) => this.#loadInto(process, id, path)));
    this.#restarted.emit();
  }

  async load(id: string, folder: string | Promise<string>): Promise<void> {
    const { process } = await this.#jar.run();
    // The id is recorded only after loading has succeeded, so a failed load is not repeated at the
    // next start.
    this.#loaded.set(id, await this.#loadInto(process, id, folder));
  }

  untilListening(id: string): Promise<void> {
    return this.#listeningOf(id).promise;
  }

  async unload(id: string): Promise<void> {
    // Removed before the first await, so that a process starting meanwhile does not load it again.
    // The extension is only disabled, not uninstalled, which leaves its stored data for `erase` to
    // deal with.
    const wasLoaded = this.#loaded.delete(id);
    this.#listening.delete(id);
    const running = await this.#jar.running();
    if (wasLoaded && running) await (await running.process.helper).call('management.setEnabled', id, false);
  }

  async erase(id: string): Promise<void> {
    const twin = this.#twinOf(id);
    // No twin manifest means that no load got as far as preparing one, so there is nothing to
    // erase.
    if (!twin || !existsSync(join(twin, 'manifest.json'))) return;
    // The engine deletes only what belongs to an extension that it has.
    await this.#jar.work(async ({ process }) => {
      // The twin takes the extension's id in the engine, so the uninstall that follows applies to
      // that id's data. Only then is the barrier told to forget it.
      await process.root.send('Extensions.loadUnpacked', { path: twin });
      await process.root.send('Extensions.uninstall', { id });
      this.#barrierOf(process).forget(id);
    });
    // Comes last: if the work above rejects, the manifest is still there and `erase` can be called
    // again.
    await rm(twin, { recursive: true, force: true });
  }

  async openHiddenPage(url: string): Promise<HiddenPage> {
    const { process } = await this.#jar.run();
    const { session, targetId } = await process.openHiddenPage(url);
    const ended = Promise.withResolvers<'closed' | 'crashed'>();
    this.#hidden.set(targetId, ended.resolve);
    // A promise settles once, so 'crashed' has to be given before the page is closed; the 'closed'
    // that follows from the detachment then changes nothing.
    session.on('Inspector.targetCrashed', () => {
      ended.resolve('crashed');
      process.browser.closePage(targetId);
    });
    void process.browser.ended.then(() => this.#ended(targetId));
    // The page stands still until this command, so the handlers above are registered before its
    // code runs.
    session.tell('Runtime.runIfWaitingForDebugger', {});
    return {
      ended: ended.promise,
      evaluate: (source) => session.evaluate(source),
      close: () => process.browser.closePage(targetId),
    };
  }

  async bringToFront(view: View): Promise<void> {
    if (view instanceof ChromiumView) await view.link.callHelper('tabs.update', (tabId) => [tabId, { active: true }]);
  }

  pressButton(id: string, view: View, expected: boolean): Promise<View | null> {
    const press = this.#pressing.then(() => this.#press(id, view, expected));
    // The queue keeps a copy that swallows the error, so a failed press does not block the next
    // one. The caller gets the original promise and sees the failure.
    this.#pressing = press.catch(() => {});
    return press;
  }

  async isInPopupWindow(view: View): Promise<boolean> {
    if (!(view instanceof ChromiumView)) return false;
    const { windowId } = await view.link.callHelper<{ windowId: number }>('tabs.get', (tabId) => [tabId]);
    const helper = await (await view.link.ready()).process.helper;
    return (await helper.call<{ type: string }>('windows.get', windowId)).type === 'popup';
  }

  async allowUserScripts(id: string): Promise<void> {
    const { process } = await this.#jar.run();
    const change = JSON.stringify({ extensionId: id, userScriptsAccess: true });
    // `chrome.developerPrivate` is offered to the browser's own extensions page, so the call is
    // evaluated there and not in the helper.
    await process.askBrowserPage(
      'chrome://extensions/',
      () => `chrome.developerPrivate.updateExtensionConfiguration(${change})`,
    );
  }

  onNavigation(listener: (event: WebNavigationEvent) => void): Unsubscribe {
    // Raised before the running process is looked up: a process that starts in the meantime reads
    // the count in `started`, and one already running is told here. Being told twice does no harm,
    // as `followNavigation` ignores a repeat.
    this.#navigationListeners += 1;
    void this.#jar
      .running()
      .then(async (running) => (await running?.process.helper)?.followNavigation())
      .catch(() => {});
    const leave = this.#navigation.subscribe(listener);
    return () => {
      this.#navigationListeners -= 1;
      leave();
    };
  }

  async framesOf(tabId: number): Promise<readonly Readonly<Record<string, unknown>>[] | null> {
    const running = await this.#jar.running();
    if (!running) return null;
    return (await running.process.helper).call('webNavigation.getAllFrames', { tabId });
  }

  /** Answers the folder. */
  async #loadInto(process: JarProcess, id: string, folder: string | Promise<string>): Promise<string> {
    // The folder may still be a promise, for instance while it is being unpacked. The barrier is
    // requested without waiting for it, and the load command goes out once both are done.
    const barred = this.#barrierOf(process).bar(id, () => this.#ensureTwin(id, folder));
    const [path] = await Promise.all([folder, barred]);
    await process.root.send('Extensions.loadUnpacked', { path });
    const helper = await process.helper;
    const { enabled } = await helper.call<{ enabled: boolean }>('management.get', id);
    // An extension that `unload` had disabled may still be disabled when it is loaded again.
    if (!enabled) await helper.call('management.setEnabled', id, true);
    return path;
  }

  #barrierOf(process: JarProcess): FileBarrier {
    return this.#barriers.getOrInsertComputed(process, () => new FileBarrier(process));
  }

  /** An empty extension of the same id. It tells that something may be stored, and can be loaded to have that deleted. */
  async #ensureTwin(id: string, folder: string | Promise<string>): Promise<string> {
    const twin = this.#twinOf(id);
    if (!twin) throw new Error('A temporary session has no extensions');
    const path = join(twin, 'manifest.json');
    // The manifest gets this name only by the rename below, so finding it means that it was
    // written in full.
    if (existsSync(path)) return twin;
    // Chromium derives an extension's id from the manifest's `key`, so copying the key gives the
    // twin the same id.
    const { key } = JSON.parse(await readFile(join(await folder, 'manifest.json'), 'utf8')) as { key?: string };
    await mkdir(twin, { recursive: true });
    await writeFile(`${path}.new`, JSON.stringify({ manifest_version: 3, name: 'Removed', version: '1', key }));
    await rename(`${path}.new`, path);
    return twin;
  }

  #twinOf(id: string): string | undefined {
    return this.#jar.storagePath && join(this.#jar.storagePath, 'known-extensions', id);
  }

  #listeningOf(id: string): PromiseWithResolvers<void> {
    return this.#listening.getOrInsertComputed(id, () => Promise.withResolvers());
  }

  #ended(targetId: string | undefined): void {
    this.#hidden.get(targetId ?? '')?.('closed');
    this.#hidden.delete(targetId ?? '');
  }

  async #press(id: string, view: View, expected: boolean): Promise<View | null> {
    if (!(view instanceof ChromiumView)) return null;
    await this.bringToFront(view);
    const { process, targetId } = await view.link.ready();
    const { root } = process;
    const [{ windowId }, { targetInfos }] = await Promise.all([
      root.send('Browser.getWindowForTarget', { targetId }),
      root.send('Target.getTargets', { filter: [{ type: 'tab' }] }),
    ]);
    const { url } = view.navigation;
    // Each window can have its own active tab, so several may be found. With active tabs at A and
    // B and the view at B, the second is taken; if neither address matches, the first one serves.
    const front = targetInfos.filter(({ embedderData }) => embedderData?.tabActive);
    const tab = front.find((each) => each.url === url) ?? front[0];
    if (!tab) throw new Error('The page is no tab');
    // In a minimized window no pop-up opens. It stays open when the window is minimized again.
    await root.send('Browser.setWindowBounds', { windowId, bounds: { windowState: 'normal' } });
    try {
      // Passed on as a function because `openPopup` must note that a pop-up is expected before the
      // command is sent.
      const press = (): Promise<unknown> => root.send('Extensions.triggerAction', { id, targetId: tab.targetId });
      if (expected) {
        const page = await withTimeout(process.openPopup(press), POPUP_LIMIT_MS, 'The extension opened no pop-up');
        return this.#jar.addView(page);
      }
      await press();
      return null;
    } finally {
      root.tell('Browser.setWindowBounds', { windowId, bounds: { windowState: 'minimized' } });
    }
  }
}
