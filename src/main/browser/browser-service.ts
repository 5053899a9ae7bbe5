import type { AppEvents, EventChannel } from '../../lib/ipc/events.ts';
import type { WordList } from '../../lib/spelling/word-list.ts';
import type { AppWindow, ContextMenuFacts, Web } from '../../shell/index.ts';
import type { Dialogs } from '../../shell/dialogs.ts';
import { sendToRenderer } from '../ipc/renderer-delivery.ts';
import type { JsonStoreStorage } from '../storage/json-store.ts';
import { BrowserHooks } from './browser-hooks.ts';
import { BrowserConfiguration } from './configuration/browser-configuration.ts';
import { BrowserLifecycle } from './configuration/browser-lifecycle.ts';
import { TabMarks } from './configuration/tab-marks.ts';
import { BrowserDownloadManager } from './downloads/download-manager.ts';
import { TabHistories } from './history/tab-histories.ts';
import { BrowserJars } from './jars/browser-jars.ts';
import { BrowserSessions } from './jars/browser-sessions.ts';
import type { CookieEncryption } from './jars/session-cookies.ts';
import { BrowserSiteDataService } from './jars/site-data.ts';
import { DesignBrowser } from './design/design-browser.ts';
import type { BrowserLibrary } from './library/browser-library.ts';
import type { ChoiceItem } from './menus/chrome-menus.ts';
import type { MenuPage } from './menus/page-menus.ts';
import { BrowserPermissions } from './permissions/browser-permissions.ts';
import type { BrowserPopups } from './popups/browser-popups.ts';
import { AgentTabs } from './tabs/agent-tabs.ts';
import { BrowserTabs } from './tabs/browser-tabs.ts';
import { PageState } from './tabs/page-state.ts';
import { TabNavigation } from './tabs/tab-navigation.ts';
import { WindowOpening } from './tabs/window-opening.ts';
import { AgentReveals } from './views/agent-reveals.ts';
import { StatusOverlay } from './views/status-overlay.ts';
import { ViewLifecycle } from './views/view-lifecycle.ts';

/** What the browser needs of the rest of the app. */
export interface BrowserEnvironment {
  readonly web: Web;
  /** Holds a folder for each jar. */
  readonly profilesFolder: string;
  /** Null while the app goes on without one. */
  readonly mainWindow: () => AppWindow | null;
  readonly storage: JsonStoreStorage;
  readonly encryption: CookieEncryption;
  readonly projects: { getProject(projectId: string): Promise<{ name: string } | undefined> };
  readonly threads: { getThread(projectId: string, threadId: string): Promise<{ title: string } | undefined> };
  /** Hands an address to the program that the desktop has for it. */
  readonly openWithSystem: (url: string) => Promise<unknown>;
  readonly showInFolder: (path: string) => Promise<unknown>;
  /** The desktop's own when left out. */
  readonly downloadsFolder?: string;
  readonly library: BrowserLibrary;
  readonly dialogs: Dialogs;
  readonly spelling: WordList;
  /** Whether another instance of the app has this process id. */
  readonly isInstanceAlive: (pid: number) => boolean;
}

/**
 * The browser's tabs, jars and permissions. Each unit keeps its own state and reaches the others through here; a further
 * one needs no place in this list, and follows `hooks`. It outlives the main window, and its tabs don't.
 */
export class BrowserService {
  readonly environment: BrowserEnvironment;
  readonly web: Web;
  readonly hooks = new BrowserHooks();
  readonly sessions: BrowserSessions;
  readonly jars: BrowserJars;
  readonly permissions: BrowserPermissions;
  readonly tabs: BrowserTabs;
  readonly agentTabs: AgentTabs;
  readonly navigation: TabNavigation;
  readonly windowOpening: WindowOpening;
  readonly pageState: PageState;
  readonly history: TabHistories;
  readonly views: ViewLifecycle;
  readonly status: StatusOverlay;
  readonly reveals = new AgentReveals();
  readonly marks: TabMarks;
  readonly configuration: BrowserConfiguration;
  readonly downloads: BrowserDownloadManager;
  readonly siteData: BrowserSiteDataService;
  readonly design: DesignBrowser;
  readonly lifecycle: BrowserLifecycle;
  /** Undefined until the window's page can be served. */
  popups: BrowserPopups | undefined;
  /** What others add to the menu of a page. */
  pageMenuItems: ((page: MenuPage, facts: ContextMenuFacts) => ChoiceItem<() => void>[]) | undefined;

  constructor(environment: BrowserEnvironment) {
    this.environment = environment;
    this.web = environment.web;
    this.sessions = new BrowserSessions(this);
    this.jars = new BrowserJars(this);
    this.permissions = new BrowserPermissions(this);
    this.tabs = new BrowserTabs(this);
    this.agentTabs = new AgentTabs(this);
    this.navigation = new TabNavigation(this);
    this.windowOpening = new WindowOpening(this);
    this.pageState = new PageState(this);
    this.history = new TabHistories(environment.storage);
    this.views = new ViewLifecycle(this);
    this.status = new StatusOverlay(this);
    this.marks = new TabMarks(this);
    this.configuration = new BrowserConfiguration(this);
    this.downloads = new BrowserDownloadManager(this);
    this.siteData = new BrowserSiteDataService(this);
    this.design = new DesignBrowser(this);
    this.lifecycle = new BrowserLifecycle(this);
  }

  get window(): AppWindow | undefined {
    const window = this.environment.mainWindow();
    return window && !window.isDestroyed() ? window : undefined;
  }

  /** To the main window's page, if there is one. */
  send<Name extends EventChannel>(channel: Name, ...args: AppEvents[Name]): void {
    sendToRenderer(this.window?.contents, channel, ...args);
  }
}
