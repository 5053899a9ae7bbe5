import { partitionOf } from '../../../lib/browser/partitions.ts';
import type { BrowserJar, SiteDataScope } from '../../../lib/types/browser.ts';
import type { BrowserService } from '../browser-service.ts';

const EVERYTHING: readonly SiteDataScope[] = ['cookies', 'site-data', 'cache', 'permissions'];

/** Clears what sites have left in jars, and reloads the tabs that would go on showing it. */
export class BrowserSiteDataService {
  readonly #browser: BrowserService;

  constructor(browser: BrowserService) {
    this.#browser = browser;
  }

  clearSiteData(projectId: string, scopes: readonly SiteDataScope[]): Promise<void> {
    return this.clearJars(
      this.#browser.jars.projectJars(projectId).map((boxId) => ({ projectId, boxId })),
      scopes,
    );
  }

  clearProjectData(projectId: string): Promise<void> {
    this.#browser.permissions.dismissProjectPermissions(projectId);
    this.#browser.downloads.cancelProjectDownloads(projectId);
    return this.clearSiteData(projectId, EVERYTHING);
  }

  async clearJars(jars: readonly BrowserJar[], scopes = EVERYTHING): Promise<void> {
    await Promise.all(jars.map((jar) => this.#clearJar(jar, scopes)));
    for (const jar of jars) this.#browser.tabs.reloadIn(partitionOf(jar));
  }

  async #clearJar(jar: BrowserJar, scopes: readonly SiteDataScope[]): Promise<void> {
    const { sessions, permissions, tabs } = this.#browser;
    const partition = partitionOf(jar);
    if (scopes.includes('permissions')) {
      permissions.dismissWhere(({ tabId }) => tabs.get(tabId)?.partition === partition);
      await permissions.forget(partition);
    }
    const kinds = scopes.filter((scope) => scope !== 'permissions');
    if (kinds.length === 0) return;
    const session = sessions.sessionForProject(jar.projectId, jar.boxId);
    // Neither a restore that runs late nor an older snapshot may bring a sign-in back.
    await sessions.waitForCookies(partition);
    await session.clear(kinds);
    await sessions.flushCookies(partition);
  }
}
