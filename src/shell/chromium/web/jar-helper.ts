/*
 * Writes a small extension to disk and drives it from outside, by evaluating code in its service
 * worker, to reach Chrome's extension interfaces. Commands go in through `call`; events come back
 * as JSON text through a single DevTools binding and are sorted into three signals. The folder has
 * to be written before the browser loads it, and `attach` has to wait until the worker's script
 * has loaded.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Cookie } from '../../../lib/browser/cookies.ts';
import { Signal } from '../../signal.ts';
import type { WebNavigationEvent } from '../../web/extensions.ts';
import type { DevToolsSession } from '../devtools-connection.ts';

/**
 * `JarProcess` recognises the helper's worker by an address that ends in this name, so the
 * manifest, the written file and that check share the constant.
 */
export const HELPER_WORKER = 'jar-helper.js';
export const HELPER_PAGE = 'blank.html';

/**
 * One shape for two sources: a zoom to 150% arrives as tabId 7 with zoomFactor 1.5 alone, and a
 * tab update carries only the icon or sound fields that changed, as JSON drops undefined ones.
 */
export interface TabChange {
  readonly tabId: number;
  readonly favIconUrl?: string;
  readonly audible?: boolean;
  readonly zoomFactor?: number;
}

export interface CookieChange {
  readonly cookie: Cookie;
  readonly removed: boolean;
}

/** Sound, zoom, icons, cookies and paused downloads are open to extensions only; this one is empty, the shell fills it in. */
export function writeJarHelper(folder: string): void {
  mkdirSync(folder, { recursive: true });
  writeFileSync(
    join(folder, 'manifest.json'),
    JSON.stringify({
      manifest_version: 3,
      name: 'Views',
      version: '1',
      background: { service_worker: HELPER_WORKER },
      permissions: [
        'browsingData',
        'clipboardRead',
        'clipboardWrite',
        'cookies',
        'debugger',
        'downloads',
        'management',
        'scripting',
        'tabs',
        'webNavigation',
      ],
      host_permissions: ['<all_urls>'],
    }),
  );
  writeFileSync(join(folder, HELPER_WORKER), 'chrome.runtime.onInstalled.addListener(() => {});\n');
  writeFileSync(join(folder, HELPER_PAGE), '<!doctype html>\n');
}

/**
 * `report` is the binding that `attach` adds. Partitioned cookies are left out, so `cookieChanged`
 * tells of unpartitioned ones only.
 */
const LISTEN = `
  chrome.tabs.onUpdated.addListener((tabId, { favIconUrl, audible }) => report(JSON.stringify({ tabId, favIconUrl, audible })));
  chrome.tabs.onZoomChange.addListener(({ tabId, newZoomFactor }) => report(JSON.stringify({ tabId, zoomFactor: newZoomFactor })));
  chrome.cookies.onChanged.addListener(({ cookie, removed }) => cookie.partitionKey || report(JSON.stringify({ cookie, removed })));`;

const NAVIGATION_EVENTS = [
  'onBeforeNavigate',
  'onCommitted',
  'onDOMContentLoaded',
  'onCompleted',
  'onErrorOccurred',
  'onCreatedNavigationTarget',
  'onReferenceFragmentUpdated',
  'onTabReplaced',
  'onHistoryStateUpdated',
];

export class JarHelper {
  readonly tabChanged = new Signal<TabChange>();
  readonly cookieChanged = new Signal<CookieChange>();
  readonly navigation = new Signal<WebNavigationEvent>();
  readonly #session: DevToolsSession;
  #followsNavigation = false;

  private constructor(session: DevToolsSession) {
    this.#session = session;
    session.on('Runtime.bindingCalled', ({ payload }) => {
      const change = JSON.parse(payload) as TabChange | CookieChange | WebNavigationEvent;
      // The three kinds share one channel and are told apart by their keys: only navigation events
      // have `details` and only cookie changes have `cookie`. A new kind needs a key of its own,
      // or it would pass for a tab change.
      if ('details' in change) this.navigation.emit(change);
      else if ('cookie' in change) this.cookieChanged.emit(change);
      else this.tabChanged.emit(change);
    });
  }

  /** The worker's script must have been loaded. */
  static async attach(session: DevToolsSession): Promise<JarHelper> {
    const helper = new JarHelper(session);
    await Promise.all([
      session.send('Runtime.enable', {}),
      session.send('Runtime.addBinding', { name: 'report' }),
      session.evaluate(LISTEN),
    ]);
    return helper;
  }

  async followNavigation(): Promise<void> {
    if (this.#followsNavigation) return;
    // Set before the await, so that two overlapping calls do not both add listeners, which would
    // report each event twice.
    this.#followsNavigation = true;
    await this.#session.evaluate(`for (const name of ${JSON.stringify(NAVIGATION_EVENTS)})
      chrome.webNavigation[name].addListener((details) => report(JSON.stringify({ name, details })))`);
  }

  /** Calls a function of the extension interface, such as `tabs.update`. */
  call<Answer = void>(name: string, ...args: unknown[]): Promise<Answer> {
    // `call('tabs.update', 7, { active: true })` evaluates
    // `chrome.tabs.update(...[7,{"active":true}])`. Arguments must therefore survive JSON;
    // functions, for example, cannot be passed.
    return this.#session.evaluate(`chrome.${name}(...${JSON.stringify(args)})`) as Promise<Answer>;
  }

  async tabIdOf(targetId: string): Promise<number> {
    // DevTools and the extension interface number pages differently; this list holds both ids and
    // so links them.
    const targets = await this.call<{ id: string; tabId?: number }[]>('debugger.getTargets');
    const tabId = targets.find(({ id }) => id === targetId)?.tabId;
    if (tabId === undefined) throw new Error('The page is no tab');
    return tabId;
  }
}
