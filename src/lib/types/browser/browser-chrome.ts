/*
 * Describes the data that the browser's downloads, site permissions and menus pass around. A
 * menu's answer is a union told apart by `action`, and a variant carries an id only where the
 * action needs one. The download states and actions are arrays, so they can also be checked at run
 * time.
 */
import type { NamedChoice, SitePermissionState } from './browser.ts';

/**
 * Without `as const` the type of `state` below would widen to any string.
 */
export const BROWSER_DOWNLOAD_STATES = ['progressing', 'completed', 'cancelled', 'interrupted'] as const;

export interface BrowserDownload {
  id: string;
  /** Empty when no page started it. */
  tabId: string;
  projectId: string;
  fileName: string;
  url: string;
  mimeType: string;
  receivedBytes: number;
  /** 0 when the server named no length. */
  totalBytes: number;
  speedBytes: number;
  /** From 0 to 100. */
  progress: number;
  state: (typeof BROWSER_DOWNLOAD_STATES)[number];
  paused: boolean;
  /** Empty until the user has chosen one. */
  savePath: string;
  error: string;
  resumable: boolean;
  startedAt: number;
}

export const BROWSER_DOWNLOAD_ACTIONS = ['pause', 'resume', 'retry', 'cancel', 'open', 'reveal', 'remove'] as const;
export type BrowserDownloadAction = (typeof BROWSER_DOWNLOAD_ACTIONS)[number];

export interface BrowserSitePermissions {
  projectId: string;
  boxId: string | null;
  host: string;
  origin: string;
  /** By the permission's id. */
  states: Record<string, SitePermissionState>;
}

export interface BrowserNewTabMenuInput {
  groupId: string | null;
  boxId: string | null;
  groups: NamedChoice[];
  boxes: NamedChoice[];
  /** Whether there is a tab beside which the new one can stand. */
  anchored: boolean;
}

/**
 * `before` and `after` name only a side, so whoever handles them must already know the tab meant.
 */
export type BrowserNewTabChoice =
  | { action: 'new'; groupId: string | null; boxId: string | null }
  | { action: 'before' | 'after' };

/**
 * Shared by the choices for one tab and for a selection, so a variant added here reaches both. A
 * null id is itself a choice: `{ action: 'moveToGroup', groupId: null }` names no group.
 */
type MoveChoice =
  | { action: 'moveToGroup'; groupId: string | null }
  | { action: 'createGroup' }
  | { action: 'reopenInBox'; boxId: string | null };
export type BrowserTabSelectionChoice = MoveChoice;

export type BrowserTabAction =
  | 'reload'
  | 'duplicate'
  | 'edit'
  | 'note'
  | 'moveToSide'
  | 'togglePin'
  | 'toggleMute'
  | 'toggleBookmark'
  | 'hibernate'
  | 'reopenClosed'
  | 'close'
  | 'closeOthers';
export type BrowserTabChoice = MoveChoice | { action: BrowserTabAction };

export interface BrowserRailChoice {
  action: 'closeAllTabs' | 'closeBrowser' | 'downloads' | 'clearData';
}

export interface BrowserAgentTabChoice {
  action: 'rename' | 'copyThreadId' | 'close';
}
