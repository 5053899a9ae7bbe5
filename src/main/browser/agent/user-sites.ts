import { browserPartitionFor } from '../../../lib/browser/partitions.ts';
import { AGENT_TAB_PREFIX } from '../../../lib/browser/tab-id.ts';
import type { BrowserService } from '../browser-service.ts';
import { hasUser } from '../tabs/agent-tabs.ts';
import type { BrowserTab } from '../tabs/browser-tab.ts';

/** Of counters, guards and banners, which every visitor gets. */
const ANYBODYS = /^(_ga|_gid|_gcl|_fbp|_hj|_pk_|__cf|cf_|ajs_anon|OptanonConsent|CookieConsent|euconsent)/i;

/** What is known of the sites of one partition. */
interface Known {
  /** The hosts that had no cookie before an agent came, and where the user has not been since. */
  readonly agents: Set<string>;
  /** Of all cookies that are not there through agents, as of when one last set out. */
  domains: Set<string>;
}

/** Tells at which sites the user may be signed in: an agent's own pages share their cookies. */
export class UserSites {
  readonly #browser: BrowserService;
  readonly #known = new Map<string, Known>();
  /** The hosts that an agent's page has come through by itself since the app sent it somewhere. */
  readonly #ways = new WeakMap<BrowserTab, string[]>();

  constructor(browser: BrowserService) {
    this.#browser = browser;
    const note = (tab: BrowserTab): void => {
      // What they have pressed in an agent's page may have signed them in, also for the next pages of agents.
      if (hasUser(tab)) this.#forget(tab.partition, hostOf(tab));
      // And so may a window that the page has opened for that.
      const opener = browser.tabs.get(tab.openerTabId ?? '');
      if (opener && tab.view.input.pressedAt !== -Infinity) this.#forget(opener.partition, hostOf(opener));
    };
    const follow = (tab: BrowserTab): void => {
      const { view, tabId } = tab;
      view.onChanged(() => note(tab));
      if (!tabId.startsWith(AGENT_TAB_PREFIX)) return;
      view.navigation.onStarted((url) => this.#pass(tab, url));
      view.navigation.onRequest(({ url, frame }) => frame === view.mainFrame && this.#pass(tab, url));
    };
    browser.tabs.all().forEach(follow);
    browser.hooks.tabCreated.add(follow);
    browser.hooks.leavingPage.add((tab) => void this.#ways.delete(tab));
    // Many a page signs somebody in without loading another.
    browser.hooks.tabClosing.add(note);
  }

  /** Before an agent's page goes to an address. */
  async agentSetsOut(projectId: string): Promise<void> {
    const partition = browserPartitionFor(projectId, null);
    this.#browser.sessions.sessionForProject(projectId);
    await this.#browser.sessions.waitForCookies(partition);
    await this.#look(partition);
  }

  /** Before an agent acts on a page, which may lead it elsewhere. */
  async knowUser(tab: BrowserTab): Promise<boolean> {
    const { partition } = tab;
    const host = hostOf(tab);
    const isAgents = this.#known.get(partition)?.agents.has(host) && !this.#isUserThere(partition, host);
    const { url } = tab.view.navigation;
    const cookies = isAgents || !host ? [] : await this.#browser.sessions.find(partition)?.cookies.get({ url });
    await this.#look(partition);
    return cookies?.some(({ name }) => !ANYBODYS.test(name)) ?? false;
  }

  #isUserThere(partition: string, host: string): boolean {
    return this.#browser.tabs
      .all()
      .some((tab) => hasUser(tab) && tab.partition === partition && siteOf(hostOf(tab)) === siteOf(host));
  }

  /** Whoever comes back from a site that knows the user may have been signed in there with their account. */
  #pass(tab: BrowserTab, url: string): void {
    const host = URL.parse(url)?.hostname ?? '';
    const known = this.#known.get(tab.partition);
    if (!known || !host) return;
    const isUsers = (each: string): boolean =>
      !known.agents.has(each) && [...known.domains].some((domain) => covers(domain, each));
    const way = this.#ways.getOrInsertComputed(tab, () => []);
    const left = way.findIndex((each) => siteOf(each) === siteOf(host));
    if (left >= 0 && way.slice(left).some(isUsers)) this.#forget(tab.partition, host);
    else if (!isUsers(host)) known.agents.add(host);
    if (way.at(-1) !== host) way.push(host);
  }

  async #look(partition: string): Promise<void> {
    const cookies = (await this.#browser.sessions.find(partition)?.cookies.get()) ?? [];
    const known = this.#known.getOrInsertComputed(partition, () => ({ agents: new Set(), domains: new Set() }));
    const domains = cookies.flatMap(({ name, domain }) => (ANYBODYS.test(name) ? [] : domain));
    known.domains = new Set(domains.filter((domain) => ![...known.agents].some((host) => covers(domain, host))));
  }

  /** The user may be signed in at the host's site from now on. */
  #forget(partition: string, host: string): void {
    const known = this.#known.get(partition);
    if (!known || !host) return;
    for (const each of known.agents) if (siteOf(each) === siteOf(host)) known.agents.delete(each);
    known.domains.add(`.${siteOf(host)}`);
  }
}

const hostOf = ({ view }: BrowserTab): string => URL.parse(view.navigation.url)?.hostname ?? '';
/** Hosts of one owner share their sign-ins; too many count as such, not too few. */
const siteOf = (host: string): string => host.split('.').slice(-2).join('.');
/** Whether a host gets the cookies of a domain, which begins with a dot unless they are for one host only. */
const covers = (domain: string, host: string): boolean =>
  domain === host || (domain.startsWith('.') && `.${host}`.endsWith(domain));
