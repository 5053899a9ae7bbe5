/*
 * Puts versions of the cookies, webNavigation, privacy and permissions interfaces on `chrome`.
 * Cookie and frame queries travel over the `line` that the caller passes in, privacy settings get
 * a fixed answer on the spot, and permission questions are settled from the manifest with the
 * engine's own `contains` for origins. `supplyWebNavigation` also returns a handler, through which
 * incoming navigation messages reach the events it has just supplied.
 */
import { DECLARED_PERMISSIONS_KEY } from '../../../../lib/extensions/compatibility.ts';
import { asynchronous, type Callable, type Namespace, SuppliedEvent, supply } from './interfaces.ts';
import type { Line } from './line.ts';
import type { Handlers } from './preamble.ts';

type Item = Record<string, unknown>;

/**
 * Reads the list that `injectCompatibilityPreamble` stored under its own key, since
 * `stripUnknownPermissions` may have taken names out of the manifest's usual lists. It holds
 * required and optional permissions together; a manifest without the key gives an empty list.
 */
export const declaredPermissions = (): string[] =>
  (chrome.runtime.getManifest()[DECLARED_PERMISSIONS_KEY] as string[] | undefined) ?? [];

/** Cookies can be read, not written. */
export function supplyCookies(line: Line): void {
  if (!declaredPermissions().includes('cookies')) return;
  const refuse = asynchronous(() => {
    throw new Error('Extensions can read cookies in this browser, but not change them');
  });
  supply(chrome, 'cookies', {
    onChanged: new SuppliedEvent(),
    SameSiteStatus: { NO_RESTRICTION: 'no_restriction', LAX: 'lax', STRICT: 'strict', UNSPECIFIED: 'unspecified' },
    getAll: asynchronous((filter: Item = {}) => line.call('cookies.list', filter)),
    get: asynchronous(async ({ url, name }: Item) => {
      const found = await line.call('cookies.list', { url, name });
      // Cookies of one name can exist at several paths. The longest path comes first, so
      // `/shop/cart` (10 characters) wins over `/` (1). No cookie at all gives null.
      return found.toSorted((one, other) => String(other['path']).length - String(one['path']).length)[0] ?? null;
    }),
    getAllCookieStores: asynchronous(async () => [
      { id: '0', tabIds: (await chrome.tabs.query({})).map(({ id }) => id) },
    ]),
    set: refuse,
    remove: refuse,
  });
}

const NAVIGATION_EVENTS = [
  'onBeforeNavigate',
  'onCommitted',
  'onDOMContentLoaded',
  'onCompleted',
  'onHistoryStateUpdated',
  'onReferenceFragmentUpdated',
  'onErrorOccurred',
  'onCreatedNavigationTarget',
  'onTabReplaced',
];

export function supplyWebNavigation(line: Line): Handlers {
  const events = Object.fromEntries(NAVIGATION_EVENTS.map((name) => [name, new SuppliedEvent(urlFilter)]));
  // Both frame functions share this query. `getFrame` picks one entry from its answer, with frame
  // 0, the main frame, when no `frameId` is given, and turns a null list or a missing frame into
  // null.
  const framesOf = ({ tabId }: Item): Promise<Item[] | null> => line.call('frames.list', Number(tabId));
  supply(chrome, 'webNavigation', {
    ...events,
    getAllFrames: asynchronous(framesOf),
    getFrame: asynchronous(
      async (details: Item) =>
        (await framesOf(details))?.find(({ frameId }) => frameId === (details['frameId'] ?? 0)) ?? null,
    ),
  });
  // The closure holds the same event objects that went onto `chrome.webNavigation`, so raising one
  // here reaches its listeners. A name outside NAVIGATION_EVENTS raises nothing.
  return { 'web-navigation': ({ name, details }) => events[name]?.raise(details) };
}

