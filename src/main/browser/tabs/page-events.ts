/*
 * Ties a tab's record to the events of its page, from the moment `followPage` is called for it. A
 * navigation runs through the handlers in order: its start wipes the last failure, a commit or a
 * failure updates icon and error, and the end of loading settles whether an error status is shown
 * as one. After a commit the window is sent the new state, once the record is complete. Remembered
 * icons and the last history kept live in closures, one set for each tab, so they go when the tab
 * does.
 */
import { webOrigin } from '../../../lib/browser/addresses.ts';
import type { NavigationCommit, UnsupportedFeature } from '../../../shell/index.ts';
import { fetchImageAsDataUrl } from '../../base/remote-image.ts';
import type { BrowserService } from '../browser-service.ts';
import { dialogLabel } from '../permissions/page-labels.ts';
import type { BrowserTab } from './browser-tab.ts';

const MAX_REMEMBERED_ICONS = 32;
const KEPT_EVERY_MS = 3_000;
/**
 * Typed by `UnsupportedFeature`, so a feature added there does not compile until it has a message
 * here.
 */
const UNSUPPORTED: Readonly<Record<UnsupportedFeature, string>> = {
  'screen-sharing': 'This browser cannot share a screen. Open the page in your own browser for that.',
  passkeys: 'This browser has no passkeys. Choose another way to sign in.',
  devices: 'This browser cannot connect to devices. Open the page in your own browser for that.',
  'frame-printing': 'This browser prints whole pages only. Open the page in your own browser for that.',
};

/** Keeps a tab's record, and the window, up with its page. */
export function followPage(browser: BrowserService, tab: BrowserTab): void {
  const { tabId, view } = tab;
  const { navigation } = view;
  const publish = (): void => browser.pageState.publishState(tabId);
  const logError = (message: string, sourceId: string): void =>
    browser.pageState.appendConsoleEntry(tabId, { level: 'error', message, sourceId, lineNumber: 0, frameUrl: null });
  const iconOf = followFavicon(browser, tab);

  view.onChanged(publish);
  view.onConsole((message) => browser.pageState.appendConsoleEntry(tabId, message));
  view.onTargetUrl((url) => browser.status.onTargetUrlReport(tabId, url));
  view.setWindowOpenHandler((request) => browser.windowOpening.answer(tab, request));
  view.onUnsupported((feature) => {
    // A page behind others stays quiet, since a toast about something out of sight would only
    // puzzle.
    if (browser.views.isPageOnScreen(tabId)) browser.send('app:toast', { message: UNSUPPORTED[feature], type: 'info' });
  });
  // A clean exit is logged like the rest but leaves no load error on the tab.
  view.onGone(({ reason, exitCode }) => {
    if (reason !== 'clean-exit')
      browser.navigation.setTabLoadError(tab, { kind: 'crashed', code: exitCode, description: reason });
    logError(`Browser renderer stopped: ${reason} (exit ${exitCode})`, navigation.url);
  });

  navigation.onRequest((request) => {
    const { url, frame, isRedirect } = request;
    const isRefused = frame === view.mainFrame && !isRedirect && !browser.navigation.isAllowedTabNavigation(tab, url);
    // The offer stands first so that it is made even for a refused address. The other way round,
    // `||` would skip it, and a `mailto:` link that is refused would never reach the user as a
    // question.
    if (browser.permissions.offerExternalNavigation(tab, url, frame.url) || isRefused) request.preventDefault();
  });
  navigation.onStarted(() => (tab.navigationFailure = null));
  navigation.onCommitted((commit) => {
    // Looked up before the state goes out, so the icon of the last site is not shown beside the
    // new address.
    tab.favicon = iconOf(commit.url);
    noteCommit(browser, tab, commit);
    publish();
  });
  navigation.onFailed(({ url, code, description }) => {
    tab.favicon = iconOf(url);
    // Stays on the record until the next start, so a commit that comes in between does not take
    // the error away.
    tab.navigationFailure = { kind: 'network', code, description };
    browser.navigation.setTabLoadError(tab, tab.navigationFailure);
    logError(`Navigation failed (${code}): ${description}`, url);
  });
  navigation.onDocumentReady(() => browser.configuration.applyPageStyles(tab));
  navigation.onLoaded(() => void browser.navigation.resolveLoadOutcome(tab));
  void labelDialogs(browser, tab);
  keepHistory(browser, tab);
}

/**
 * A crash then takes little of where the person was and what they had typed. That goes for tabs behind others too: a page tells what was
 * typed a moment later, and by then the person may have left it.
 */
function keepHistory({ tabs, history }: BrowserService, tab: BrowserTab): void {
  const now = (): string => JSON.stringify(tab.view.navigation.history);
  let kept = '';
  // Stops by itself on the first tick after the tab has closed, so nobody has to clear it. `unref`
  // keeps it from holding the process open.
  const keeper = setInterval(() => {
    if (!tabs.holds(tab)) return clearInterval(keeper);
    // Compares the serialised history, so an unchanged page costs no capture. The first tick
    // always captures, as `kept` starts out empty.
    if (now() === kept) return;
    kept = now();
    history.capture(tab);
  }, KEPT_EVERY_MS).unref();
}

/** Again whenever the tab is shown, since its conversation may have another title by then. */
export async function labelDialogs({ environment }: BrowserService, tab: BrowserTab): Promise<void> {
  tab.view.dialogs.label = await dialogLabel(environment, tab);
}

/**
 * An error status is only noted here: a 404 sets `navigationFailure` but leaves `loadError` alone,
 * since the page may have content of its own, which is known after loading. A 200 sets null and
 * clears the error at once.
 */
function noteCommit(browser: BrowserService, tab: BrowserTab, { status, statusText }: NavigationCommit): void {
  if (tab.navigationFailure?.kind !== 'network')
    tab.navigationFailure =
      status >= 400 ? { kind: 'http', code: status, description: statusText || `HTTP ${status}` } : null;
  // A page that takes long to finish would stay hidden behind the last one's error.
  if (!tab.navigationFailure) browser.navigation.setTabLoadError(tab, null);
  // From here on, what `rememberPage` gave out for the page before answers false, and work that
  // waited for that page can drop its result.
  tab.navigationGeneration += 1;
  browser.permissions.dismissWhere((request) => request.tabId === tab.tabId);
  void browser.marks.refreshTabMark(tab);
}

/** Answers what finds the icon that the tab already has for an address. */
function followFavicon(browser: BrowserService, tab: BrowserTab): (url: string) => string | null {
  const { view } = tab;
  const byOrigin = new Map<string | null, string>();
  const load = async (address: string): Promise<void> => {
    // Read before the fetch, because the tab may be on another site when the icon arrives.
    const origin = webOrigin(view.navigation.url);
    const icon = await fetchImageAsDataUrl(address);
    if (!icon) return;
    // A `Map` lists its keys in the order they were added, so the first one is the oldest.
    const [oldest = null] = byOrigin.keys();
    if (byOrigin.size === MAX_REMEMBERED_ICONS) byOrigin.delete(oldest);
    if (origin) byOrigin.set(origin, icon);
    // The icon has been remembered for its origin by now, even if the tab has moved on; it is only
    // shown while the tab is still there.
    if (!browser.tabs.holds(tab) || webOrigin(view.navigation.url) !== origin || tab.favicon === icon) return;
    tab.favicon = icon;
    browser.pageState.publishState(tab.tabId);
  };
  view.onFavicon((address) => void load(address));
  return (url) => byOrigin.get(webOrigin(url)) ?? null;
}
