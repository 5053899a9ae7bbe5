export const EXTENSION_SOURCES = ['webstore', 'folder'] as const;
/** The Chrome Web Store, or an unpacked folder. */
export type ExtensionSource = (typeof EXTENSION_SOURCES)[number];

/** How the compatibility code came to run before an extension's own background code. */
export const EXTENSION_INJECTIONS = ['module-bootstrap', 'prepend-classic', 'none'] as const;
export type ExtensionInjection = (typeof EXTENSION_INJECTIONS)[number];

/** Filter rules that an extension ships. */
export interface ExtensionRuleResource {
  id: string;
  enabled: boolean;
}

/** An installed extension as it is stored. */
export interface BrowserExtensionRecord {
  id: string;
  name: string;
  version: string;
  description: string;
  source: ExtensionSource;
  /** The id that the package was fetched for. */
  webstoreId: string | null;
  /** Paths of pages in the extension. */
  popupPath: string | null;
  optionsPath: string | null;
  /** Without a pop-up page its own code hears when the button is pressed. */
  hasButton: boolean;
  /** Where it must not run. A host covers its subdomains. */
  blockedHosts: string[];
  /** Unless empty, the only hosts where it runs. */
  allowedHosts: string[];
  /** Into the browser's toolbar. */
  pinned: boolean;
  iconDataUrl: string | null;
  /** All that its manifest named when it was installed; the installed copy may name fewer. */
  declaredPermissions: string[];
  ruleResources: ExtensionRuleResource[];
  manifestVersion: 2 | 3;
  /** Declared permissions that this browser cannot give. */
  missingCapabilities: string[];
  warnings: string[];
  injected: ExtensionInjection;
  /** Fingerprint of the installed files. */
  sourceHash: string;
  enabled: boolean;
  /** Where it runs, as `extensionJarIdFor` names jars. */
  boxes: string[];
  /** In milliseconds; the list is sorted by it. */
  installedAt: number;
}

/** An installed extension as the pages see it. */
export interface BrowserExtensionView extends Omit<
  BrowserExtensionRecord,
  'ruleResources' | 'manifestVersion' | 'sourceHash'
> {
  /** The newer version in the Web Store. */
  updateAvailableVersion: string | null;
  /** What that version may do beyond this one, once that is known: it is installed only by leave. */
  updateAsks: string[];
}

export interface ExtensionInstallInput {
  /** Made by the page, to know the reports of its progress. */
  installId: string;
  source: ExtensionSource;
  /** An id or address of the Web Store, or the folder's path. */
  value: string;
  /** Box ids; the empty text is the browser's own jar of the project that asks. */
  boxes: string[];
}

export interface ExtensionUpdatePatch {
  enabled?: boolean;
  /** As in `ExtensionInstallInput`. Jars that the project cannot name keep what they have. */
  boxes?: string[];
  pinned?: boolean;
  blockedHosts?: string[];
  allowedHosts?: string[];
}

export type ExtensionInstallPhase =
  | 'queued'
  | 'resolving'
  | 'downloading'
  | 'unpacking'
  | 'pinning'
  | 'compat'
  | 'registering'
  | 'done'
  | 'failed';

export interface ExtensionInstallProgress {
  installId: string;
  /** What the user gave. */
  label: string;
  webstoreId: string | null;
  phase: ExtensionInstallPhase;
  detail: string;
  receivedBytes: number;
  /** 0 when unknown. */
  totalBytes: number;
}

/** What an extension shows on its button. A field that is absent was never set. */
export interface ExtensionActivity {
  updatedAt: number;
  badgeText?: string;
  badgeColor?: string;
  iconUrl?: string | null;
  title?: string | null;
}

export interface ExtensionActivityEntry {
  /** The jar, as `extensionJarIdFor` names it. */
  boxId: string;
  extensionId: string;
  /** Null for what holds in every tab; a tab's own entry goes over it. */
  tabId: string | null;
  /** Null when nothing is set any more. */
  activity: ExtensionActivity | null;
  /** The extension starts anew: whatever was known of it in this jar is void. */
  reset: boolean;
}

/** For one extension: of a button in the toolbar, or of a row in the list. */
export interface BrowserExtensionMenuInput {
  extensionId: string;
  extensionName: string;
  enabled: boolean;
  pinned: boolean;
  /** The toolbar holds as many as it may. */
  pinCapReached: boolean;
  hasPopup: boolean;
  hasOptions: boolean;
  /** Of the current page. */
  host?: string | undefined;
  runsOnHost: boolean;
  runsInJar: boolean;
  /** Whether it can be switched for a single tab. */
  tabControl: boolean;
  enabledInTab: boolean;
  tabScoped: boolean;
}

export type BrowserExtensionMenuChoice =
  | 'open-popup'
  | 'open-options'
  | 'toggle-enabled'
  | 'toggle-pin'
  | 'block-site'
  | 'allow-site'
  | 'clear-site-rules'
  | DarkReaderTabAction
  | 'manage'
  | 'remove';

export interface BrowserExtensionBarMenuInput {
  /** Those that run in the current tab. */
  extensions: { id: string; name: string; hasPopup: boolean; hasOptions: boolean }[];
  /** The extension whose store page is open. With a verb it is being installed. */
  offer?: { name?: string | undefined; installVerb?: string | undefined } | undefined;
  /** Whether the menu offers to install others. */
  installDoors: boolean;
}

export type BrowserExtensionBarMenuChoice =
  | { kind: 'install-offer' }
  | { kind: 'extension'; extensionId: string }
  | { kind: 'install-webstore' }
  | { kind: 'install-folder' };

export const DARK_READER_TAB_ACTIONS = ['only-tab', 'disable-tab', 'enable-tab', 'reset-tabs'] as const;
export type DarkReaderTabAction = (typeof DARK_READER_TAB_ACTIONS)[number];

export interface DarkReaderTabState {
  /** It is installed. */
  supported: boolean;
  /** It runs in this tab. */
  enabled: boolean;
  /** Some tab of the jar has a setting of its own. */
  scoped: boolean;
}
