import {
  BROWSER_FIELD_ACTIONS,
  BROWSER_SHORTCUT_ACTIONS,
  matchBrowserShortcut,
  matchesBrowserChord,
  type BrowserKeymap,
  type BrowserShortcutAction,
  type PageKeyInput,
} from '../../../lib/browser/shortcuts.ts';
import { designScreenEntryFromUrl } from '../../../lib/design/screen-entries.ts';
import type { BrowserPanelTarget } from '../../../lib/types/browser/browser.ts';
import { isRecord } from '../../../lib/validation.ts';
import type { KeyChord, PageContents, View } from '../../../shell/index.ts';
import { Logger } from '../../base/logger.ts';
import type { BrowserService } from '../browser-service.ts';
import { savePage } from '../menus/page-saving.ts';
import { runPageAction } from '../tabs/page-actions.ts';
import { installBrowserHistorySwipe } from './history-swipe.ts';
import { PageRelay, type PageObserver } from './page-relay.ts';

/** What only the window's page can do: it has the rows, the address and the find bar. */
const PANEL_TARGETS = {
  focusAddress: 'focus-address',
  newTab: 'new-tab',
  closeTab: 'close-tab',
  reopenTab: 'reopen-tab',
  find: 'find',
  designUndo: 'design-undo',
  designRedo: 'design-redo',
} as const satisfies Partial<Record<BrowserShortcutAction, BrowserPanelTarget>>;
/** With these a person gets away from a page, whatever it does with keys. */
const RESERVED_ACTIONS: readonly BrowserShortcutAction[] = ['focusAddress', 'newTab', 'closeTab', 'reopenTab'];
const POPUP_UNCLAIMED_ACTIONS: readonly BrowserShortcutAction[] = ['find', 'reopenTab', 'designUndo', 'designRedo'];
/** For this long after a chord has left a tab, the next one that is shown takes the keyboard. */
const HAND_ON_MS = 3_000;
const MAX_OFFERED_KEYS = 16;

const isForPanel = (action: BrowserShortcutAction): action is keyof typeof PANEL_TARGETS => action in PANEL_TARGETS;

/** A timer, since a microtask would run before the page's own listeners. */
const KEY_OBSERVER: PageObserver = {
  name: 'page keyboard relay',
  source: `addEventListener('keydown', event => {
    const isChord = event.metaKey || event.ctrlKey || event.altKey || /^F\\d+$/.test(event.key);
    if (event.isTrusted && !event.isComposing && isChord)
      setTimeout(() => report({ key: event.key, taken: event.defaultPrevented }));
  }, { capture: true, passive: true });`,
};

/** Where a key was pressed. */
export interface KeyedPage {
  readonly tabId: string;
  /** Missing for a tab that has only its row. */
  readonly view: View | undefined;
  /** Of a page that stands beside its tab. */
  readonly closePopup?: () => void;
}

interface Claim {
  /** No site can have the key. */
  readonly reserved: boolean;
  readonly run: () => void;
}

