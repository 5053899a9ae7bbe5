import { browserContextKey } from '../../../lib/browser/partitions.ts';
import type { ThreadBrowserPage } from '../../../lib/types/browser/browser-agent.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import { Logger } from '../../base/logger.ts';
import type { BrowserService } from '../browser-service.ts';
import type { BrowserTab } from '../tabs/browser-tab.ts';

export const PAGE_REQUESTS = ['agent', 'user', 'strip'] as const;
export type PageRequest = (typeof PAGE_REQUESTS)[number];

export interface Conversation {
  readonly projectId: string;
  readonly threadId: string;
}

export interface ResolvedPage {
  readonly tab: BrowserTab;
  /** The user handed it over, so what changes it is reviewed. */
  readonly attached: boolean;
}

export const keyOf = ({ projectId, threadId }: Conversation): string => browserContextKey(projectId, threadId);

const describePage = ({ tabId, view }: BrowserTab) => ({
  tabId,
  url: view.navigation.url,
  title: view.navigation.title,
});

/** Which tab a conversation's call works on: the one its agent opened, or the one that the user gave it. */
export class ConversationPages {
  readonly #browser: BrowserService;
  /** By conversation: where its last call worked. */
  readonly #targets = new Map<string, { readonly tabId: string; readonly url: string; readonly attached: boolean }>();
  /** By conversation: the handed page that it last worked on. */
  readonly #userPageTabIds = new Map<string, string>();

  constructor(browser: BrowserService) {
    this.#browser = browser;
  }

  ownPage(conversation: Conversation): BrowserTab | undefined {
    return this.#live(this.#browser.agentTabs.agentTabIds.get(keyOf(conversation)));
  }

  resolveTarget(conversation: Conversation, page?: PageRequest): ResolvedPage | undefined {
    const own = this.ownPage(conversation);
    const wantsOwn = page === 'agent' || (page === undefined && own !== undefined);
    const tab = wantsOwn
      ? own
      : (this.#threadBrowserPage(conversation) ??
        this.#live(this.#browser.agentTabs.assistantPageTabIds.get(conversation.threadId)));
    return tab && { tab, attached: tab !== own };
  }

  /** Claims the tab for the conversation. Answers the hint for an agent whose last call worked elsewhere. */
  recordCall(conversation: Conversation, { tab, attached }: ResolvedPage, namedItsPage = false): UnknownRecord {
    const { projectId, threadId } = conversation;
    const { tabId } = tab;
    const key = keyOf(conversation);
    const previous = this.#targets.get(key);
    this.#targets.set(key, { tabId, url: tab.view.navigation.url, attached });
    if (attached) this.#userPageTabIds.set(key, tabId);
    this.#browser.agentTabs.claimOwners.set(tabId, { projectId, threadId });
    this.stampUse(tab);
    if (!previous || previous.tabId === tabId) return {};
    // An agent that asks for the other kind of page has moved by itself.
    if (namedItsPage && previous.attached !== attached) return {};
    const detail =
      'The page this call worked on is not the one the previous call worked on: the user pointed this conversation at another tab. Read the page before acting again, or open a page of your own with "open" and use page "agent" to keep one of your own.';
    return { pageMoved: { fromTabId: previous.tabId, fromUrl: previous.url, detail } };
  }

  stampUse(tab: BrowserTab): void {
    if (this.#browser.tabs.holds(tab)) this.#browser.agentTabs.lastUsed.set(tab.tabId, Date.now());
    this.publishAgentClaims();
  }

  /** So that an agent on a page of its own learns that the user has given it one. */
  threadBrowserHint(conversation: Conversation, answered: BrowserTab): UnknownRecord {
    const key = keyOf(conversation);
    const bound = this.#live(this.#browser.agentTabs.threadBrowserPages.get(key)?.tabId);
    const workedOn = this.#live(this.#userPageTabIds.get(key));
    const detail =
      'This conversation’s thread browser is on this page, the one the agent was given. Pass page "user" or page "strip" to read or act on it, or page "agent" for a page you opened.';
    return {
      ...(workedOn && workedOn !== answered && { userPage: describePage(workedOn) }),
      ...(bound && bound !== answered && { threadBrowser: { ...describePage(bound), boxId: bound.boxId, detail } }),
    };
  }

  /** Null takes the page back, and with it the right to hear of it. */
  bind(conversation: Conversation, page: ThreadBrowserPage | null): void {
    const { threadBrowserPages, claimOwners } = this.#browser.agentTabs;
    const key = keyOf(conversation);
    const left = threadBrowserPages.get(key)?.tabId;
    if (page) threadBrowserPages.set(key, page);
    else threadBrowserPages.delete(key);
    if (left === undefined || left === page?.tabId) return;
    this.#userPageTabIds.delete(key);
    if (claimOwners.get(left)?.threadId === conversation.threadId && left !== this.ownPage(conversation)?.tabId)
      claimOwners.delete(left);
    this.publishAgentClaims();
  }

  forget(conversation: Conversation): void {
    this.bind(conversation, null);
    this.#targets.delete(keyOf(conversation));
    this.#userPageTabIds.delete(keyOf(conversation));
  }

  publishAgentClaims(): void {
    this.#browser.send('browser:agentTabClaimsChanged', this.#browser.agentTabs.claims());
  }

  /** One that sleeps, or was left before a restart, is loaded off the screen. */
  #threadBrowserPage({ projectId, threadId }: Conversation): BrowserTab | undefined {
    const { agentTabs, tabs, views, navigation } = this.#browser;
    const binding = agentTabs.threadBrowserPages.get(keyOf({ projectId, threadId }));
    const live = this.#live(binding?.tabId);
    if (live || !binding?.url) return live;
    try {
      const owner = { tabId: binding.tabId, projectId, threadId, boxId: binding.boxId };
      const url = navigation.validateTabNavigationUrl(owner, binding.url);
      const tab = tabs.ensureTab(owner);
      const remembered = this.#browser.history.take(tab.tabId, url);
      void (remembered ? navigation.restore(tab, remembered) : navigation.navigateTo(tab, url));
      views.parkTab(tab.tabId);
      return tab;
    } catch (error) {
      Logger.dev('A thread browser page could not be mounted for the agent:', error);
      return undefined;
    }
  }

  #live(tabId = ''): BrowserTab | undefined {
    return this.#browser.tabs.get(tabId);
  }
}
