/*
 * Reads the mailbox an extension writes, an unknown value, into typed records. `toMailbox` checks
 * the envelope and hands each list to a reader for one entry, which returns undefined for what
 * cannot be used. Such entries drop out one at a time, so a bad one does not cost the rest of the
 * mail. Small helpers turn a wrong shape into an empty record or list, which lets the readers look
 * up fields without checking first.
 */
import {
  ACTION_POPUP_KINDS,
  type ActionPopupRequest,
  type ExtensionActionPatch,
  type ExtensionMailbox,
  type ExtensionMenuRecord,
  type ExtensionNotificationOptions,
  type ExtensionNotificationRequest,
  type SidePanelMailbox,
  type SidePanelOption,
  type SidePanelRequest,
} from '../../../lib/extensions/wire.ts';
import { isRecord, type UnknownRecord } from '../../../lib/validation.ts';
import { textsIn } from '../../../lib/wire-readers.ts';

/** More than any menu can show. */
const MAX_MENU_ITEMS = 1_000;
/**
 * Counted from the end of the list, so the latest entries survive.
 */
const MAX_ACTION_POPUPS = 16;
const NOTIFICATION_KINDS = ['create', 'update', 'clear'] as const;
const PANEL_REQUESTS = ['open', 'close'] as const;

/** An extension writes it, so whatever the app cannot use is left out. Undefined when it says nothing at all. */
export function toMailbox(value: unknown, now = Date.now()): ExtensionMailbox | undefined {
  const mail = recordOf(value);
  const { generation, seq, at } = mail;
  // Without a generation, or with the sequence still at 0, there is no mail to read.
  if (typeof generation !== 'string' || generation === '' || typeof seq !== 'number' || seq === 0) return undefined;
  const actions = recordOf(mail['actions']);
  // The lists are cut before their entries are read, so unusable ones take up places too. Menus
  // keep the first 1,000 entries and popups the last 16: of popups 1 to 20, 5 to 20 remain.
  return {
    generation,
    seq,
    at: typeof at === 'number' ? at : now,
    actions: { global: recordOf(actions['global']), tabs: recordsOf(actions['tabs']) },
    menus: kept(listOf(mail['menus']).slice(0, MAX_MENU_ITEMS), toMenuRecord),
    notifications: kept(mail['notifications'], toNotificationRecord),
    sidePanel: toSidePanelMailbox(mail['sidePanel']),
    actionPopups: kept(listOf(mail['actionPopups']).slice(-MAX_ACTION_POPUPS), toActionPopupRequest),
  };
}

/**
 * Only the id is required, because items refer to each other by it. `enabled` and `visible` hold
 * unless they are exactly false, and `checked` only when exactly true, so a 1 there leaves the
 * item unticked. `rawId` may be a number and keeps that type: id '5' can go with rawId 5.
 */
export function toMenuRecord(value: unknown): ExtensionMenuRecord | undefined {
  const item = recordOf(value);
  const { id, rawId, parentId, title, type } = item;
  if (typeof id !== 'string' || id === '') return undefined;
  return {
    id,
    rawId: typeof rawId === 'string' || typeof rawId === 'number' ? rawId : id,
    parentId: typeof parentId === 'string' ? parentId : null,
    title: typeof title === 'string' ? title : '',
    type: typeof type === 'string' ? type : 'normal',
    contexts: textsIn(item['contexts']),
    enabled: item['enabled'] !== false,
    checked: item['checked'] === true,
    documentUrlPatterns: textsIn(item['documentUrlPatterns']),
    targetUrlPatterns: textsIn(item['targetUrlPatterns']),
    visible: item['visible'] !== false,
  };
}

/**
 * The sequence and a known kind are required; a missing id becomes an empty string. `options` is
 * left out altogether when none of its fields can be used.
 */
export function toNotificationRecord(value: unknown): ExtensionNotificationRequest | undefined {
  const request = recordOf(value);
  const { seq, id } = request;
  const kind = NOTIFICATION_KINDS.find((each) => each === request['kind']);
  if (!isSequence(seq) || !kind) return undefined;
  const options = toNotificationOptions(recordOf(request['options']));
  return {
    seq,
    id: typeof id === 'string' ? id : '',
    kind,
    ...(Object.keys(options).length > 0 && { options }),
  };
}

