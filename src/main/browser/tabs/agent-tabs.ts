import { AGENT_TAB_PREFIX } from '../../../lib/browser/tab-id.ts';
import { browserContextKey } from '../../../lib/browser/partitions.ts';
import { TAB_ENDINGS } from '../../../lib/browser/tab-endings.ts';
import type { AgentTabClaim, ThreadBrowserPage } from '../../../lib/types/browser/browser-agent.ts';
import type { TabCloseReason } from '../../../lib/types/browser/browser.ts';
import type { BrowserService } from '../browser-service.ts';
import type { BrowserTab } from './browser-tab.ts';
import { agentTabId, newTabId } from './tab-ids.ts';

export interface StaleTabLimits {
  projectId: string;
  /** How many of them the project may keep. */
  budget: number;
  idleMs: number;
  /** In one call, so that closing never comes as a burst. */
  maxClose: number;
  keepTabId?: string;
}

/** Whether it is the user's own, or one of an agent in which they have pressed something. */
export const hasUser = ({ tabId, view }: BrowserTab): boolean =>
  !tabId.startsWith(AGENT_TAB_PREFIX) || view.input.pressedAt !== -Infinity;

/** Which tabs agents work on, and the release of those that none needs any more. */
export class AgentTabs {
  /** By conversation: the tab that its agent opened for itself. */
  readonly agentTabIds = new Map<string, string>();
  /** By tab: the conversation that last worked on it. */
  readonly claimOwners = new Map<string, { projectId: string; threadId: string }>();
  /** By tab. */
  readonly lastUsed = new Map<string, number>();
  /** By thread: the page that an assistant's conversation is bound to. */
  readonly assistantPageTabIds = new Map<string, string>();
  /** By conversation: the page that the user gave it. */
  readonly threadBrowserPages = new Map<string, ThreadBrowserPage>();
  readonly #browser: BrowserService;

  constructor(browser: BrowserService) {
    this.#browser = browser;
  }

  claims(): AgentTabClaim[] {
    return [...this.claimOwners].map(([tabId, owner]) => ({
      tabId,
      ...owner,
      lastUsedAt: this.lastUsed.get(tabId) ?? 0,
    }));
  }

  /** The conversation is deleted. What a person opened beside it is there for all conversations of the project. */
  releaseThread(projectId: string, threadId: string): void {
    this.#browser.tabs.releaseOwnedBy(
      (owner) =>
        owner.projectId === projectId && owner.threadId === threadId && owner.tabId.startsWith(AGENT_TAB_PREFIX),
    );
    for (const tab of this.#browser.tabs.all()) if (tab.threadId === threadId) tab.hasLostThread = true;
    this.#browser.history.forgetThread(threadId);
  }

  /** For the tab that a conversation's agent opens for itself. What the user works on stays theirs. */
  freeTabId(conversation: { projectId: string; threadId: string }): string {
    const tabId = agentTabId(conversation);
    const tab = this.#browser.tabs.get(tabId);
    return tab && hasUser(tab) ? newTabId(AGENT_TAB_PREFIX) : tabId;
  }

  closeUnreferencedAgentTabs(contextKey: string): number {
    const isUnreferenced = ({ tabId, projectId, threadId }: BrowserTab): boolean =>
      browserContextKey(projectId, threadId) === contextKey && tabId !== this.agentTabIds.get(contextKey);
    return this.#browser.tabs.requestRelease(this.#unused().filter(isUnreferenced));
  }

  /** Takes the least recently used first, and only parked ones. */
  releaseStaleAgentTabs({ projectId, budget, idleMs, maxClose, keepTabId }: StaleTabLimits): number {
    const { tabs } = this.#browser;
    const owned = this.#all().filter((tab) => tab.projectId === projectId);
    const usedAt = ({ tabId }: BrowserTab): number => this.lastUsed.get(tabId) ?? 0;
    const stale = this.#unused()
      .filter((tab) => tab.projectId === projectId)
      .filter(({ tabId, view }) => tabId !== keepTabId && view.surface.state === 'parked')
      .filter((tab) => Date.now() - usedAt(tab) >= idleMs)
      .toSorted((one, other) => usedAt(one) - usedAt(other));
    return tabs.requestRelease(stale.slice(0, Math.max(0, Math.min(maxClose, owned.length - budget))));
  }

  /** A hibernated tab stays its thread's page. */
  forget(tabId: string, reason: TabCloseReason): void {
    this.claimOwners.delete(tabId);
    this.lastUsed.delete(tabId);
    for (const ids of [this.agentTabIds, this.assistantPageTabIds])
      for (const [key, id] of ids) if (id === tabId) ids.delete(key);
    if (TAB_ENDINGS[reason].keepsRow) return;
    for (const [key, page] of this.threadBrowserPages) if (page.tabId === tabId) this.threadBrowserPages.delete(key);
  }

  #all(): BrowserTab[] {
    return this.#browser.tabs.all().filter(({ tabId }) => tabId.startsWith(AGENT_TAB_PREFIX));
  }

  /** What the user has written there would be lost, with the tabs that they have opened from it. */
  #unused(): BrowserTab[] {
    return this.#all().filter((tab) => !hasUser(tab) && tab.tabId !== this.#browser.views.activeTabId);
  }
}