const URL_TESTS: Readonly<Record<string, (url: URL, wanted: string) => boolean>> = {
  hostContains: (url, wanted) => `.${url.hostname}.`.includes(wanted),
  hostEquals: (url, wanted) => url.hostname === wanted,
  // A leading dot in the filter is optional: `www` and `.www` are both compared as `.www`.
  hostPrefix: (url, wanted) => `.${url.hostname}`.startsWith(`.${wanted.replace(/^\./, '')}`),
  // With the dot in front, `.example.com` fits the bare host `example.com` as well as its
  // subdomains.
  hostSuffix: (url, wanted) => `.${url.hostname}`.endsWith(wanted),
  pathContains: (url, wanted) => url.pathname.includes(wanted),
  pathEquals: (url, wanted) => url.pathname === wanted,
  pathPrefix: (url, wanted) => url.pathname.startsWith(wanted),
  pathSuffix: (url, wanted) => url.pathname.endsWith(wanted),
  queryContains: (url, wanted) => url.search.slice(1).includes(wanted),
  urlContains: (url, wanted) => url.href.includes(wanted),
  urlEquals: (url, wanted) => url.href === wanted,
  urlMatches: (url, wanted) => new RegExp(wanted).test(url.href),
  urlPrefix: (url, wanted) => url.href.startsWith(wanted),
  urlSuffix: (url, wanted) => url.href.endsWith(wanted),
  schemes: (url, wanted) => wanted.includes(url.protocol.slice(0, -1)),
};

/** An event may be asked for by address; one of the filters has to fit whole. */
function urlFilter(options: unknown): (details: unknown) => boolean {
  const filters = (options as { url?: Record<string, string>[] } | undefined)?.url;
  if (!filters) return () => true;
  return (details) => {
    // An address that does not parse gives null and fits no filter. Within a filter every test
    // must hold, but a key that URL_TESTS lacks counts as met, so an empty filter fits any address
    // that parses.
    const url = URL.parse(String((details as Item)['url']));
    return (
      url !== null &&
      filters.some((filter) => Object.entries(filter).every(([test, wanted]) => URL_TESTS[test]?.(url, wanted) ?? true))
    );
  };
}

/**
 * Setting names by group. `supplyPrivacy` splits at single spaces, so a doubled space would create
 * a setting with an empty name.
 */
const PRIVACY = {
  network: 'networkPredictionEnabled webRTCIPHandlingPolicy',
  services:
    'alternateErrorPagesEnabled autofillAddressEnabled autofillCreditCardEnabled passwordSavingEnabled safeBrowsingEnabled safeBrowsingExtendedReportingEnabled searchSuggestEnabled spellingServiceEnabled translationServiceEnabled',
  websites:
    'adMeasurementEnabled doNotTrackEnabled fledgeEnabled hyperlinkAuditingEnabled protectedContentEnabled referrersEnabled relatedWebsiteSetsEnabled thirdPartyCookiesAllowed topicsEnabled',
};

/** These settings are the user's; an extension learns that it has no say. */
export function supplyPrivacy(): void {
  const refuse = asynchronous(() => {
    throw new Error('Extensions cannot change this setting in this browser');
  });
  // Called once per name, so each setting has an `onChange` of its own.
  const setting = (): Namespace => ({
    onChange: new SuppliedEvent(),
    get: asynchronous(() => ({ levelOfControl: 'not_controllable', value: null })),
    set: refuse,
    clear: refuse,
  });
  const groups = Object.entries(PRIVACY).map(([group, names]) => [
    group,
    Object.fromEntries(names.split(' ').map((name) => [name, setting()])),
  ]);
  supply(chrome, 'privacy', Object.fromEntries(groups));
}

/** The engine would ask in a window that nobody sees. What was granted with the installation is all there is. */
export function supplyPermissions(): void {
  const permissions = chrome['permissions'] as Namespace | undefined;
  if (!permissions) return;
  // Has to be taken before `contains` is replaced below; looked up later, it would be the
  // replacement calling itself.
  const native = (permissions['contains'] as Callable).bind(permissions);
  const names = (chrome.runtime.getManifest()['permissions'] as string[] | undefined) ?? [];
  // Names are looked up in the manifest, and the engine is asked only about origins. An empty
  // question is answered with true; one unlisted name gives false without asking the engine.
  const contains = asynchronous(
    async ({ permissions: asked = [], origins = [] }: { permissions?: string[]; origins?: string[] }) =>
      asked.every((name) => names.includes(name)) && (origins.length === 0 || (await native({ origins })) === true),
  );
  supply(permissions, 'contains', contains);
  supply(permissions, 'request', contains);
}
