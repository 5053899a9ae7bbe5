/*
 * Waits for a tab's load to settle, then reports its address, title and any error from the tab's
 * own state. reloadPage starts a reload and leaves the waiting to loadOutcome.
 */
import { withTimeout } from '../../../lib/async/timing.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import type { BrowserTab } from '../tabs/browser-tab.ts';

const LOAD_PATIENCE_MS = 15_000;

/** Waits for a load as long as is worth it, and says what it has come to. */
export async function loadOutcome(tab: BrowserTab, loading: Promise<unknown>): Promise<UnknownRecord> {
  const { navigation, dialogs } = tab.view;
  const asked = Promise.withResolvers<unknown>();
  const stop = dialogs.onOpened(asked.resolve);
  // The wait ends with the load, a dialog or 15 s, whichever comes first. A rejection is swallowed
  // because the outcome is read from the tab below.
  if (!dialogs.open) await withTimeout(Promise.race([loading, asked.promise]), LOAD_PATIENCE_MS, '').catch(() => {});
  stop();
  const { url, title, isLoading } = navigation;
  const loadError = tab.loadError ?? tab.navigationFailure;
  return { url, title, ...(isLoading && { loading: true }), ...(loadError && { loadError }) };
}

export function reloadPage(tab: BrowserTab): Promise<UnknownRecord> {
  const { navigation } = tab.view;
  const ended = Promise.withResolvers<unknown>();
  // Subscribed before the reload starts, so that a quick end is not missed.
  const stops = [navigation.onLoaded(() => ended.resolve(null)), navigation.onFailed(ended.resolve)];
  navigation.reload();
  return loadOutcome(tab, ended.promise).finally(() => stops.forEach((stop) => stop()));
}
