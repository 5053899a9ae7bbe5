/*
 * Writes a small Chrome extension to disk and installs the native program that it sends messages
 * to. The extension's worker adds what it hears to a tally in chrome.storage.local, and its
 * options page draws that tally anew on each change of the storage. A click in the context menu
 * sets off the cookies, the native message, the notification, the side panel and the window one
 * after another. The two functions are separate because the native program's manifest has to name
 * the extension's id.
 */
import { chmodSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { nativeHostSearchDirectories } from '../../src/main/extensions/native-messaging/host-manifests.ts';

/**
 * The worker's call, the manifest's file name and the name inside it must agree, as the browser
 * looks a native program up by this name.
 */
const HOST = 'com.example.echo';

/** Uses every interface that the app supplies, and counts what it hears. Its button opens its options page, which has the counts as its title. */
const FILES = {
  'manifest.json': JSON.stringify({
    manifest_version: 3,
    name: 'Counter',
    version: '1',
    permissions: [
      'contextMenus',
      'cookies',
      'downloads',
      'nativeMessaging',
      'notifications',
      'sidePanel',
      'storage',
      'tabs',
      'webNavigation',
      'webRequest',
    ],
    host_permissions: ['http://127.0.0.1/*'],
    content_scripts: [{ matches: ['http://127.0.0.1/*'], js: ['content.js'] }],
    background: { service_worker: 'worker.js' },
    options_ui: { page: 'options.html' },
    side_panel: { default_path: 'panel.html' },
    action: {},
  }),
  'content.js': `document.title += ' +'`,
  'worker.js': `
    let last = Promise.resolve();
    const count = (what) => (last = last.then(async () => {
      const { heard = {} } = await chrome.storage.local.get('heard');
      await chrome.storage.local.set({ heard: { ...heard, [what]: (heard[what] ?? 0) + 1 } });
    }));
    const isDocs = ({ url }) => url.endsWith('/docs');
    chrome.runtime.onInstalled.addListener(({ reason }) => {
      count(reason);
      chrome.contextMenus.create({ id: 'use', title: 'Use everything', contexts: ['all'] });
      chrome.action.setBadgeText({ text: 'new' });
    });
    chrome.runtime.onStartup.addListener(() => count('startup'));
    chrome.webNavigation.onCommitted.addListener((details) => isDocs(details) && count('navigation'));
    chrome.webRequest.onCompleted.addListener((details) => isDocs(details) && count('request'), { urls: ['http://127.0.0.1/*'], types: ['main_frame'] });
    chrome.tabs.onUpdated.addListener((id, { status }, tab) => status === 'complete' && isDocs(tab) && count('tab'));
    chrome.downloads.onCreated.addListener(() => count('download'));
    chrome.sidePanel.onOpened.addListener(() => count('panel'));
    chrome.action.onClicked.addListener(() => chrome.tabs.create({ url: 'options.html' }));
    chrome.contextMenus.onClicked.addListener(async (info, tab) => {
      count('menu');
      const cookies = await chrome.cookies.getAll({ url: tab.url });
      count('cookie ' + cookies.map(({ name }) => name));
      count('host ' + (await chrome.runtime.sendNativeMessage('${HOST}', 'hello')));
      await chrome.notifications.create('done', { type: 'basic', title: 'Done', message: '', iconUrl: '' });
      await chrome.sidePanel.open({ tabId: tab.id });
      await chrome.windows.create({ url: 'window.html', type: 'popup' });
    });`,
  'options.html': '<!doctype html><script src="options.js"></script>',
  'options.js': `
    const show = async () => {
      const { heard = {} } = await chrome.storage.local.get('heard');
      document.title = Object.entries(heard).sort().map((entry) => entry.join(' ')).join(', ') || 'nothing';
    };
    chrome.storage.onChanged.addListener(show);
    show();`,
  'panel.html': '<!doctype html><title>Panel</title>',
  'window.html': '<!doctype html><title>Window</title>',
};

/**
 * The folder has to exist already. In the worker, each count waits for the one before it: two
 * events at once would otherwise read the same number and one would be lost. After an install and
 * one click in the menu, the title can read "cookie a 1, host hello 1, install 1, menu 1".
 */
export function writeCountingExtension(folder: string): string {
  for (const [name, text] of Object.entries(FILES)) writeFileSync(join(folder, name), text);
  return folder;
}

/** The program that it talks to, as its maker would install it: it sends every message back. */
export function installEcho(home: string, extensionId: string): void {
  // The first is the app's own.
  const [, folder = ''] = nativeHostSearchDirectories({ platform: process.platform, home, userData: home });
  // Makes missing parents too, and accepts a folder that is there already.
  mkdirSync(folder, { recursive: true });
  const path = join(folder, 'echo.js');
  // Native messages carry their length in front, so bytes that are copied unchanged are a valid
  // answer already and nothing has to be parsed. The first line names the running Node by its full
  // path, so none has to be on the PATH.
  writeFileSync(path, `#!${process.execPath}\nprocess.stdin.pipe(process.stdout);`);
  // The browser runs the file itself, and a newly written file is not executable.
  chmodSync(path, 0o755);
  // The browser compares whole origins, with the slash at the end, so just this extension may
  // connect.
  const allowed = [`chrome-extension://${extensionId}/`];
  writeFileSync(
    join(folder, `${HOST}.json`),
    JSON.stringify({ name: HOST, type: 'stdio', path, allowed_origins: allowed }),
  );
}
