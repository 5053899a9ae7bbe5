import { browserPartitionFor } from '../../../lib/browser/partitions.ts';
import type { BrowserService } from '../browser-service.ts';
import { hasUser } from '../tabs/agent-tabs.ts';
import type { BrowserTab } from '../tabs/browser-tab.ts';

/** Of counters, guards and banners, which every visitor gets. */
const ANYBODYS = /^(_ga|_gid|_gcl|_fbp|_hj|_pk_|__cf|cf_|ajs_anon|OptanonConsent|CookieConsent|euconsent)/i;

/** Tells at which sites the user may be signed in: an agent's own pages share their cookies. */
export class UserSites {
  readonly #browser: BrowserService;
  /** By partition: the hosts that had no cookie before an agent came, and where the user has not been since. */
  readonly #agents = new Map<string, Set<string>>();

  constructor(browser: BrowserService) {
    this.#browser = browser;
    const note = (tab: BrowserTab): void => {
      // What they have pressed in an agent's page may have signed them in, also for the next pages of agents.
      if (hasUser(tab)) this.#forget(tab.partition, siteOf(urlOf(tab)));
    };
    const follow = (tab: BrowserTab): void => {
      tab.view.onChanged(() => note(tab));
    };
    browser.tabs.all().forEach(follow);
    browser.hooks.tabCreated.add(follow);
    // Many a page signs somebody in without loading another.
    browser.hooks.tabClosing.add(note);
  }

  /** Before an agent's page goes to an address. */
  async agentComes(projectId: string, url: string): Promise<void> {
    const partition = browserPartitionFor(projectId, null);
    if (this.#isUserThere(partition, url)) return;
    this.#browser.sessions.sessionForProject(projectId);
    await this.#browser.sessions.waitForCookies(partition);
    if (!(await this.#hasCookies(partition, url)))
      this.#agents.getOrInsertComputed(partition, () => new Set()).add(hostOf(url));
  }

  async knowUser(tab: BrowserTab): Promise<boolean> {
    const { partition } = tab;
    const url = urlOf(tab);
    const isAgents = this.#agents.get(partition)?.has(hostOf(url)) && !this.#isUserThere(partition, url);
    return !isAgents && this.#hasCookies(partition, url);
  }

  #isUserThere(partition: string, url: string): boolean {
    return this.#browser.tabs
      .all()
      .some((tab) => hasUser(tab) && tab.partition === partition && siteOf(urlOf(tab)) === siteOf(url));
  }

  async #hasCookies(partition: string, url: string): Promise<boolean> {
    if (!hostOf(url)) return false;
    const cookies = await this.#browser.sessions.find(partition)?.cookies.get({ url });
    return cookies?.some(({ name }) => !ANYBODYS.test(name)) ?? false;
  }

  #forget(partition: string, site: string): void {
    const hosts = this.#agents.get(partition);
    for (const host of hosts ?? []) if (siteOf(`http://${host}`) === site) hosts?.delete(host);
  }
}

const urlOf = ({ view }: BrowserTab): string => view.navigation.url;
const hostOf = (url: string): string => URL.parse(url)?.hostname ?? '';
/** Hosts of one owner share their sign-ins; too many count as such, not too few. */
const siteOf = (url: string): string => hostOf(url).split('.').slice(-2).join('.');
