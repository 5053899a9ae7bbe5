export interface BrowserViewport {
  width: number;
  height: number;
}

/** In the pixels of the window's page. */
export interface BrowserBounds extends BrowserViewport {
  x: number;
  y: number;
}

/** Whose cookies and storage a page uses: a box's, or without one those of its context. */
export interface BrowserJar {
  /** A project, or the global browser. */
  readonly projectId: string;
  readonly boxId: string | null;
}

/** The tab that a page belongs to. */
export interface BrowserPageOwner extends BrowserJar {
  readonly tabId: string;
  readonly threadId: string;
}

export interface BrowserLoadError {
  readonly kind: 'network' | 'http' | 'crashed';
  /** The engine's error, the HTTP status or the process's exit code. */
  readonly code: number;
  readonly description: string;
}

export interface DesignMark {
  readonly directory: string;
  readonly origin: string;
}

export interface CompositionMark extends DesignMark {
  readonly duration: number;
  readonly fps: number;
  readonly width: number;
  readonly height: number;
}

/** The work folder that a tab shows, if any. */
export interface TabMark {
  design: DesignMark | null;
  composition: CompositionMark | null;
}

/** What a page records, by the number of its live tracks. */
export interface CaptureActivity {
  count: number;
  microphoneActive: boolean;
  cameraActive: boolean;
  screenActive: boolean;
}

export interface BrowserTabState extends BrowserPageOwner, TabMark, Partial<CaptureActivity> {
  /** The tab whose link has opened it. */
  openerTabId: string | undefined;
  url: string;
  title: string;
  /** A `data:` address. */
  favicon: string | null;
  loading: boolean;
  /** It has not answered for seconds. */
  hanging: boolean;
  /** The pages show this in place of the tab's page. */
  loadError: BrowserLoadError | null;
  audible: boolean;
  muted: boolean;
  capturing: boolean;
  zoomFactor: number;
  canGoBack: boolean;
  canGoForward: boolean;
}

export interface BrowserConsoleEntry {
  id: string;
  tabId: string;
  level: string;
  message: string;
  sourceId: string;
  lineNumber: number;
  timestamp: number;
  frameUrl: string | null;
}

/**
 * A hibernated tab comes back when it is shown; so it rests alone, with its closed browser or with its archived project. A
 * boxed one does in another box, and a moved one has become a window at the side. A tab is deleted with its box, thread or
 * project. `TAB_ENDINGS` has what follows.
 */
export type TabCloseReason = 'closed' | 'hibernated' | 'boxed' | 'moved' | 'deleted';

/** A tab that the main process has made, and that the pages give a row. */
export interface BrowserOpenRequest extends BrowserJar {
  threadId: string;
  requestedTabId: string;
  /** The tab beside which it belongs. */
  sourceTabId?: string;
  /** Whether it comes to the front. */
  reveal: boolean;
}

export type BrowserPanelTarget =
  | 'focus-address'
  | 'new-tab'
  | 'close-tab'
  /** The same for good. */
  | 'forget-tab'
  /** Its page asks something. */
  | 'show-tab'
  | 'reopen-tab'
  | 'find'
  | 'design-undo'
  | 'design-redo';

export const BROWSER_PAGE_ACTIONS = [
  'reload',
  'hardReload',
  'back',
  'forward',
  'zoomIn',
  'zoomOut',
  'zoomReset',
  'toggleDevTools',
] as const;
export type BrowserPageAction = (typeof BROWSER_PAGE_ACTIONS)[number];

/** The bubble with the address under the pointer; `left` and `bottom` are its corner in the window's page. */
export interface BrowserStatusOverlay {
  url: string;
  left: number;
  bottom: number;
}

export interface BrowserScrollbarTheme {
  thumb: string;
  thumbHover: string;
}

export const EXTERNAL_PROTOCOL_PERMISSION = 'openExternal';

export interface BrowserPermissionRequest {
  id: string;
  tabId: string;
  projectId: string;
  origin: string;
  permission: string;
  /** Empty except for `media`. */
  mediaTypes: string[];
  /** What another program is to open. */
  externalUrl?: string;
}

export interface BrowserPermissionPrompt {
  request: BrowserPermissionRequest;
  /** How many wait, this one included. */
  queueSize: number;
  projectLabel: string | null;
  /** The upper edge of the page on the screen. */
  anchor: Omit<BrowserBounds, 'height'> | null;
}

/** Allowing and blocking are remembered. */
export type BrowserPermissionDecision = 'allow' | 'block' | 'dismiss';
export type SitePermissionState = 'allow' | 'block' | 'ask';
export type SiteDataScope = 'cookies' | 'site-data' | 'cache' | 'permissions';

export interface InspectorMarker {
  id: string;
  number: number;
  comment: string;
  selector: string;
  frame?: string;
}

export interface NamedChoice {
  id: string;
  name: string;
}

export interface BrowserBoxMenuInput {
  scopeLabel: string;
  boxes: NamedChoice[];
  currentBoxId: string | null;
}

export interface BrowserTabSelectionMenuInput {
  selectedCount: number;
  canCreateGroup: boolean;
  groups: NamedChoice[];
  boxes: NamedChoice[];
}

export interface BrowserTabContextMenuInput {
  tabId: string;
  title: string;
  url: string | null;
  bookmarkAvailable: boolean;
  bookmarked: boolean;
  pinned: boolean;
  hibernated: boolean;
  active: boolean;
  groupId: string | null;
  boxId: string | null;
  canReopenClosedTab: boolean;
  threadScoped: boolean;
  groups: NamedChoice[];
  boxes: NamedChoice[];
}