/** Decides whose a key is: the browser's, the app's or the page's. */
export class BrowserKeyboard {
  readonly #browser: BrowserService;
  readonly #claimWindowKeys: (chords: readonly KeyChord[]) => void;
  #keymap: BrowserKeymap = {
    shortcuts: {},
    switcher: [],
    appChords: [],
    compositionChords: [],
    allowSiteOverride: false,
  };
  #focusedChromeTabId: string | null = null;
  #followedWindow: PageContents | undefined;
  #handOnUntil = 0;
  /** Its page may not have the keyboard yet. */
  #handedTabId: string | undefined;

  constructor(browser: BrowserService, claimWindowKeys: (chords: readonly KeyChord[]) => void) {
    this.#browser = browser;
    this.#claimWindowKeys = claimWindowKeys;
    browser.hooks.tabCreated.add(({ tabId, view }) => this.follow({ tabId, view }));
    browser.hooks.tabActivated.add(({ tabId }) => {
      this.#handedTabId = this.#handsOn ? tabId : undefined;
      if (this.#handsOn) browser.views.focusWhenShown(tabId);
      this.#handOnUntil = 0;
    });
  }

  get #handsOn(): boolean {
    return Date.now() < this.#handOnUntil;
  }

  setKeymap(keymap: BrowserKeymap): void {
    this.#keymap = keymap;
    this.setToolbarFocus(this.#focusedChromeTabId);
  }

  /** While what stands around a tab's page has the keyboard, the browser's chords are taken from the window too. */
  setToolbarFocus(tabId: string | null): void {
    this.#focusedChromeTabId = tabId;
    const { shortcuts, switcher } = this.#keymap;
    const hasHistory = tabId !== null && this.#canUseScreenHistory(tabId);
    const left = hasHistory ? BROWSER_FIELD_ACTIONS : [...BROWSER_FIELD_ACTIONS, 'designUndo', 'designRedo'];
    const taken = BROWSER_SHORTCUT_ACTIONS.filter((action) => !left.includes(action));
    this.#claimWindowKeys(tabId === null ? [] : [...switcher, ...taken.flatMap((action) => shortcuts[action] ?? [])]);
    const contents = this.#browser.window?.contents;
    if (!contents || contents === this.#followedWindow) return;
    this.#followedWindow = contents;
    contents.onKey((input) => input.withheld && this.#consumeChromeShortcut(input));
    contents.onDocumentEnded(() => this.setToolbarFocus(null));
  }

  follow(page: KeyedPage & { readonly view: View }): void {
    const { view } = page;
    /** The person's chords that the page got first. What it reports counts only for these, so never for an agent's. */
    let offered: { readonly key: string; readonly claim: Claim }[] = [];
    const relay = new PageRelay(view, KEY_OBSERVER, (report) => {
      if (!isRecord(report)) return;
      const press = offered.findLast(({ key }) => key === report['key']);
      offered = offered.filter((each) => each !== press);
      if (report['taken'] === false) press?.claim.run();
    });
    view.navigation.onCommitted(() => (offered = []));
    view.input.onKey((input) => {
      const { allowSiteOverride } = this.#keymap;
      if (allowSiteOverride) relay.reachAllFrames();
      const claim = this.#claimOnTab(page, input) ?? this.#claimAction(page, input) ?? this.#claimForApp(view, input);
      if (!claim) return;
      if (allowSiteOverride && !claim.reserved)
        return void (offered = [...offered, { key: input.key, claim }].slice(-MAX_OFFERED_KEYS));
      input.preventDefault();
      claim.run();
    });
    installBrowserHistorySwipe(view);
  }

  async #runBrowserShortcut({ tabId, view, closePopup }: KeyedPage, action: BrowserShortcutAction): Promise<void> {
    if (action === 'closeTab' && closePopup) return closePopup();
    if (isForPanel(action)) return this.#requestPanelShortcut(tabId, view, PANEL_TARGETS[action]);
    if (!view || view.isDestroyed()) return;
    await (action === 'savePage' ? savePage(this.#browser, view) : runPageAction(this.#browser, view, action));
  }

  #canUseScreenHistory(tabId: string): boolean {
    const tab = this.#browser.tabs.get(tabId);
    const mark = tab?.design ?? tab?.composition;
    return Boolean(tab && mark && designScreenEntryFromUrl(tab.view.navigation.url, mark.origin));
  }

  #consumeChromeShortcut(input: PageKeyInput): void {
    const tabId = this.#focusedChromeTabId;
    if (tabId === null) return;
    const page = { tabId, view: this.#browser.tabs.get(tabId)?.view };
    (this.#claimSwitcher(input) ?? this.#claimAction(page, input))?.run();
  }

  #claimOnTab({ tabId, view, closePopup }: KeyedPage & { view: View }, input: PageKeyInput): Claim | undefined {
    const tab = closePopup ? undefined : this.#browser.tabs.get(tabId);
    if (tab?.peekSourceTabId && input.type === 'keyDown' && input.key === 'Escape')
      return { reserved: true, run: () => this.#requestPanelShortcut(tabId, view, 'close-tab') };
    const isForComposition = tab?.composition && matchesBrowserChord(input, this.#keymap.compositionChords);
    return (
      this.#claimSwitcher(input) ??
      (isForComposition ? { reserved: true, run: () => this.#dispatchPageKey(view, input) } : undefined)
    );
  }

  #claimSwitcher(input: PageKeyInput): Claim | undefined {
    if (!matchesBrowserChord(input, this.#keymap.switcher)) return undefined;
    const run = (): void => {
      this.#handOnUntil = Date.now() + HAND_ON_MS;
      this.#browser.send('browser:switcherKey', { backward: input.shift });
    };
    return { reserved: true, run };
  }

  #claimAction(page: KeyedPage, input: PageKeyInput): Claim | undefined {
    const action = matchBrowserShortcut(input, this.#keymap.shortcuts);
    if (!action || (page.closePopup && POPUP_UNCLAIMED_ACTIONS.includes(action))) return undefined;
    if ((action === 'designUndo' || action === 'designRedo') && !this.#canUseScreenHistory(page.tabId))
      return undefined;
    const report = (error: unknown): void => Logger.error('Browser shortcut failed:', action, error);
    return {
      reserved: RESERVED_ACTIONS.includes(action),
      run: () => void this.#runBrowserShortcut(page, action).catch(report),
    };
  }

  #claimForApp(view: View, input: PageKeyInput): Claim | undefined {
    if (!matchesBrowserChord(input, this.#keymap.appChords)) return undefined;
    return { reserved: false, run: () => this.#dispatchPageKey(view, input) };
  }

  /** What the chord opens, such as the palette, wants to be typed into. */
  #dispatchPageKey(view: View, { key, code, keyCode, meta, control, shift, alt, repeat }: PageKeyInput): void {
    view.surface.blur();
    this.#browser.send('browser:pageKey', { key, code, keyCode, meta, control, shift, alt, repeat });
  }

  #requestPanelShortcut(tabId: string, view: View | undefined, target: BrowserPanelTarget): void {
    const needsTyping = target === 'focus-address' || target === 'new-tab';
    if (needsTyping) view?.surface.blur();
    // Whoever closes several in a hurry is ahead of the pages that get the keyboard.
    const hasKeyboard = view?.surface.isFocused() || tabId === this.#handedTabId || this.#handsOn;
    const keepsKeyboard = (target === 'close-tab' || target === 'reopen-tab') && hasKeyboard;
    this.#handOnUntil = keepsKeyboard ? Date.now() + HAND_ON_MS : 0;
    // A Peek has neither a row nor an address field.
    const source = needsTyping || target === 'reopen-tab' ? this.#browser.tabs.get(tabId)?.peekSourceTabId : undefined;
    this.#browser.send('browser:panelShortcut', source ?? tabId, target);
  }
}
