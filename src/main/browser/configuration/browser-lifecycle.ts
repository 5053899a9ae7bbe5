import { Logger } from '../../base/logger.ts';
import type { BrowserService } from '../browser-service.ts';

export class BrowserLifecycle {
  readonly #browser: BrowserService;

  constructor(browser: BrowserService) {
    this.#browser = browser;
  }

  /** Before any channel is served, so that no site is asked about again what the user has decided. */
  async hydrate(): Promise<void> {
    const { permissions, history, downloads } = this.#browser;
    await Promise.all([
      permissions.memory
        .refresh()
        .catch((error: unknown) => Logger.error('Browser permission memory could not be loaded:', error)),
      history.store.load(),
      downloads.hydrate(),
    ]);
  }

  /**
   * The window is gone. Each tab comes back with its history when the next one shows it, and so does what the user has put at
   * the side; downloads go on.
   */
  async release(): Promise<void> {
    const { hooks, views, tabs, history, popups, environment } = this.#browser;
    const aside = (popups?.windows.all() ?? [])
      .filter(({ side }) => side)
      .map(({ view, firstUrl, favicon, boxId }) => {
        const { url, title } = view.navigation;
        return { url: url || firstUrl, title, favicon, boxId };
      });
    const kept = environment.library
      .keepAsTabs(aside)
      .catch((error: unknown) => Logger.error('Pages at the side could not be kept as tabs:', error));
    void hooks.releasing.run();
    views.releaseRendererSurfaces();
    for (const { tabId } of tabs.all()) tabs.closeTab(tabId, 'hibernated');
    await Promise.all([history.store.flush(), kept]);
  }

  /** The app ends: all that is only in memory, here or in a jar's process, is written. */
  async close(): Promise<void> {
    const { sessions, permissions, web, downloads } = this.#browser;
    await downloads.prepareForQuit();
    await Promise.all([
      this.release(),
      permissions.memory.flush(),
      ...sessions.configured.map((partition) => sessions.close(partition)),
    ]);
    await web.close();
  }
}
