// The bridge page of an extension: it keeps what the extension shows, and passes on what it and the app say.
import type { BridgeCommand, BridgeNews } from '../../../../lib/extensions/wire.ts';
import type { NativePort } from './interfaces.ts';
import { BRIDGE_PORT, type BridgeCallName, type BridgeCalls, Exchange } from './line.ts';
import { keep, kept } from './memory.ts';

type Item = Record<string, unknown>;
/**
 * The parts of the news that grow entry by entry. The mailbox is not one of them, as each new one
 * replaces the last.
 */
type Queue = Exclude<keyof BridgeNews, 'mailbox'>;
/** Chrome ends a worker that hears nothing for 30 s; with a companion program at work it must not. */
const KEEP_ALIVE_MS = 20_000;
/**
 * Bounds both the requests that a mailbox shows and the downloads kept for a later claim; the
 * oldest go first.
 */
const MAX_REQUESTS = 16;
/**
 * How old a download may be and still be claimed, and also how long a claim waits for one to
 * start.
 */
const CLAIM_LIMIT_MS = 10_000;

const actions: { global: Item; tabs: Record<string, Item> } = { global: {}, tabs: {} };
const panel = { behavior: {} as Item, options: [] as Item[], requests: [] as Item[] };
const notifications: Item[] = [];
const actionPopups: Item[] = [];
/**
 * Ids that were created and since then neither cleared nor reported closed.
 */
const shownNotifications = new Set<string>();
const downloads = new Map<number, Item>();
/**
 * Download and claim may come in either order: a download without a claim waits here, a claim
 * without a download waits in the map below.
 */
let unclaimed: { url: string; id: number; at: number }[] = [];
const claims = new Map<string, (id: number) => void>();
/**
 * New at each load of this page. The counters below start at 0 again then, and this tells their
 * numbers from the earlier ones.
 */
const generation = crypto.randomUUID();
const news: BridgeNews = {};
let menus: Item[] = [];
let snapshot = 0;
let lastRequest = 0;
let waiting: ((news: string) => void) | undefined;

/**
 * Brings back the menus and the panel's behaviour from storage. Calls from the extension wait for
 * this, or a menu item could be added to an empty list and the stored ones lost.
 */
const restored = (async () => {
  menus = ((await kept('menus')) as Item[] | undefined) ?? [];
  Object.assign(panel.behavior, await kept('behavior'));
  const path = (chrome.runtime.getManifest()['side_panel'] as Item | undefined)?.['default_path'];
  if (typeof path === 'string') panel.options.push({ path, enabled: true });
  if (menus.length > 0 || panel.options.length > 0) changed();
})();

/**
 * Builds the mailbox anew from the whole state, so several changes before the next hand-over go
 * out as one.
 */
function changed(): void {
  snapshot += 1;
  const sidePanel = structuredClone(panel);
  news.mailbox = { generation, seq: snapshot, at: Date.now(), actions, menus, notifications, sidePanel, actionPopups };
  handOver();
}

/**
 * Needs both a waiting caller and some news, so it is called whenever either arrives. The caller
 * is forgotten before it is answered, which makes each answer a single one, and the news is
 * emptied only after it has been turned into text.
 */
function handOver(): void {
  if (!waiting || Object.keys(news).length === 0) return;
  const hand = waiting;
  waiting = undefined;
  hand(JSON.stringify(news));
  for (const key of Object.keys(news)) delete news[key as keyof BridgeNews];
}

function enqueue(queue: Queue, entry: Item): void {
  (news[queue] ??= []).push(entry);
  handOver();
}

/** The mailbox shows the latest requests; their numbers tell the app which it has seen. */
function request(list: Item[], entry: Item): void {
  // One counter serves all the lists, so the numbers within a list rise but may have gaps.
  list.push({ seq: (lastRequest += 1), ...entry });
  // With 17 entries one is cut from the front; with fewer than 16 the count is negative, which
  // splice takes as none.
  list.splice(0, list.length - MAX_REQUESTS);
  changed();
}

/** What the app has still to answer. */
const asked = new Map<number, { resolve(value: unknown): void; reject(error: Error): void; from: string }>();
/**
 * Shared by questions, native messages and commands that wait for the worker, so no two of them
 * have the same number.
 */
let lastAsked = 0;

/**
 * Queues a request for the app under a fresh number. The promise settles when an answer with that
 * number comes in through receive.
 */
