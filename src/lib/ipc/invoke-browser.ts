import type { BrowserKeymap } from '../browser/shortcuts.ts';
import type { TransportCommand } from '../design/composition-scripts.ts';
import type { InspectorTheme } from '../types/browser/inspector.ts';
import type { CompositionFrameCapture, CompositionPlayback } from '../types/browser/playback.ts';
import type { BrowserFindRequest, BrowserPopupWindow, FindStopAction } from '../types/browser/browser-windows.ts';
import type {
  BrowserBounds,
  BrowserBoxMenuInput,
  BrowserTabContextMenuInput,
  BrowserTabSelectionMenuInput,
  SiteDataScope,
  BrowserPageAction,
  BrowserPermissionDecision,
  BrowserScrollbarTheme,
  BrowserTabState,
  InspectorMarker,
  SitePermissionState,
  TabCloseReason,
} from '../types/browser/browser.ts';
import type {
  BrowserAgentTabChoice,
  BrowserDownload,
  BrowserDownloadAction,
  BrowserNewTabChoice,
  BrowserNewTabMenuInput,
  BrowserRailChoice,
  BrowserTabChoice,
  BrowserTabSelectionChoice,
} from '../types/browser/browser-chrome.ts';
import type {
  BrowserBookmarksSnapshot,
  BrowserHistorySnapshot,
  GlobalBrowserTabsSnapshot,
} from '../types/browser/browser-library.ts';
import type { AgentTabClaim, ThreadBrowserPage } from '../types/browser/browser-agent.ts';
import type {
  BrowserExtensionBarMenuChoice,
  BrowserExtensionBarMenuInput,
  BrowserExtensionMenuChoice,
  BrowserExtensionMenuInput,
  BrowserExtensionView,
  DarkReaderTabAction,
  DarkReaderTabState,
  ExtensionActivityEntry,
  ExtensionInstallInput,
  ExtensionUpdatePatch,
} from '../types/extension.ts';
import { channel } from './channel.ts';

