/*
 * Runs the compatibility code in a real headless browser: a small extension is written to disk,
 * copied the way the app does it, loaded, and watched through DevTools sessions. The tests play
 * the part of the app: they hand commands to the bridge page, read its news, and look into the
 * worker or a page to see what the extension itself noticed. Reading the news empties it, so the
 * order of the steps matters. The last test needs no browser and checks the download filters
 * alone.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { WebSite } from '../../../../test/support/web-site.ts';
import { downloadFits } from '../../../lib/extensions/download-filters.ts';
import type { SiteRules } from '../../../lib/extensions/site-rules.ts';
import type { BridgeCommand, BridgeNews } from '../../../lib/extensions/wire.ts';
import { findBrowser } from '../../../shell/chromium/browser-program.ts';
import { BrowserProcess } from '../../../shell/chromium/browser-process.ts';
import type { TargetInfo } from '../../../shell/chromium/devtools-protocol.ts';
import type { DevToolsSession } from '../../../shell/chromium/devtools-connection.ts';
import { compatibilityCode } from '../compatibility-code.ts';
import { COMPAT_BRIDGE_PAGE_FILE_NAME } from '../copy/compatibility.ts';
import { stripInstalledManifestPermissions } from '../copy/manifest.ts';
import { applySiteRulesToManifest } from '../copy/site-rules.ts';
import { buildExtensionCopy } from '../installation/build-copy.ts';

/**
 * The worker that runs unless a test brings its own. Its listeners are added while the script
 * first runs, because a worker that is started for an event gets it only if the listener is there
 * by then. The heard list lives in the worker's memory and is empty again after each start. The
 * helper at the end turns a rejected promise into its message.
 */
const WORKER = `
const heard = [];
const hear = (name) => (...args) => heard.push([name, ...args]);
chrome.runtime.onInstalled.addListener((details) => {
  hear('installed')(details);
  chrome.contextMenus.create({ id: 7, title: 'Look up', contexts: ['selection'] });
});
chrome.runtime.onStartup.addListener(hear('startup'));
chrome.runtime.onConnect.addListener(hear('connect'));
chrome.contextMenus.onClicked.addListener((info) => hear('menu')(info.menuItemId));
chrome.notifications.onClicked.addListener(hear('notification'));
chrome.downloads.onCreated.addListener(({ id }) => hear('download')(id));
chrome.webNavigation.onCommitted.addListener(({ url }) => hear('navigation')(url), { url: [{ hostSuffix: 'shop.example' }] });
chrome.sidePanel.onOpened.addListener(({ tabId }) => hear('panel')(tabId));
chrome.debugger.onEvent.addListener(hear('debugger'));
const fails = (work) => work.then(() => 'worked', ({ message }) => message);
`;

/** Nobody waits for the answer: the page may go before it comes. */
const begin = (session: DevToolsSession, expression: string): void => session.tell('Runtime.evaluate', { expression });

/**
 * What a test holds of the running extension. The bridge and panel sessions stay the same
 * throughout, while the worker is looked up at each call: ask again after stopping it.
 */
interface Extension {
  bridge: DevToolsSession;
  panel: DevToolsSession;
  /** Opens a page. */
  show(url: string): Promise<DevToolsSession>;
  worker(): Promise<DevToolsSession>;
  stopWorkers(): Promise<void>;
  /**
   * Settles when the worker has carried the command out, so what it heard can be read straight
   * afterwards. Not for answers to a question, which never reach the worker.
   */
  tell(command: BridgeCommand): Promise<unknown>;
  /**
   * Waits until there is something, then takes it all away from the page.
   */
  news(): Promise<BridgeNews>;
}

/**
 * Builds, loads and attaches to one extension. The keys in own are spread last over the manifest,
 * so they replace whole entries: a test that gives permissions gets only those, not the default
 * ones as well.
 */