function ask<Value>(queue: Queue, from: string, requestOf: (id: number) => Item): Promise<Value> {
  const id = (lastAsked += 1);
  const { promise, resolve, reject } = Promise.withResolvers<unknown>();
  asked.set(id, { resolve, reject, from });
  enqueue(queue, requestOf(id));
  return promise as Promise<Value>;
}

/**
 * A number that is unknown or already answered has no effect. A missing or empty error means
 * success.
 */
function answered(id: number, value: unknown, error?: string | null): void {
  const { resolve, reject } = asked.get(id) ?? {};
  asked.delete(id);
  if (error) reject?.(new Error(error));
  else resolve?.(value);
}

/** By port: who holds it. */
const nativePorts = new Map<string, string>();

/**
 * Later changes to the menus go through here, so that memory, storage and mailbox stay in step.
 * Storing is not awaited.
 */
const changeMenus = (next: Item[]): void => {
  menus = next;
  void keep('menus', menus);
  changed();
};

/**
 * An entry without a tab and one with null both count as the entry for all tabs.
 */
const optionsFor = (tabId: number | null): Item | undefined =>
  panel.options.find((each) => (each['tabId'] ?? null) === tabId);

/**
 * Handlers for the calls that come in over the exchange, which puts the sender in front of the
 * arguments. The sender matters only where a question or a native port belongs to whoever asked.
 */
const CALLS: { [Name in BridgeCallName]: (from: string, ...args: Parameters<BridgeCalls[Name]>) => unknown } = {
  'action.set': (_from, patch, tabId) => {
    // Laid over what is there, so a new title keeps an earlier badge colour. A tab gets its entry
    // with its first patch.
    Object.assign(tabId === null ? actions.global : (actions.tabs[tabId] ??= {}), patch);
    changed();
  },
  'action.openPopup': () => request(actionPopups, { kind: 'action', tabId: -1 }),
  'window.focus': async (_from, windowId) => {
    // The app is asked to focus by tab, so a window without an active tab leads to no request.
    const [tab] = await chrome.tabs.query({ windowId, active: true });
    if (tab?.id !== undefined) request(actionPopups, { kind: 'focus-window', tabId: tab.id });
  },
  'menus.create': (_from, item) => {
    if (menus.some(({ id }) => id === item['id']))
      throw new Error(`Cannot create item with duplicate id ${String(item['id'])}`);
    changeMenus([...menus, item]);
  },
  'menus.update': (_from, id, changes) => {
    if (!menus.some((item) => item['id'] === id)) throw new Error(`Cannot find menu item with id ${id}`);
    changeMenus(menus.map((item) => (item['id'] === id ? { ...item, ...changes } : item)));
  },
  'menus.remove': (_from, id) => {
    if (id === null) return changeMenus([]);
    if (!menus.some((item) => item['id'] === id)) throw new Error(`Cannot find menu item with id ${id}`);
    // With 2 below 1 and 3 below 2, listed in that order, removing 1 gathers all three in one
    // pass, since the set grows while the list is read.
    const gone = new Set([id]);
    // An item takes those below it along.
    for (const item of menus) if (gone.has(String(item['parentId']))) gone.add(String(item['id']));
    changeMenus(menus.filter((item) => !gone.has(String(item['id']))));
  },
  'notifications.send': (_from, kind, id, options) => {
    // An update or clear of an id that is not shown answers false and sends nothing; a create is
    // sent even if the id is in use.
    const isKnown = shownNotifications.has(id);
    if (kind === 'create') shownNotifications.add(id);
    else if (!isKnown) return false;
    if (kind === 'clear') shownNotifications.delete(id);
    request(notifications, { kind, id, ...(options && { options }) });
    return true;
  },
  'notifications.all': () => Object.fromEntries([...shownNotifications].map((id) => [id, true])),
  'panel.options': (_from, options) => {
    // Options are merged into the entry for the same tab, so setting one of them leaves the
    // others.
    const known = optionsFor((options['tabId'] as number | undefined) ?? null);
    if (known) Object.assign(known, options);
    else panel.options.push(options);
    changed();
  },
  'panel.getOptions': (_from, tabId) => optionsFor(tabId) ?? optionsFor(null) ?? {},
  'panel.behavior': (_from, behavior) => {
    // A call without a behaviour only reads the current one.
    if (!behavior) return panel.behavior;
    Object.assign(panel.behavior, behavior);
    void keep('behavior', panel.behavior);
    changed();
    return panel.behavior;
  },
  'panel.request': (_from, kind, tabId) => request(panel.requests, { kind, ...(tabId !== null && { tabId }) }),
  'downloads.items': () => [...downloads.values()],
  'downloads.command': (_from, method, id) => enqueue('downloads', { method, id }),
  'downloads.claim': (_from, url) => {
    // An older one from there is the user's own.
    const index = unclaimed.findLastIndex((each) => each.url === url && Date.now() - each.at < CLAIM_LIMIT_MS);
    // Taken out of the list, so no second claim can get the same download.
    if (index >= 0) return unclaimed.splice(index, 1)[0]?.id;
    return new Promise<number>((resolve, reject) => {
      // Resolved by noteDownload when a download from this address is created. Once that has
      // happened, the timer's rejection has no effect.
      claims.set(url, resolve);
      setTimeout(() => reject(new Error('The download did not start')), CLAIM_LIMIT_MS);
    });
  },
  'frames.list': (from, tabId) => ask('frames', from, (id) => ({ id, tabId })),
  'cookies.list': (from, filter) => ask('cookies', from, (requestId) => ({ requestId, filter })),
  'page.open': (from, page) => ask('pages', from, (requestId) => ({ requestId, page })),
  'native.connect': async (from, application) => {
    // The sender is noted as holder only when the app has given the port its id. Later messages
    // for the port are addressed to that holder.
    const portId = await ask<string>('native', from, (requestId) => ({ op: 'connect', requestId, application }));
    nativePorts.set(portId, from);
    return portId;
  },
  'native.post': (_from, portId, message) =>
    enqueue('native', { op: 'post', requestId: (lastAsked += 1), portId, message }),
  'native.disconnect': (_from, portId) => {
    nativePorts.delete(portId);
    enqueue('native', { op: 'disconnect', requestId: (lastAsked += 1), portId });
  },
};

