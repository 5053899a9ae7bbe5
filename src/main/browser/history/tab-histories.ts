import { normalizeBrowserLibraryUrl } from '../../../lib/browser/addresses.ts';
import { TAB_ENDINGS } from '../../../lib/browser/tab-endings.ts';
import type { TabCloseReason } from '../../../lib/types/browser/browser.ts';
import type { NavigationHistory } from '../../../shell/index.ts';
import type { JsonStoreStorage } from '../../storage/json-store.ts';
import type { BrowserTab, TabOwner } from '../tabs/browser-tab.ts';
import { boundedBrowserTabHistory, type BrowserTabHistoryRecord } from './tab-history-records.ts';
import { BrowserTabHistoryStore } from './tab-history-store.ts';

const MAX_CLOSED = 20;

/** Keeps Back and Forward beyond a tab's page: on disk for open tabs, and in memory for those closed last. */
export class TabHistories {
  readonly store: BrowserTabHistoryStore;
  /** The most recently closed last. */
  readonly #closed = new Map<string, BrowserTabHistoryRecord>();

  constructor(storage: JsonStoreStorage) {
    this.store = new BrowserTabHistoryStore(storage);
  }

  /** A tab that has loaded nothing keeps the stack it had. */
  capture(tab: BrowserTab): void {
    const record = recordOf(tab);
    if (!record || tab.peekSourceTabId) return;
    this.#closed.delete(tab.tabId);
    this.store.store(tab.tabId, record);
  }

  /** A tab that comes back under its id has its stack again, unless that was forgotten. */
  end(tabId: string, tab: BrowserTab | undefined, reason: TabCloseReason): void {
    const { history } = TAB_ENDINGS[reason];
    if (history === 'kept') return tab && this.capture(tab);
    const record = (tab && recordOf(tab)) ?? this.store.recordFor(tabId);
    this.store.forget(tabId);
    if (history === 'forgotten') return void this.#closed.delete(tabId);
    if (!record || tab?.peekSourceTabId) return;
    this.#closed.delete(tabId);
    this.#closed.set(tabId, record);
    const [oldest = ''] = this.#closed.keys();
    if (this.#closed.size > MAX_CLOSED) this.#closed.delete(oldest);
  }

  /** The stack for a tab that comes back. Its row knows best where it was: the stack may be older, as after a crash. */
  take(tabId: string, rowUrl: string | null): NavigationHistory | undefined {
    const record = this.store.recordFor(tabId) ?? this.#closed.get(tabId);
    this.#closed.delete(tabId);
    if (!record || rowUrl === null || normalizeBrowserLibraryUrl(rowUrl) === record.entries[record.index]?.url)
      return record;
    return {
      entries: [...record.entries.slice(0, record.index + 1), { url: rowUrl, title: '' }],
      index: record.index + 1,
    };
  }

  forgetScopes(matches: (owner: TabOwner) => boolean): void {
    this.store.forgetScopes(matches);
    for (const [tabId, record] of this.#closed) if (matches({ ...record, tabId })) this.#closed.delete(tabId);
  }

  /** They stay, without the thread they name. */
  forgetThread(threadId: string): void {
    this.store.forgetThread(threadId);
    for (const [tabId, record] of this.#closed)
      if (record.threadId === threadId) this.#closed.set(tabId, { ...record, threadId: '' });
  }
}

function recordOf({ projectId, threadId, hasLostThread, view }: BrowserTab): BrowserTabHistoryRecord | null {
  const { entries, index } = view.navigation.history;
  const bounded = boundedBrowserTabHistory(entries, index);
  return bounded && { projectId, threadId: hasLostThread ? '' : threadId, ...bounded, updatedAt: Date.now() };
}