function toNotificationOptions({
  title,
  message,
  iconUrl,
  silent,
  buttons,
}: UnknownRecord): ExtensionNotificationOptions {
  // A field of the wrong type is omitted, not replaced by a default. An unusable button keeps its
  // place with an empty title, so the positions of the others do not shift.
  return {
    ...(typeof title === 'string' && { title }),
    ...(typeof message === 'string' && { message }),
    ...(typeof iconUrl === 'string' && { iconUrl }),
    ...(typeof silent === 'boolean' && { silent }),
    ...(Array.isArray(buttons) && {
      buttons: buttons
        .map(recordOf)
        .map((button) => ({ title: typeof button['title'] === 'string' ? button['title'] : '' })),
    }),
  };
}

function toSidePanelMailbox(value: unknown): SidePanelMailbox {
  const panel = recordOf(value);
  const behavior = panel['behavior'];
  // A null behavior means that the extension said nothing about it, which differs from a record
  // that says false.
  return {
    behavior: isRecord(behavior) ? { openPanelOnActionClick: behavior['openPanelOnActionClick'] === true } : null,
    options: kept(panel['options'], toSidePanelOption),
    requests: kept(panel['requests'], toSidePanelRequest),
  };
}

function toSidePanelOption(value: unknown): SidePanelOption | undefined {
  const { tabId, path, enabled } = recordOf(value);
  // A tab id alone changes nothing, so an option must bring a path or an enabled flag.
  if (typeof path !== 'string' && typeof enabled !== 'boolean') return undefined;
  // An unusable tab id is dropped while the rest stays: { path: 'p.html', tabId: -1 } becomes {
  // path: 'p.html' }.
  return {
    ...(isTabId(tabId) && { tabId }),
    ...(typeof path === 'string' && { path }),
    ...(typeof enabled === 'boolean' && { enabled }),
  };
}

function toSidePanelRequest(value: unknown): SidePanelRequest | undefined {
  const request = recordOf(value);
  const { seq, tabId } = request;
  const kind = PANEL_REQUESTS.find((each) => each === request['kind']);
  // As with options, a bad tab id costs only that field, but a bad sequence or kind costs the
  // request.
  return isSequence(seq) && kind ? { seq, kind, ...(isTabId(tabId) && { tabId }) } : undefined;
}

export function toActionPopupRequest(value: unknown): ActionPopupRequest | undefined {
  const request = recordOf(value);
  const { seq, tabId } = request;
  const kind = ACTION_POPUP_KINDS.find((each) => each === request['kind']);
  // The tab is required here, and -1 is accepted besides real tab ids. Any other negative number
  // rejects the request.
  return isSequence(seq) && kind && (isTabId(tabId) || tabId === -1) ? { seq, tabId, kind } : undefined;
}

/**
 * NaN and Infinity are numbers to `typeof`, hence the finite check. Sequences start above 0.
 */
const isSequence = (value: unknown): value is number =>
  typeof value === 'number' && Number.isFinite(value) && value > 0;
/**
 * Unlike a sequence, a tab id may be 0.
 */
const isTabId = (value: unknown): value is number => typeof value === 'number' && Number.isFinite(value) && value >= 0;
const recordOf = (value: unknown): UnknownRecord => (isRecord(value) ? value : {});
const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);

/**
 * Undefined from `read` means leave out; the order of the others is kept.
 */
const kept = <T>(list: unknown, read: (value: unknown) => T | undefined): T[] =>
  listOf(list)
    .map(read)
    .filter((entry) => entry !== undefined) as T[];

/**
 * Keys survive even where the entry is unusable: { 7: 'x' } becomes { 7: {} }.
 */
const recordsOf = (value: unknown): Record<string, ExtensionActionPatch> =>
  Object.fromEntries(Object.entries(recordOf(value)).map(([key, entry]) => [key, recordOf(entry)]));
