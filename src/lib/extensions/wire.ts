import type { Cookie } from '../browser/cookies.ts';
import type { ExtensionActivity } from '../types/extension.ts';

/** What an extension has set on its button, as it stands in the mailbox. */
export type ExtensionActionPatch = Readonly<Record<string, unknown>>;

/** An item for the menus of pages. */
export interface ExtensionMenuRecord {
  id: string;
  /** As the extension gave it, for its own event. */
  rawId: string | number;
  parentId: string | null;
  title: string;
  type: string;
  contexts: string[];
  enabled: boolean;
  checked: boolean;
  documentUrlPatterns: string[];
  targetUrlPatterns: string[];
  visible: boolean;
}

export interface ExtensionNotificationOptions {
  title?: string;
  message?: string;
  iconUrl?: string;
  silent?: boolean;
  buttons?: { title: string }[];
}

/** Requests are numbered, since a mailbox shows them again. */
export interface ExtensionNotificationRequest {
  seq: number;
  id: string;
  kind: 'create' | 'update' | 'clear';
  options?: ExtensionNotificationOptions;
}

export interface SidePanelOption {
  /** Absent for every tab. */
  tabId?: number;
  path?: string;
  enabled?: boolean;
}

export interface SidePanelRequest {
  seq: number;
  kind: 'open' | 'close';
  tabId?: number;
}

export interface SidePanelMailbox {
  behavior: { openPanelOnActionClick: boolean } | null;
  options: SidePanelOption[];
  requests: SidePanelRequest[];
}

export const ACTION_POPUP_KINDS = ['action', 'focus-window'] as const;
export type ActionPopupKind = (typeof ACTION_POPUP_KINDS)[number];

export interface ActionPopupRequest {
  seq: number;
  /** -1 for none. */
  tabId: number;
  kind: ActionPopupKind;
}

/** All that an extension shows and asks for, read whole each time. */
export interface ExtensionMailbox {
  /** A new one has lost what the last one held. */
  generation: string;
  seq: number;
  at: number;
  actions: { global: ExtensionActionPatch; tabs: Record<string, ExtensionActionPatch> };
  menus: ExtensionMenuRecord[];
  notifications: ExtensionNotificationRequest[];
  sidePanel: SidePanelMailbox;
  actionPopups: ActionPopupRequest[];
}

export type NativeMessagingRequest =
  | { op: 'connect'; requestId: number; application: string }
  | { op: 'post'; requestId: number; portId: string; message: unknown }
  | { op: 'disconnect'; requestId: number; portId: string };

export interface ExtensionCookieFilter {
  url?: string;
  name?: string;
  domain?: string;
  path?: string;
  secure?: boolean;
  session?: boolean;
}

export interface ExtensionCookieRequest {
  requestId: number;
  filter: ExtensionCookieFilter;
}

export interface ExtensionPageRequest {
  requestId: number;
  page: string;
}

export interface ExtensionFrameRequest {
  id: number;
  /** Null when the extension named none that could exist. */
  tabId: number | null;
}

export interface ExtensionFrameInfo {
  frameId: number;
  parentFrameId: number;
  processId: number;
  url: string;
  errorOccurred: boolean;
  documentLifecycle: 'active';
}

export type ExtensionCookie = Cookie & { readonly storeId: string };

/** What the bridge page hands over at once: whatever is new, each thing once. Queues are there only when not empty. */
export interface BridgeNews {
  mailbox?: unknown;
  frames?: unknown[];
  native?: unknown[];
  downloads?: unknown[];
  cookies?: unknown[];
  pages?: unknown[];
}

export type ExtensionInstallDetails = { reason: 'install' } | { reason: 'update'; previousVersion: string };

/** What the app tells an extension. */
export type BridgeCommand =
  | { kind: 'installed'; details: ExtensionInstallDetails }
  | { kind: 'startup' }
  | { kind: 'keep-alive' }
  | {
      kind: 'dark-reader-tab-policy';
      onlyTabId: number | null;
      disabledTabIds: number[];
      enable?: boolean;
      refresh?: boolean;
    }
  | { kind: 'dark-reader-power'; enabled: boolean }
  | { kind: 'frames-result'; id: number; frames: ExtensionFrameInfo[] | null }
  | { kind: 'native-connect-result'; requestId: number; portId: string | null; error: string | null }
  | { kind: 'native-message'; portId: string; message: unknown }
  | { kind: 'native-disconnect'; portId: string; error: string | null }
  | { kind: 'cookies-result'; requestId: number; cookies?: ExtensionCookie[]; error?: string }
  | { kind: 'extension-page-result'; requestId: number; error?: string }
  | { kind: 'downloads'; name: string; args: unknown[] }
  | { kind: 'web-navigation'; name: string; details: Readonly<Record<string, unknown>> }
  | { kind: 'notification-click'; id: string }
  | { kind: 'notification-close'; id: string; byUser: true }
  | { kind: 'side-panel-opened' | 'side-panel-closed'; tabId: number | null }
  | { kind: 'menu-click'; info: Readonly<Record<string, unknown>>; tab: Readonly<Record<string, unknown>> };

/** Null when the extension has set nothing. */
export function activityFromPatch(patch: ExtensionActionPatch, at: number): ExtensionActivity | null {
  const textOrNull = (value: unknown): string | null => (typeof value === 'string' ? value : null);
  const activity: ExtensionActivity = {
    updatedAt: at,
    ...(typeof patch['badgeText'] === 'string' && { badgeText: patch['badgeText'] }),
    ...(typeof patch['badgeColor'] === 'string' && { badgeColor: patch['badgeColor'] }),
    ...('iconUrl' in patch && { iconUrl: textOrNull(patch['iconUrl']) }),
    ...('title' in patch && { title: textOrNull(patch['title']) }),
  };
  return Object.keys(activity).length > 1 ? activity : null;
}