export const invokeBrowserContract = {
  /** Null when a newer one has overtaken it. The address counts only for a tab that has loaded nothing. */
  'browser:show':
    channel<
      (
        tabId: string,
        projectId: string,
        threadId: string,
        initialUrl: string | null,
        bounds: BrowserBounds,
        boxId?: string | null,
      ) => BrowserTabState | null
    >(),
  'browser:navigate':
    channel<(tabId: string, projectId: string, threadId: string, url: string, boxId?: string | null) => void>(),
  'browser:setMuted': channel<(tabId: string, muted: boolean) => void>(),
  'browser:destroyThread': channel<(projectId: string, threadId: string) => void>(),
  'browser:destroyProject': channel<(projectId: string, reason: TabCloseReason) => void>(),
  'browser:siteMenu':
    channel<
      (
        projectId: string,
        host: string,
        origin: string,
        boxId: string | null,
        boxName: string,
        x: number,
        y: number,
      ) => void
    >(),
  'browser:setSitePermission':
    channel<
      (
        projectId: string,
        boxId: string | null,
        origin: string,
        permissionId: string,
        state: SitePermissionState,
      ) => void
    >(),
  'browser:darkReaderTabScope': channel<(tabId: string, action: DarkReaderTabAction) => DarkReaderTabState>(),
  /** Lets the person pick elements of the page. */
  'browser:inspectSetArmed': channel<(tabId: string, armed: boolean, theme?: InspectorTheme) => void>(),
  'browser:inspectFocus': channel<(tabId: string, markerId: string, scroll: boolean) => void>(),
  /** The side window's id; null when none came of it. The tab stays. */
  'browser:moveTabToSidePanel': channel<(tabId: string, url: string) => string | null>(),
  /** Without a box it keeps its own. */
  'browser:openPopupAsTab': channel<(popupId: string, duplicate: boolean, boxId?: string | null) => void>(),
  'browser:popupWindowMenu': channel<(popupId: string, x: number, y: number) => void>(),
  /** The address of its options page, for a tab of this jar; null when it has none there. */
  'browser:openExtensionPage':
    channel<(extensionId: string, boxId?: string | null, projectId?: string) => string | null>(),
  /** Makes the hidden project that holds the conversations of the global browser's tabs. */
  'browser:ensureScope': channel<() => void>(),
  /** Until the tab's page ends, it is the one that this conversation's agent works on. */
  'browser:bindAssistantPage': channel<(threadId: string, tabId: string) => void>(),
  'browser:loadTabs': channel<() => GlobalBrowserTabsSnapshot | null>(),
  'browser:saveTabs': channel<(snapshot: GlobalBrowserTabsSnapshot) => void>(),
  'browser:loadHistory': channel<() => BrowserHistorySnapshot>(),
  'browser:saveHistory': channel<(snapshot: BrowserHistorySnapshot) => void>(),
  'browser:clearHistory': channel<() => void>(),
  'browser:loadBookmarks': channel<() => BrowserBookmarksSnapshot>(),
  'browser:saveBookmarks': channel<(snapshot: BrowserBookmarksSnapshot) => void>(),
  'browser:clearBookmarks': channel<() => void>(),
  'browser:answerPermission': channel<(requestId: string, decision: BrowserPermissionDecision) => void>(),
  'browser:hide': channel<(tabId: string) => void>(),
  /** Asks the pages about unsaved work; false when the user stays with one. */
  'browser:mayLeave': channel<(pageIds: string[]) => boolean>(),
  'browser:destroy': channel<(tabId: string, reason: TabCloseReason) => void>(),
  'browser:runShortcut': channel<(tabId: string, action: BrowserPageAction) => void>(),
  'browser:stop': channel<(tabId: string) => void>(),
  'browser:find': channel<(tabId: string, request: BrowserFindRequest) => void>(),
  'browser:stopFind': channel<(tabId: string, action: FindStopAction) => void>(),
  'browser:pageMenu': channel<(tabId: string, x: number, y: number) => void>(),
  'browser:savePage': channel<(tabId: string) => void>(),
  'browser:printPage': channel<(tabId: string) => void>(),
  'browser:keepPeek': channel<(tabId: string) => void>(),
  'browser:newTabMenu': channel<(input: BrowserNewTabMenuInput, x: number, y: number) => BrowserNewTabChoice | null>(),
  'browser:boxMenu': channel<(input: BrowserBoxMenuInput, x: number, y: number) => { boxId: string | null } | null>(),
  'browser:tabMenu': channel<(input: BrowserTabContextMenuInput, x: number, y: number) => BrowserTabChoice | null>(),
  'browser:tabSelectionMenu':
    channel<(input: BrowserTabSelectionMenuInput, x: number, y: number) => BrowserTabSelectionChoice | null>(),
  'browser:railMenu': channel<(x: number, y: number) => BrowserRailChoice | null>(),
  'browser:agentTabMenu': channel<(input: { title: string }, x: number, y: number) => BrowserAgentTabChoice | null>(),
  'browser:listAgentTabClaims': channel<() => AgentTabClaim[]>(),
  'browser:setKeymap': channel<(keymap: BrowserKeymap) => void>(),
  /** The tab that the browser's chords are for while they are pressed in the window's own page. */
  'browser:setToolbarFocus': channel<(tabId: string | null) => void>(),
  'browser:setScrollbarTheme': channel<(theme: BrowserScrollbarTheme) => void>(),
  'browser:resolveFavicons': channel<(hosts: string[]) => Record<string, string | null>>(),
  'browser:listDownloads': channel<(projectId: string) => BrowserDownload[]>(),
  'browser:downloadsMenu': channel<(projectId: string, x: number, y: number) => void>(),
  'browser:downloadAction': channel<(id: string, action: BrowserDownloadAction) => void>(),
  'browser:clearSiteData': channel<(projectId: string, scopes: SiteDataScope[]) => void>(),
  'browser:clearProjectData': channel<(projectId: string) => void>(),
  'browser:clearBox': channel<(projectId: string, boxId: string) => void>(),
  'browser:forgetBox': channel<(projectId: string, boxId: string) => void>(),
  /** Gives a conversation's agent one of the user's tabs; null takes it back. */
  'browser:bindThreadPage': channel<(projectId: string, threadId: string, page: ThreadBrowserPage | null) => void>(),
  /** Null for a tab that plays nothing. */
  'browser:transport':
    channel<(tabId: string, command: TransportCommand, value?: number | boolean) => CompositionPlayback | null>(),
  'browser:transportState': channel<(tabId: string) => CompositionPlayback | null>(),
  /** Stops what a tab plays at that second, and keeps its picture. Null when it plays nothing or nothing could be written. */
  'browser:captureFrame': channel<(tabId: string, seconds: number) => CompositionFrameCapture | null>(),
  'browser:inspectSetMarkers': channel<(tabId: string, markers: InspectorMarker[]) => void>(),
  'browser:inspectSetTheme': channel<(tabId: string, theme: InspectorTheme) => void>(),
  'browser:listExtensions': channel<() => BrowserExtensionView[]>(),
  /** Settles when it is installed. The project is the one whose browser the page shows. */
  'browser:installExtension': channel<(projectId: string, input: ExtensionInstallInput) => BrowserExtensionView>(),
  'browser:updateExtension':
    channel<(projectId: string, extensionId: string, patch: ExtensionUpdatePatch) => BrowserExtensionView>(),
  /** Installs nothing when the newer version asks for more than was `agreed` to; the answer says for what. */
  'browser:updateExtensionFromStore': channel<(extensionId: string, agreed?: string[]) => BrowserExtensionView>(),
  /** Answers why the store could not be asked, where that failed. */
  'browser:checkExtensionUpdates': channel<() => string | null>(),
  /** Null when the user chose none. */
  'browser:pickExtensionFolder': channel<() => string | null>(),
  /** Takes every installed extension, exactly once. */
  'browser:reorderExtensions': channel<(extensionIds: string[]) => void>(),
  'browser:uninstallExtension': channel<(extensionId: string) => void>(),
  /** Changes nothing itself. With a tab it says what holds for that alone. */
  'browser:extensionMenu':
    channel<
      (input: BrowserExtensionMenuInput, x: number, y: number, tabId?: string) => BrowserExtensionMenuChoice | null
    >(),
  'browser:extensionBarMenu':
    channel<(input: BrowserExtensionBarMenuInput, x: number, y: number) => BrowserExtensionBarMenuChoice | null>(),
  /** Presses its button for a tab. The id of the window that shows its pop-up; null when it opened none. */
  'browser:openExtensionPopup': channel<(tabId: string, extensionId: string) => string | null>(),
  /** What extensions show on their buttons now. */
  'browser:listExtensionActivity': channel<() => ExtensionActivityEntry[]>(),
  'browser:listPopupWindows': channel<() => BrowserPopupWindow[]>(),
  'browser:showPopupWindow': channel<(popupId: string, frame: BrowserBounds) => void>(),
  'browser:hidePopupWindow': channel<(popupId: string) => void>(),
  'browser:reloadPopupWindow': channel<(popupId: string) => void>(),
  'browser:closePopupWindow': channel<(popupId: string) => void>(),
};
