/*
 * Builds the browser service on a fake shell, with storage on disk, and serves its channels so
 * that tests can call them as the window's page would. A call goes from `invoke` through the
 * shell's IPC to the browser, and the views it creates can be inspected as fakes. The browser
 * closes by itself when the test finishes, so the function has to be called from within a running
 * test.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { onTestFinished } from 'vitest';
import type { BrowserPageOwner } from '../../src/lib/types/browser/browser.ts';
import { WordList } from '../../src/lib/spelling/word-list.ts';
import { FakeShell } from '../../src/shell/fake.ts';
import { FakeView } from '../../src/shell/web/fake-view.ts';
import { processExists } from '../../src/main/base/process-exists.ts';
import { TrustedIpcMain } from '../../src/main/ipc/trusted-ipc-main.ts';
import { StorageEngine } from '../../src/main/storage/storage-engine.ts';
import { BrowserService } from '../../src/main/browser/browser-service.ts';
import { serveChromeChannels } from '../../src/main/browser/channels/chrome-channels.ts';
import { serveDesignChannels } from '../../src/main/browser/channels/design-channels.ts';
import { serveJarChannels } from '../../src/main/browser/channels/jar-channels.ts';
import { serveTabChannels } from '../../src/main/browser/channels/tab-channels.ts';
import { BrowserLibrary, registerGlobalBrowserIpcHandlers } from '../../src/main/browser/library/browser-library.ts';

export const BOUNDS = { x: 200, y: 80, width: 800, height: 600 };

/** A browser on the shell in memory, for tests. Another one on the same `root` is the app after a restart, or a second instance. */
export async function startTestBrowser(root = temporaryRoot()) {
  const shell = new FakeShell();
  await shell.app.start();
  const window = shell.windows.create({ url: 'file:///app/pages/index.html', width: 1200, height: 800 });
  const profilesFolder = join(root, 'Partitions');
  const web = await shell.openWeb({ folder: profilesFolder, dialogs: shell.dialogs });
  // Gets both the URLs opened with the system and the paths shown in a folder, in the order of the
  // calls.
  const openedWithSystem: string[] = [];
  const storage = new StorageEngine({ root });
  const library = new BrowserLibrary(storage);
  const browser = new BrowserService({
    web,
    profilesFolder,
    mainWindow: () => window,
    storage,
    library,
    dialogs: shell.dialogs,
    downloadsFolder: join(root, 'Downloads'),
    showInFolder: async (path) => openedWithSystem.push(path),
    encryption: {
      isAvailable: async () => true,
      // Stands in for encryption by turning the bytes around, so 'key' is stored as 'yek' and
      // differs from the plain text. Bytes are reversed, not characters, so text beyond ASCII
      // survives the way back too.
      encrypt: async (text) => Buffer.from(text).reverse(),
      decrypt: async (bytes) => ({ text: Buffer.from(bytes).reverse().toString() }),
    },
    projects: { getProject: async (name) => ({ name }) },
    threads: { getThread: async (_, title) => ({ title }) },
    openWithSystem: async (url) => openedWithSystem.push(url),
    spelling: new WordList(async () => 'ten\ntests\nthe'),
    isInstanceAlive: processExists,
  });
  // Registered before hydrating, so that the browser is closed even if that fails. Vitest runs
  // these callbacks in reverse, so a temporary root, registered earlier as the default argument,
  // is deleted after the close.
  onTestFinished(() => browser.lifecycle.close());
  await browser.lifecycle.hydrate();
  const ipc = new TrustedIpcMain(shell.ipc, { assertTrustedSender: () => {} });
  serveTabChannels(ipc, browser);
  serveJarChannels(ipc, browser);
  serveChromeChannels(ipc, browser);
  serveDesignChannels(ipc, browser);
  registerGlobalBrowserIpcHandlers(ipc, library);
  const { invoke } = window.contents.page;

  // Throws for a view of another class, so callers get the fake's own members without a cast.
  function viewOf(tabId: string): FakeView {
    const { view } = browser.tabs.requireTab(tabId);
    if (view instanceof FakeView) return view;
    throw new Error('The view is not one in memory');
  }

  /** As the window's page does; settles when the tab has loaded. */
  async function show(tabId: string, url: string | null, owner: Partial<BrowserPageOwner> = {}): Promise<FakeView> {
    // Each part has its own default: `{ threadId: 'returns' }` gives the thread 'returns' in the
    // project 'shop', without a box.
    const { projectId = 'shop', threadId = 'checkout', boxId } = owner;
    await invoke('browser:show', tabId, projectId, threadId, url, BOUNDS, boxId);
    // The invoke may settle before the navigation it began, so that is awaited as well. One more
    // turn of the event loop lets callbacks already queued run before the view is handed out.
    await browser.navigation.pendingStart(browser.tabs.requireTab(tabId));
    await nextTurn();
    return viewOf(tabId);
  }

  /** The arguments of each event of one channel that the window's page has got. */
  const sent = (channel: string): (readonly unknown[])[] =>
    window.contents.received.filter((event) => event.channel === channel).map(({ args }) => args);

  return { root, shell, window, web, browser, ipc, invoke, show, viewOf, sent, openedWithSystem };
}

/**
 * Only a root made here is deleted at the end. A caller that passes its own keeps charge of it.
 */
function temporaryRoot(): string {
  const root = mkdtempSync(join(tmpdir(), 'reroruv-browser-'));
  onTestFinished(() => rmSync(root, { recursive: true, force: true }));
  return root;
}
