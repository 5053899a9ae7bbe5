/*
 * Connects the browser to the rest of the app in two steps. startBrowser builds the service from
 * parts of the core, loads what was stored, and then hooks it to settings, deleted threads, the
 * window and quitting. serveBrowser takes that service and opens its channels, so it has to come
 * second.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { WordList } from '../../lib/spelling/word-list.ts';
import type { Core } from '../core/core.ts';
import { BrowserService } from './browser-service.ts';
import { serveChromeChannels } from './channels/chrome-channels.ts';
import { serveDesignChannels } from './channels/design-channels.ts';
import { serveJarChannels } from './channels/jar-channels.ts';
import { servePageChannels } from './channels/page-channels.ts';
import { serveTabChannels } from './channels/tab-channels.ts';
import type { BrowserLibrary } from './library/browser-library.ts';

/** Makes the service and adds its further units, one line each. No jar's process starts before its first page. */
export async function startBrowser(
  core: Core,
  profilesFolder: string,
  library: BrowserLibrary,
): Promise<BrowserService> {
  const { shell, hooks, storage } = core;
  const browser = new BrowserService({
    web: await shell.openWeb({ folder: profilesFolder, dialogs: shell.dialogs }),
    profilesFolder,
    mainWindow: core.mainWindow,
    storage,
    encryption: core.keyring,
    projects: core.projectManager,
    threads: core.threadManager,
    openWithSystem: (url) => core.external.open(url),
    showInFolder: (path) => core.external.showInFolder(path),
    library,
    dialogs: shell.dialogs,
    spelling: new WordList(() => readFile(join(shell.app.paths.pages, 'words.txt'), 'utf8')),
    isInstanceAlive: (pid) => core.instances.isRunOwnerAlive(pid),
  });
  // Both run side by side and must end before the hooks below are added; if either fails, so does
  // the start.
  await Promise.all([browser.lifecycle.hydrate(), library.readBoxes()]);
  // Applies the settings as they stand, since the hook below tells only of later changes.
  browser.configuration.follow(await storage.getConfig());
  hooks.settingsChanged.add((config) => browser.configuration.follow(config));
  hooks.threadDeleted.add((projectId, threadId) => browser.agentTabs.releaseThread(projectId, threadId));
  hooks.windowReleased.add(() => browser.lifecycle.release());
  // Asked anew each time, so the list holds the downloads running at that moment.
  core.work.add(() =>
    browser.downloads.inFlight().map(({ fileName }) => ({ kind: 'download', name: fileName, endsWith: 'app' })),
  );
  const { state } = core.chatEngine;
  // The earlier function is kept before it is replaced. Read inside the new one, it would be the
  // new one itself and call itself without end.
  const { openPages: windowPages } = state;
  state.openPages = () => [
    ...(windowPages?.() ?? []),
    ...browser.tabs.all().map(({ view }) => ({
      // Asks the view whenever it is called, while title and address are those of the moment the
      // list was made.
      isDestroyed: () => view.isDestroyed(),
      pid: view.getProcessId(),
      kind: 'browser' as const,
      title: view.navigation.title,
      url: view.navigation.url,
    })),
  ];
  core.onQuit('services', 'browser', () => browser.lifecycle.close());
  return browser;
}

/** From here on pages can be opened. */
export function serveBrowser(
  { ipc, claimWindowKeys, projectManager, threadManager }: Core,
  browser: BrowserService,
): void {
  serveTabChannels(ipc, browser);
  serveJarChannels(ipc, browser);
  serveChromeChannels(ipc, browser);
  // Serving the page channels also yields the pop-ups, which the service holds from here on.
  browser.popups = servePageChannels(ipc, browser, claimWindowKeys);
  serveDesignChannels(ipc, browser);
  ipc.handle('browser:ensureScope', async () => {
    await projectManager.ensureGlobalBrowserSpace();
    await threadManager.ensureGlobalBrowserThread();
  });
}