async function startExtension(own: object = {}, worker = WORKER, rules?: SiteRules): Promise<Extension> {
  const folder = mkdtempSync(join(tmpdir(), 'reroruv-compat-'));
  const source = join(folder, 'source');
  mkdirSync(source);
  const permissions =
    'contextMenus cookies debugger downloads nativeMessaging notifications sidePanel tabs webNavigation';
  writeFileSync(
    join(source, 'manifest.json'),
    JSON.stringify({
      manifest_version: 3,
      name: 'All',
      version: '1',
      permissions: permissions.split(' '),
      action: {},
      side_panel: { default_path: 'panel.html' },
      background: { service_worker: 'worker.js' },
      ...own,
    }),
  );
  writeFileSync(join(source, 'worker.js'), worker);
  writeFileSync(join(source, 'added.js'), `document.title += ' +'`);
  writeFileSync(join(source, 'panel.html'), '<!doctype html><script src="panel.js"></script>');
  writeFileSync(
    join(source, 'panel.js'),
    `chrome.sidePanel.onOpened.addListener(({ tabId }) => (document.title = tabId))`,
  );
  const copy = join(folder, 'copy');
  const request = { destinationDir: copy, crxPath: null, folderPath: source, expectedId: null };
  const { id } = await buildExtensionCopy({ ...request, compatibility: await compatibilityCode() }, () => {});
  if (rules) await applySiteRulesToManifest(copy, rules);
  // This and the site rules work on the copy's folder, so both have to be done before the browser
  // loads it.
  await stripInstalledManifestPermissions(copy);

  const browser = new BrowserProcess({
    program: findBrowser(undefined, undefined, process.env['PATH']),
    profile: join(folder, 'profile'),
    flags: ['--headless=new'],
  });
  // Registered before the first command is sent, so a start that fails halfway is cleaned up too.
  // The folder holds the browser's profile, so the process has to end before it is removed.
  onTestFinished(async () => {
    browser.kill();
    await browser.ended;
    rmSync(folder, { recursive: true, force: true, maxRetries: 3 });
  });
  // Without a session id, a command goes to the browser itself and not to a page.
  const send = <Answer>(method: string, params: object): Promise<Answer> =>
    browser.connection.send(method, params, undefined) as Promise<Answer>;
  await send('Extensions.loadUnpacked', { path: copy });
  const open = (url: string) => send<{ targetId: string }>('Target.createTarget', { url });
  // With flatten, the session shares the one connection and its messages are told apart by the
  // session id.
  const attachTo = async (targetId: string): Promise<string> =>
    (await send<{ sessionId: string }>('Target.attachToTarget', { targetId, flatten: true })).sessionId;
  const attach = async (targetId: string): Promise<DevToolsSession> =>
    browser.connection.session(await attachTo(targetId));
  // A page without a window needs one that has one.
  await send('Target.createTarget', { url: 'about:blank' });
  const url = `chrome-extension://${id}/${COMPAT_BRIDGE_PAGE_FILE_NAME}`;
  const { targetId } = await send<{ targetId: string }>('Target.createTarget', { url, hidden: true, background: true });
  const bridge = await attach(targetId);
  // The page defines its functions near the end of its script, so once this one is there the rest
  // has been set up.
  await expect.poll(() => bridge.evaluate('typeof __tdlBridgeNext')).toBe('function');
  const { targetId: panelId } = await send<{ targetId: string }>('Target.createTarget', {
    url: `chrome-extension://${id}/panel.html`,
  });
  return {
    bridge,
    show: async (url) => attach((await open(url)).targetId),
    panel: await attach(panelId),
    async worker() {
      const { targetInfos } = await send<{ targetInfos: TargetInfo[] }>('Target.getTargets', {});
      // The extension's id in the address tells its worker from any other service worker.
      const worker = targetInfos.find(
        ({ type, url: address }) => type === 'service_worker' && address.includes(id ?? ''),
      );
      return attach(worker?.targetId ?? '');
    },
    async stopWorkers() {
      // A second session on the bridge page, so the one that the tests evaluate in is left alone.
      const sessionId = await attachTo(targetId);
      await browser.connection.send('ServiceWorker.enable', {}, sessionId);
      await browser.connection.send('ServiceWorker.stopAllWorkers', {}, sessionId);
    },
    tell: (command) => bridge.evaluate(`__tdlBridgeRequest(${JSON.stringify(command)})`),
    news: async () => JSON.parse(String(await bridge.evaluate('__tdlBridgeNext()'))) as BridgeNews,
  };
}