const exchange = new Exchange(async ({ from, name, args }) => {
  await restored;
  return (CALLS[name] as (from: string, ...args: unknown[]) => unknown)(from, ...args);
});

/** Connecting wakes the worker. When it ends, the port does. */
let port: NativePort | undefined;
/**
 * By number: who waits to hear that the worker has carried out a command.
 */
const handled = new Map<number, (value: unknown) => void>();

function toWorker(command: BridgeCommand, request?: number): void {
  if (!port) {
    const opened = chrome.runtime.connect({ name: BRIDGE_PORT });
    opened.onDisconnect.addListener(() => {
      // The end of an older port must not drop one that was opened since.
      if (port === opened) port = undefined;
    });
    opened.onMessage.addListener((answer) => {
      const number = (answer as { handled: number }).handled;
      // A command that nobody waits for has no number, so its answer finds nothing here.
      handled.get(number)?.(true);
      handled.delete(number);
    });
    port = opened;
  }
  port.postMessage({ command, request });
}

/**
 * Keeps the list of downloads that the extension can ask for, and brings new downloads together
 * with claims.
 */
function noteDownload(name: string, [item]: unknown[]): void {
  if (name === 'onErased') return void downloads.delete(item as number);
  const { id, url } = item as { id: number; url?: string };
  const known = downloads.get(id);
  // A change such as state: { current: 'complete' } is stored as state: 'complete'; plain values
  // like the id stay as they are.
  const changes = Object.entries(item as Item).map(([key, value]) => [
    key,
    name === 'onChanged' && typeof value === 'object' && value !== null ? (value as Item)['current'] : value,
  ]);
  downloads.set(id, { ...known, ...(Object.fromEntries(changes) as Item) });
  // Only a download first seen through its creation can meet a claim, so later events about it end
  // here.
  if (known || name !== 'onCreated' || url === undefined) return;
  const claim = claims.get(url);
  claims.delete(url);
  if (claim) claim(id);
  else unclaimed = [...unclaimed, { url, id, at: Date.now() }].slice(-MAX_REQUESTS);
}

