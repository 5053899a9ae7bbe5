import { createWorkQueue } from '../../../lib/async/work-queue.ts';
import { partitionOf } from '../../../lib/browser/partitions.ts';
import type { BrowserJar, SiteDataScope } from '../../../lib/types/browser/browser.ts';
import type { StorageKind, WebSession } from '../../../shell/index.ts';
import type { BrowserService } from '../browser-service.ts';

const EVERYTHING: readonly SiteDataScope[] = ['cookies', 'site-data', 'cache', 'permissions'];

/** Clears what sites have left in jars, and reloads the tabs that would go on showing it. */
export class BrowserSiteDataService {
  readonly #browser: BrowserService;
  /** For each jar without a page a browser has to start. */
  readonly #atRest = createWorkQueue(1, Infinity);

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

  /** What fails is reported only once all the rest is gone, so that it leaves nobody signed in. */
  async clearJars(jars: readonly BrowserJar[], scopes = EVERYTHING): Promise<void> {
    const work = jars.map((jar) => this.#clearStorage(jar, scopes));
    if (scopes.includes('permissions')) work.push(...jars.map((jar) => this.#forgetPermissions(partitionOf(jar))));
    await Promise.allSettled(work);
    for (const jar of jars) this.#browser.tabs.reloadIn(partitionOf(jar));
    await Promise.all(work);
  }

  #forgetPermissions(partition: string): Promise<void> {
    const { permissions } = this.#browser;
    permissions.dismissWhere((_request, askedIn) => askedIn === partition);
    return permissions.forget(partition);
  }

  async #clearStorage(jar: BrowserJar, scopes: readonly SiteDataScope[]): Promise<void> {
    const { jars, sessions } = this.#browser;
    const kinds = scopes.filter((scope) => scope !== 'permissions');
    if (kinds.length === 0) return;
    if (jars.jarHasLivePage(jar)) await this.#clearSession(jar, kinds);
    else if (await sessions.wasEverUsed(partitionOf(jar)))
      await this.#atRest(async () => (await this.#clearSession(jar, kinds)).rest());
  }

  async #clearSession(jar: BrowserJar, kinds: readonly StorageKind[]): Promise<WebSession> {
    const { sessions } = this.#browser;
    const partition = partitionOf(jar);
    const session = sessions.sessionForProject(jar.projectId, jar.boxId);
    // Neither a restore that runs late nor an older snapshot may bring a sign-in back.
    await sessions.waitForCookies(partition);
    await session.clear(kinds);
    if (kinds.includes('cookies')) await sessions.discardCookieSnapshot(partition);
    return session;
  }
}
