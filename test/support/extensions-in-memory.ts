import { onTestFinished } from 'vitest';
import { BrowserExtensionService } from '../../src/main/extensions/extension-service.ts';
import { WebStore } from '../../src/main/extensions/packages/web-store.ts';
import { startTestBrowser } from './browser-in-memory.ts';

/** The extensions of a browser on the shell in memory, in which none can run. Without an address there is no store. */
export async function startTestExtensions(storeUrl = 'http://127.0.0.1:9') {
  const test = await startTestBrowser();
  const { browser, root } = test;
  const extensions = new BrowserExtensionService({
    configRoot: root,
    storage: browser.environment.storage,
    browser,
    store: new WebStore(async () => '156.0.0.0', `${storeUrl}/`),
    notifications: undefined,
    nativeHosts: { platform: 'linux', home: root, userData: root },
  });
  onTestFinished(() => extensions.dispose());
  await extensions.ready;
  return { ...test, extensions };
}
