import { browserPartitionFor } from '../../../lib/browser/partitions.ts';
import type { WebSession } from '../../../shell/index.ts';
import { Logger } from '../../base/logger.ts';
import type { BrowserService } from '../browser-service.ts';
import { browserIdentity } from './browser-identity.ts';
import { listBrowserProfiles } from './browser-profiles.ts';
import { SessionCookies } from './session-cookies.ts';

/** Hands out the session of a jar, and sets it up the first time. */
export class BrowserSessions {
  readonly #browser: BrowserService;
  readonly #configured = new Map<string, { readonly session: WebSession; readonly cookies: SessionCookies }>();

  constructor(browser: BrowserService) {
    this.#browser = browser;
  }

  /** The partitions in use, oldest first. */
  get configured(): string[] {
    return [...this.#configured.keys()];
  }

  sessionForProject(projectId: string, boxId: string | null = null): WebSession {
    const partition = browserPartitionFor(projectId, boxId);
    const known = this.#configured.get(partition);
    if (known) return known.session;
    const { web, permissions, environment, hooks } = this.#browser;
    const session = web.session(partition);
    session.setPermissionPolicy(permissions.policyFor(partition));
    session.setIdentity(browserIdentity(web.version, process.platform));
    this.#configured.set(partition, { session, cookies: new SessionCookies(session, environment.encryption) });
    Logger.info('Browser jar presents one coherent Chrome identity', { partition, engine: web.version });
    void hooks.jarConfigured.run(session, { projectId, boxId });
    return session;
  }

  /** Undefined for a jar that is not in use. */
  find(partition: string): WebSession | undefined {
    return this.#configured.get(partition)?.session;
  }

  async wasEverUsed(partition: string): Promise<boolean> {
    const profiles = await listBrowserProfiles(this.#browser.environment.profilesFolder);
    return this.#configured.has(partition) || profiles.some((profile) => profile.partition === partition);
  }

  /** Settles when the jar's session cookies are back, and no snapshot is being written. */
  async waitForCookies(partition: string): Promise<void> {
    await this.#configured.get(partition)?.cookies.settled();
  }

  async discardCookieSnapshot(partition: string): Promise<void> {
    await this.#configured.get(partition)?.cookies.discard();
  }

  /** Ends the jar's process, so that nothing writes into its folder any more. */
  async close(partition: string): Promise<void> {
    await this.#configured.get(partition)?.cookies.close();
    await this.#browser.web.forget(partition);
    this.#configured.delete(partition);
  }
}
