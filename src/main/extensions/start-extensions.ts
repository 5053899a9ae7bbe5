/*
 * Builds the extension service at startup and ties it to the browser, downloads, IPC and quitting.
 * The service comes first because everything after it takes it as an argument; the pages follow,
 * since both the jars and the channels need them. The browser reaches extensions through the
 * callbacks set here.
 */
import { homedir } from 'node:os';
import { BrowserExtensionService } from './extension-service.ts';
import { serveExtensionChannels } from './channels/extension-channels.ts';
import { followDownloads } from './requests/download-events.ts';
import { WebStore } from './packages/web-store.ts';
import { ExtensionJars } from './runtime/extension-jars.ts';
import { ExtensionPages } from './runtime/extension-pages.ts';
import { extensionItemsFor } from './runtime/page-menu.ts';
import type { BrowserService } from '../browser/browser-service.ts';
import type { Core } from '../core/core.ts';
import type { NotificationService } from '../notifications/notification-service.ts';

/** What sites of the store are told where the engine does not say its version. */
const FALLBACK_ENGINE_VERSION = '140.0.0.0';

/** Makes the service and what follows the browser for it, one line each. */
export function startExtensions(
  core: Core,
  browser: BrowserService,
  notifications: NotificationService | undefined,
): BrowserExtensionService {
  const { shell, storage, configRoot, ipc } = core;
  // The store gets a function rather than a version, so the engine is asked when the store calls
  // it and startup does not wait.
  const extensions = new BrowserExtensionService({
    configRoot,
    storage,
    browser,
    store: new WebStore(async () => (await shell.app.engineVersion()) ?? FALLBACK_ENGINE_VERSION),
    notifications,
    nativeHosts: { platform: process.platform, home: homedir(), userData: shell.app.paths.profile },
  });
  browser.navigation.isExtensionPageAllowed = (url, jar) => extensions.isExtensionPageAllowed(url, jar);
  // Extensions forget a jar only when it is erased for good.
  browser.hooks.erasingJar.add((jar, forever) => forever && extensions.forgetJar(jar));
  // Updates start once the service is ready, without holding up the return.
  void extensions.ready.then(() => extensions.updates.start());
  const pages = new ExtensionPages(extensions);
  const jars = (extensions.runtime = new ExtensionJars(extensions, pages));
  // The service is disposed of before the programs of the jars are ended.
  core.onQuit('before', 'browser extensions', () => {
    extensions.dispose();
    jars.endPrograms();
  });
  browser.pageMenuItems = (page, facts) => extensionItemsFor(extensions, page, facts);
  followDownloads(extensions);
  serveExtensionChannels(ipc, extensions, pages);
  return extensions;
}