// One browser serves the whole walk. Each step counts on the earlier ones having emptied the heard
// list and the news.
test('an extension finds the interfaces that the app answers for, and hears of everything once', async () => {
  const { worker: findWorker, stopWorkers, tell, news, bridge, panel } = await startExtension();
  // Sent by hand instead of through the page's own begin function, so the test sets the details
  // and knows when the worker has them.
  await tell({ kind: 'installed', details: { reason: 'install' } });
  await tell({ kind: 'startup' });
  const worker = await findWorker();
  // Splicing empties the list as it is read, so each call gives only what came since the last one.
  const heard = async (): Promise<unknown> =>
    JSON.parse(String(await worker.evaluate('JSON.stringify(heard.splice(0))')));
  expect(await heard()).toEqual([['installed', { reason: 'install' }], ['startup']]);
  // The item made on installation crosses from the worker to the bridge in its own time, hence the
  // poll. A mailbox that a poll reads too early is no loss, as each one carries the whole state.
  // The panel's path comes from the manifest.
  await expect
    .poll(async () => (await news()).mailbox)
    .toMatchObject({
      menus: [{ id: '7', rawId: 7, title: 'Look up' }],
      sidePanel: { options: [{ path: 'panel.html' }] },
    });

  await tell({ kind: 'menu-click', info: { menuItemId: 7 }, tab: {} });
  await tell({ kind: 'notification-click', id: 'n' });
  await tell({ kind: 'downloads', name: 'onCreated', args: [{ id: 3, url: 'https://shop.example/a' }] });
  // Both addresses are told, but the worker's listener filters by the host suffix shop.example, so
  // only the first is heard.
  for (const url of ['https://shop.example/', 'https://other.example/'])
    await tell({ kind: 'web-navigation', name: 'onCommitted', details: { url } });
  await tell({ kind: 'side-panel-opened', tabId: 5 });
  expect(await heard()).toEqual([
    ['menu', 7],
    ['notification', 'n'],
    ['download', 3],
    ['navigation', 'https://shop.example/'],
    ['panel', 5],
  ]);
  // The panel page has a listener of its own, and the bridge waits only for the worker, so the
  // title may change a little later.
  await expect.poll(() => panel.evaluate('document.title')).toBe('5');

  begin(worker, `chrome.action.setBadgeText({ text: '4' }), chrome.notifications.create('n', { title: 'Done' })`);
  // They come together or one after the other.
  for (let shown = ''; !/"badgeText":"4".*"title":"Done"/s.test(shown);) shown += JSON.stringify(await news());

  // The app is told a tab and not a window: the bridge looks up the active tab of that window,
  // whose id the test cannot foresee.
  begin(worker, `chrome.windows.getAll().then(([{ id }]) => chrome.windows.update(id, { focused: true }))`);
  await expect
    .poll(async () => (await news()).mailbox)
    .toMatchObject({ actionPopups: [{ kind: 'focus-window', tabId: expect.any(Number) as number }] });

  // Not awaited yet, since it settles only after the test has answered the request that shows up
  // in the news.
  const cookies = worker.evaluate(`chrome.cookies.getAll({ domain: 'shop.example' }).then(JSON.stringify)`);
  const asked = (await news()).cookies?.[0] as { requestId: number };
  expect(asked).toMatchObject({ filter: { domain: 'shop.example' } });
  // Answers go in through the receive function. They end at the bridge page and never reach the
  // worker, so a call that waits for the worker would not settle.
  await bridge.evaluate(
    `__tdlBridgeReceive({ kind: 'cookies-result', requestId: ${asked.requestId}, cookies: [{ name: 'a' }] })`,
  );
  expect(await cookies).toBe('[{"name":"a"}]');

  // The message is posted before the app has given the port an id. It has to be held back and come
  // out as a post for port p once the connection is answered.
  begin(
    worker,
    `
    globalThis.port = chrome.runtime.connectNative('com.host');
    port.onMessage.addListener(hear('native'));
    port.onDisconnect.addListener(() => hear('ended')(chrome.runtime.lastError?.message));
    port.postMessage('hello')`,
  );
  const connect = (await news()).native?.[0] as { requestId: number };
  const deliver = (command: BridgeCommand) => bridge.evaluate(`__tdlBridgeReceive(${JSON.stringify(command)})`);
  await deliver({ kind: 'native-connect-result', requestId: connect.requestId, portId: 'p', error: null });
  expect((await news()).native).toMatchObject([{ op: 'post', portId: 'p', message: 'hello' }]);
  await deliver({ kind: 'native-message', portId: 'p', message: 1 });
  await deliver({ kind: 'native-disconnect', portId: 'p', error: 'locked' });
  // The error given with the disconnect is read from lastError while the onDisconnect listener
  // runs.
  await expect.poll(() => worker.evaluate('JSON.stringify(heard)')).toBe('[["native",1],["ended","locked"]]');

  begin(panel, `chrome.runtime.connectNative('com.host').postMessage('hi')`);
  const fromPage = (await news()).native?.[0] as { requestId: number };
  await deliver({ kind: 'native-connect-result', requestId: fromPage.requestId, portId: 'q', error: null });
  expect((await news()).native).toMatchObject([{ op: 'post', portId: 'q' }]);
  // Nothing calls disconnect here: leaving the page has to end its port by itself.
  begin(panel, `location.href = 'about:blank'`);
  expect((await news()).native).toMatchObject([{ op: 'disconnect', portId: 'q' }]);

  // The extension declares debugger, so the interface must exist for the listener that the worker
  // adds at its start, yet a call on it is refused.
  expect(await worker.evaluate(`fails(chrome.debugger.attach({}, '1.3'))`)).toBe(
    'chrome.debugger is not available in this browser',
  );
  expect(await worker.evaluate(`chrome.permissions.contains({ permissions: ['cookies'] })`)).toBe(false);
  expect(await worker.evaluate(`chrome.permissions.contains({ permissions: ['tabs'] })`)).toBe(true);
  // Not declared, so nothing is put in its place.
  expect(await worker.evaluate('typeof chrome.history')).toBe('undefined');

  // The click has to start the stopped worker and be heard exactly once. The list holds nothing
  // else because its memory began anew.
  await stopWorkers();
  await tell({ kind: 'menu-click', info: { menuItemId: 7 }, tab: {} });
  expect(await (await findWorker()).evaluate('JSON.stringify(heard)')).toBe('[["menu",7]]');
});

