/*
 * Builds the menu entries for one browser tab from a snapshot: the tab's state, the open developer
 * tools and the key bindings are read when the function is called. Zooming and the developer tools
 * go through `running` as shortcut actions, while finding, saving and printing do their own work.
 * Both kinds end in `entry`, so they share one disabled flag and one way of reporting failures.
 */
import type { BrowserShortcutAction } from '../../lib/browser/shortcuts.ts';
import type { BrowserPageAction } from '../../lib/types/browser/browser.ts';
import { showKeys } from '../state/shortcuts.ts';
import type { Workspace } from '../state/workspace.ts';
import type { MenuEntry } from '../ui/menu.tsx';
import { browserNewsOf } from './browser-news.ts';
import { browserKeys } from './keymap.ts';

/** What a browser's "More" offers for the page at the front. */
export function pageEntries(workspace: Workspace, tabId = ''): MenuEntry[] {
  const { api, notices, settings } = workspace;
  const { platform } = api.windowInfo;
  const news = browserNewsOf(workspace);
  // One flag serves the whole menu: a tab with no recorded state gets its entries greyed out, not
  // left out.
  const disabled = !news.states.get().has(tabId);
  // Keys configured under the binding's id win over the built-in ones. Without a binding for this
  // platform there is no hint, but the entry still works.
  const keysFor = (action: BrowserShortcutAction | undefined): string | undefined => {
    const bound = browserKeys(platform).find((each) => each.action === action);
    return bound && showKeys(settings.config.get()?.keybindings?.[bound.id] ?? bound.keys, platform);
  };
  const entry = (label: string, action: BrowserShortcutAction | undefined, work: () => unknown): MenuEntry => ({
    label,
    disabled,
    keys: keysFor(action),
    // The async wrapper turns a synchronous throw into a rejection, so `attempt` meets failures of
    // both kinds of work in the same form.
    run: () => void notices.attempt(async () => await work()),
  });
  const running = (label: string, action: BrowserPageAction): MenuEntry =>
    entry(label, action, () => api.invoke('browser:runShortcut', tabId, action));
  return [
    { ...running('Zoom in', 'zoomIn'), apart: true },
    running('Zoom out', 'zoomOut'),
    running('Actual size', 'zoomReset'),
    { ...entry('Find in the page', 'find', () => news.wantFind(tabId)), apart: true },
    entry('Save the page…', 'savePage', () => api.invoke('browser:savePage', tabId)),
    entry('Print to a file…', undefined, () => api.invoke('browser:printPage', tabId)),
    {
      ...running(news.inspected.get().has(tabId) ? 'Close the developer tools' : 'Developer tools', 'toggleDevTools'),
      apart: true,
    },
  ];
}