/** Answers go to whoever asked, which is awake; all else wakes the worker. */
function receive(command: BridgeCommand, request?: number): void {
  // Answers settle a question and return at once. They never reach the worker, so a caller that
  // waits for the worker must not send them.
  if (command.kind === 'frames-result') return answered(command.id, command.frames);
  if (command.kind === 'cookies-result') return answered(command.requestId, command.cookies, command.error);
  if (command.kind === 'extension-page-result') return answered(command.requestId, undefined, command.error);
  if (command.kind === 'native-connect-result') return answered(command.requestId, command.portId, command.error);
  if (command.kind === 'native-message' || command.kind === 'native-disconnect') {
    // The holder is looked up before the port is forgotten, as it still has to hear of the end.
    exchange.tell(command, nativePorts.get(command.portId));
    if (command.kind === 'native-disconnect') nativePorts.delete(command.portId);
    return;
  }
  if (command.kind === 'downloads') {
    noteDownload(command.name, command.args);
    // How far it has come is for whoever asks.
    const { id: _id, bytesReceived: _bytes, ...changes } = command.args[0] as Item;
    // Pure progress is noted above but goes no further, so a running download does not keep waking
    // the worker.
    if (command.name === 'onChanged' && Object.keys(changes).length === 0) return;
  }
  if (command.kind === 'notification-close') shownNotifications.delete(command.id);
  // The new version makes its own.
  if (command.kind === 'installed' && menus.length > 0) changeMenus([]);
  // The stored item changes before the worker hears of the click.
  if (command.kind === 'menu-click') noteChoice(command.info);
  toWorker(command, request);
  // News of installation and startup is for the worker alone; the rest also goes out over the
  // exchange.
  if (command.kind !== 'installed' && command.kind !== 'startup') exchange.tell(command);
}

/** Of a checkbox; of radio items, the others that stand beside it are not chosen any more. */
function noteChoice({ menuItemId, checked }: Readonly<Record<string, unknown>>): void {
  // Compared with the id in the type the extension gave it: the number 7 does not match the text
  // 7.
  const chosen = menus.find(({ rawId }) => rawId === menuItemId);
  if (!chosen || typeof checked !== 'boolean') return;
  const isRadio = chosen['type'] === 'radio';
  changeMenus(
    menus.map((item) => {
      // A clicked radio item is chosen whatever checked says, while a checkbox takes the value.
      if (item === chosen) return { ...item, checked: isRadio || checked };
      const isRival = isRadio && item['type'] === 'radio' && item['parentId'] === chosen['parentId'];
      return isRival ? { ...item, checked: false } : item;
    }),
  );
}

setInterval(() => {
  // Without an open native port nothing is sent, and the worker may end when idle.
  if (nativePorts.size > 0) toWorker({ kind: 'keep-alive' });
}, KEEP_ALIVE_MS);

// What an extension shows for a page goes with the page.
(chrome.tabs['onUpdated'] as NativePort['onMessage']).addListener((tabId, change) => {
  // Only the start of a load in a tab that has something set matters; other updates would make new
  // mailboxes for nothing.
  if ((change as Item)['status'] !== 'loading' || !(String(tabId) in actions.tabs)) return;
  delete actions.tabs[String(tabId)];
  changed();
});

/** Each jar has its own storage, so an extension is new to each, and learns of an update when it next runs there. */
async function begin(): Promise<void> {
  await restored;
  const { version } = chrome.runtime.getManifest() as { version: string };
  const before = (await kept('version')) as string | undefined;
  const details = before === undefined ? { reason: 'install' } : { reason: 'update', previousVersion: before };
  // No stored version means an installation, a different one an update from it, and the same one
  // brings only the startup below.
  if (before !== version) receive({ kind: 'installed', details } as BridgeCommand);
  receive({ kind: 'startup' });
  // Stored last, so if the page goes before this, the next start reports the installation or
  // update again.
  await keep('version', version);
}

Object.assign(globalThis, {
  __tdlBridgeBegin: begin,
  __tdlBridgeReceive: (command: BridgeCommand) => receive(command),
  /** Settles when the worker has carried it out. */
  __tdlBridgeRequest: (command: BridgeCommand) =>
    new Promise((resolve) => {
      const number = (lastAsked += 1);
      handled.set(number, resolve);
      receive(command, number);
    }),
  /** Settles as soon as there is something new. Only the latest call is answered. */
  __tdlBridgeNext: () =>
    new Promise<string>((resolve) => {
      // An earlier caller is released with empty news instead of being left to wait.
      waiting?.('{}');
      waiting = resolve;
      handOver();
    }),
});
// The exchange opens only when the stored state is back.
void restored.then(() => exchange.open());