test('the scripts that an extension adds while it runs stay off the sites that the user keeps it off', async () => {
  using site = await WebSite.serve({ '/': '<title>Page</title>' });
  const manifest = { permissions: ['scripting', 'tabs'], host_permissions: ['<all_urls>'] };
  const worker = `
    const added = chrome.scripting.registerContentScripts([{ id: 'a', matches: ['<all_urls>'], js: ['added.js'] }]);
    const mark = async (host) => {
      const [{ id }] = (await chrome.tabs.query({})).filter(({ url }) => url.includes(host));
      return chrome.scripting.executeScript({ target: { tabId: id }, func: () => document.title }).then(([{ result }]) => result, ({ message }) => message);
    };`;
  const rules = { blockedHosts: ['localhost'], allowedHosts: [] };
  const { worker: findWorker, show } = await startExtension(manifest, worker, rules);
  const running = await findWorker();
  // Waits for the registration, since a page that loaded before it would not get the script.
  await running.evaluate('added');
  const pages = await Promise.all([site.origin, site.otherOrigin].map(show));
  await expect
    .poll(() => Promise.all(pages.map((page) => page.evaluate('document.title'))))
    .toEqual(['Page +', 'Page']);
  // A script run directly in a tab meets the same rule: the permitted host gives its title, the
  // blocked one the app's message.
  expect([await running.evaluate(`mark('127.0.0.1')`), await running.evaluate(`mark('localhost')`)]).toEqual([
    'Page +',
    'The user does not want this extension on that page',
  ]);
});

test('who clears old downloads from the list keeps the new ones', () => {
  const item = { startTime: '2026-05-01T10:00:00.000Z', url: 'https://shop.example/a.zip', totalBytes: 5 };
  // A filter fits only if every one of its keys does.
  const fits = (filter: object) => Object.entries(filter).every(([key, value]) => downloadFits(item, key, value));
  // The item began in May and so not before April, its address ends in zip and not png, and it has
  // no end time that could lie before 2030.
  expect([{ startedBefore: '2026-04-01' }, { urlRegex: 'png$' }, { endedBefore: '2030-01-01' }].map(fits)).toEqual([
    false,
    false,
    false,
  ]);
  // Date.UTC counts months from 0, so 3 is April. The moment is given in milliseconds here, while
  // the item has it as text; a size of 5 is under 6 and equal to 5.
  expect(fits({ startedAfter: Date.UTC(2026, 3), urlRegex: 'zip$', totalBytesLess: 6, totalBytes: 5 })).toBe(true);
});
