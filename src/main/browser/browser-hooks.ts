import type { BrowserJar, TabCloseReason } from '../../lib/types/browser/browser.ts';
import type { WebSession } from '../../shell/index.ts';
import { Hook } from '../base/hook.ts';
import type { BrowserTab } from './tabs/browser-tab.ts';

/** What the browser's further units follow. Listeners are called at once; only those marked so are waited for. */
export class BrowserHooks {
  /** Once for each session, before its first page. */
  readonly jarConfigured = new Hook<[session: WebSession, jar: BrowserJar]>('browser jar configured');
  /** Waited for, before a tab is first shown, before each navigation and after a jar was erased. */
  readonly preparingJar = new Hook<[jar: BrowserJar]>('browser jar being prepared');
  /** Its last page has closed. */
  readonly jarEmptied = new Hook<[jar: BrowserJar]>('browser jar emptied');
  /** Waited for, before its storage goes; `forever` when its box or project is deleted. */
  readonly erasingJar = new Hook<[jar: BrowserJar, forever: boolean]>('browser jar being erased');
  /** The project's tabs and their histories are gone for good. */
  readonly projectDropped = new Hook<[projectId: string]>('browser project dropped');

  /** Before it loads anything: the time to listen to `tab.view`. */
  readonly tabCreated = new Hook<[tab: BrowserTab]>('browser tab created');
  /** Waited for, before the app takes a tab to another address. */
  readonly leavingPage = new Hook<[tab: BrowserTab]>('browser tab leaving its page');
  readonly tabActivated = new Hook<[tab: BrowserTab]>('browser tab activated');
  /** The user has turned away from it: what it plays for them pauses. */
  readonly tabLeft = new Hook<[tab: BrowserTab]>('browser tab left');
  readonly mutedByUser = new Hook<[tab: BrowserTab, muted: boolean]>('browser tab muted');
  readonly markChanged = new Hook<[tab: BrowserTab]>('browser tab mark changed');
  /** Still listed, and with its page unless that has closed itself. */
  readonly tabClosing = new Hook<[tab: BrowserTab, reason: TabCloseReason]>('browser tab closing');

  /** While a toast covers the pages, none is on the screen. */
  /** The window's page has crashed or loaded anew, and knows nothing of what it showed. */
  readonly windowPageLost = new Hook('browser window page lost');
  /** The window is gone, and every tab goes next. */
  readonly releasing = new Hook('browser being released');
}
