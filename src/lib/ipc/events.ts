/*
 * Declares the messages that get no answer, in both directions: `appEvents` go from the main
 * process to pages, `pageSends` from a page. Each record serves twice: its keys are the channel
 * names at run time, and its type arguments give the payloads to the compiler. The mapped types
 * further down turn each call into the tuple of its arguments, so a channel added to a record is
 * typed without a second entry. Terminal output and exit are the exception, since their names end
 * differently for each terminal; they are written as patterns in `AppEvents` and again as an
 * expression in `isEventChannel`, and the two have to agree.
 */
import type { SearchProgress } from '../types/search-model.ts';
import type { SpeechEvent } from '../types/speech.ts';
import type { EngineEvent } from '../types/agent-event.ts';
import type { AppConfig, BackgroundRole } from '../types/app-config.ts';
import type { AppControlRequest } from '../types/tools/app-control.ts';
import type { ArchiveKind } from '../types/archive.ts';
import type { Assistant, BackgroundRun, MissedRun, SkippedAssistantRun } from '../types/assistant.ts';
import type { AutoAnswer } from '../types/auto-answer.ts';
import type {
  BrowserBounds,
  BrowserOpenRequest,
  BrowserPanelTarget,
  BrowserPermissionPrompt,
  BrowserStatusOverlay,
  BrowserPageOwner,
  BrowserTabState,
} from '../types/browser/browser.ts';
import type { PageKeyReport } from '../browser/shortcuts.ts';
import type {
  BrowserFindResult,
  BrowserPeek,
  BrowserPopupWindow,
  PopupWindowAction,
} from '../types/browser/browser-windows.ts';
import type { BrowserDownload, BrowserSitePermissions } from '../types/browser/browser-chrome.ts';
import type { BrowserExtensionView, ExtensionActivityEntry, ExtensionInstallProgress } from '../types/extension.ts';
import type { AnchoredInspectorEvent } from '../types/browser/inspector.ts';
import type { WorkMove } from '../types/design.ts';
import type { CuaUpdateProgress, PipFrame, PipState } from '../types/computer-use.ts';
import type { DisplayActivity, DisplayCaptureState, DisplayFrame, DisplayOffer } from '../types/display.ts';
import type { FollowUpNotice } from '../types/follow-up.ts';
import type { HarnessDetectionRow } from '../types/harness.ts';
import type {
  NotificationClick,
  NotificationPayload,
  NotificationPermission,
  NotificationSound,
} from '../types/notification.ts';
import type { IdeProgress } from '../types/ide.ts';
import type { LlamaInstallProgress } from '../types/local-ai.ts';
import type { OpenedPath, ProjectDeletionProgress } from '../types/project.ts';
import type { ProjectAction } from '../types/project-action.ts';
import type { ProjectFilesChange } from '../types/project-file.ts';
import type { OAuthLoginEvent } from '../types/providers/provider-account.ts';
import type {
  ProgramsConfirmationRequest,
  ScopeConfirmationRequest,
  ScopeWorktreeProgress,
} from '../types/scope-worktree.ts';
import type { ScreenshotCapture } from '../types/screenshot.ts';
import type { SkillUpdateStatus } from '../types/tools/skill-market.ts';
import type { TdlCleanupProgress, TdlCleanupState } from '../types/tdl-cleanup.ts';
import type { AuthoredWorkKind, Thread, ThreadAddress } from '../types/thread.ts';
import type { ForeignRun } from '../types/thread-transfer.ts';
import type { UpdaterStatus } from '../types/updater.ts';
import type { McpOAuthEvent } from '../types/utility.ts';
import type { VantleHostTrustRequest } from '../types/vantle.ts';
import type { VerdaneStatus } from '../types/verdane.ts';
import type { VideoEditGesture } from '../types/video.ts';
import type { CloseRequest, Work } from '../types/work.ts';
import type { AgentTabClaim } from '../types/browser/browser-agent.ts';
import { channel, type CallOf } from './channel.ts';

/** What the main process tells pages, beside the output and exit of each terminal. */
export const appEvents = {
  'agent:event': channel<(event: EngineEvent) => void>(),
  'agent:processesChanged': channel<(projectId: string, threadId: string) => void>(),
  'app:featuresReady': channel<() => void>(),
  'app:backgroundRole': channel<(role: BackgroundRole) => void>(),
  'app:toast': channel<
    (options: {
      /**
       * `app:toast:dismiss` names a toast by its id and by nothing else, so a sender that means to
       * take this one down later has to give an id here. That matters most for the type 'runs',
       * which stays until it is dismissed.
       */
      id?: string;
      message: string;
      /** What runs is told until it is dismissed. */
      type: 'info' | 'runs' | 'error';
      details?: string;
      /**
       * Comes whole or not at all: with a label go both ids, since a thread is addressed by its
       * project and its own id together. It carries plain data and no callback, so the page has to
       * know by itself what to do with the thread when the action is chosen.
       */
      action?: { label: string; projectId: string; threadId: string };
    }) => void
  >(),
  'app:toast:dismiss': channel<(id: string) => void>(),
  'appControl:request': channel<(request: AppControlRequest) => void>(),
  'archive:changed': channel<(kind: ArchiveKind, id: string, archived: boolean) => void>(),
  /** In no order; `sortAssistants` gives the one to show. */
  'assistant:changed': channel<(assistants: Assistant[]) => void>(),
  'assistant:missedRunsChanged': channel<(runs: MissedRun[]) => void>(),
  'assistant:backgroundRunsChanged': channel<(runs: BackgroundRun[]) => void>(),
  'assistant:skippedAssistantRunsChanged': channel<(runs: SkippedAssistantRun[]) => void>(),
  'assistant:autoAnswersChanged': channel<(answers: AutoAnswer[]) => void>(),
  'assistant:checkpointChanged': channel<(assistantId: string) => void>(),
  'browser:state': channel<(state: BrowserTabState) => void>(),
  'browser:devToolsChanged': channel<(state: { tabId: string; open: boolean }) => void>(),
  'browser:openRequested': channel<(url: string, request: BrowserOpenRequest) => void>(),
  /** A page has opened as many tabs as it may. */
  'browser:linkRefused': channel<(url: string, page: BrowserPageOwner) => void>(),
  'browser:findResult': channel<(result: BrowserFindResult) => void>(),
  'browser:peekOpened': channel<(peek: BrowserPeek) => void>(),
  'browser:panelShortcut': channel<(tabId: string, target: BrowserPanelTarget) => void>(),
  'browser:pageKey': channel<(key: PageKeyReport) => void>(),
  'browser:switcherKey': channel<(step: { backward: boolean }) => void>(),
  'browser:siteMenuClosed': channel<() => void>(),
  'browser:sitePermissions': channel<(request: BrowserSitePermissions) => void>(),
  'browser:download': channel<(download: BrowserDownload) => void>(),
  'browser:agentTabClaimsChanged': channel<(claims: AgentTabClaim[]) => void>(),
  'browser:popupWindows': channel<(popups: BrowserPopupWindow[]) => void>(),
  /** For the actions with a box, null asks for a new one. */
  'browser:popupWindowAction': channel<(popupId: string, action: PopupWindowAction, boxId: string | null) => void>(),
  'browser:overlay:status': channel<(status: BrowserStatusOverlay | null) => void>(),
  'browser:permissionRequest': channel<(prompt: BrowserPermissionPrompt | null) => void>(),
  'browser:downloadRemoved': channel<(id: string) => void>(),
  'browser:inspectEvent': channel<(tabId: string, event: AnchoredInspectorEvent) => void>(),
  'browser:extensions': channel<(extensions: BrowserExtensionView[]) => void>(),
  'browser:extensionActivity': channel<(entry: ExtensionActivityEntry) => void>(),
  'browser:extensionInstallProgress': channel<(progress: ExtensionInstallProgress) => void>(),
  'computerUse:pipFrame': channel<(frame: PipFrame) => void>(),
  'computerUse:pipState': channel<(state: PipState) => void>(),
  'config:changed': channel<(appConfig: AppConfig) => void>(),
  'design:workGroupsChanged': channel<(projectId: string, kind: AuthoredWorkKind, updatedAt: number) => void>(),
  'design:screenBoardChanged': channel<(projectId: string, directory: string, updatedAt: number) => void>(),
  'design:workRelocated': channel<(projectId: string, moves: WorkMove[]) => void>(),
  'design:historyChanged': channel<(projectId: string, directory: string) => void>(),
  /** In a folder that is served; told to whoever shows any. */
  'design:filesChanged': channel<() => void>(),
  'design:threadKindChanged':
    channel<(projectId: string, threadId: string, kind: AuthoredWorkKind, kinds: AuthoredWorkKind[]) => void>(),
  'display:target': channel<(offer: DisplayOffer) => void>(),
  'display:activity': channel<(activity: DisplayActivity) => void>(),
  'display:available': channel<(available: true) => void>(),
  'display:frame': channel<(frame: DisplayFrame) => void>(),
  'display:captureState': channel<(state: DisplayCaptureState) => void>(),
  'followUps:changed': channel<(notices: FollowUpNotice[]) => void>(),
  /** Null once the download has ended. */
  'localAi:installProgress': channel<(progress: LlamaInstallProgress | null) => void>(),
  'note:changed': channel<(projectId: string, subject: string, present: boolean) => void>(),
  /** In front of the user the page also plays the sound; otherwise `notification:playSound` asks for it. */
  'notification:show': channel<(notification: NotificationPayload, focused: boolean) => void>(),
  'notification:playSound': channel<(sound: NotificationSound) => void>(),
  'notification:threadClicked': channel<(thread: NotificationClick) => void>(),
  'notification:permissionChanged': channel<(permission: NotificationPermission) => void>(),
  'openWith:paths': channel<(paths: OpenedPath[]) => void>(),
  'orchestration:dispatched': channel<(options: { threadId: string; count: number }) => void>(),
  'project:deletionProgress': channel<(progress: ProjectDeletionProgress) => void>(),
  'projectActions:changed': channel<(projectId: string, actions: ProjectAction[]) => void>(),
  /** Of trees that pages have listed. */
  'projectFiles:changed': channel<(change: ProjectFilesChange) => void>(),
  'projectFiles:ideProgress': channel<(progress: IdeProgress) => void>(),
  'providerAccounts:oauthEvent': channel<(event: OAuthLoginEvent) => void>(),
  'providers:status': channel<(harnessDetectionRows: HarnessDetectionRow[]) => void>(),
  'scope:agentConfirmation': channel<(request: ScopeConfirmationRequest) => void>(),
  'scope:askPrograms': channel<(request: ProgramsConfirmationRequest) => void>(),
  'scope:boardChanged': channel<(projectId: string, scopeBucketId?: string) => void>(),
  'scope:worktree:progress': channel<(progress: ScopeWorktreeProgress) => void>(),
  'screenshot:captured': channel<(capture: ScreenshotCapture) => void>(),
  'search:progress': channel<(progress: SearchProgress) => void>(),
  'speech:event': channel<(event: SpeechEvent) => void>(),
  'tdlCleanup:progress': channel<(progress: TdlCleanupProgress) => void>(),
  'tdlCleanup:stateChanged': channel<(state: TdlCleanupState) => void>(),
  'thread:updated': channel<(thread: Thread) => void>(),
  'thread:deleted': channel<(options: { projectId: string; id: string }) => void>(),
  /** To make room: the titles of threads that went to the archive by themselves. */
  'thread:putAway': channel<(titles: string[]) => void>(),
  'thread:operationError': channel<(options: { message: string; projectId: string; threadId: string }) => void>(),
  'thread:messagesChanged': channel<(projectId: string, threadId: string) => void>(),
  'thread:draftUpdated':
    /** `isAlone`: no other window of the app is there any more that could still send what is on its way in the draft. */
    channel<(projectId: string, threadId: string, drafting: boolean, draftJson?: string, isAlone?: boolean) => void>(),
  'thread:foreignRunsChanged': channel<(runs: ForeignRun[]) => void>(),
  'threads:searchIntent': channel<(options: { query: string; requestId: number; results: unknown[] }) => void>(),
  'updater:status': channel<(updaterStatus: UpdaterStatus) => void>(),
  'updater:waiting': channel<(work: Work[]) => void>(),
  'utilities:changed': channel<() => void>(),
  /** Only the page whose `utilities:oauthAuthorize` waits opens the address. */
  'utilities:oauthEvent': channel<(event: McpOAuthEvent) => void>(),
  'utilities:computerUseUpdateProgress': channel<(progress: CuaUpdateProgress) => void>(),
  'utilities:skillUpdates': channel<(status: SkillUpdateStatus) => void>(),
  'vantle:hostTrust:request': channel<(request: VantleHostTrustRequest) => void>(),
  'vantle:hostTrust:closed': channel<(requestId: string) => void>(),
  'verdane:status': channel<(status: VerdaneStatus) => void>(),
  'video:gesture':
    channel<(projectId: string, threadId: string, directory: string, gesture: VideoEditGesture) => void>(),
  'window:confirmClose': channel<(request: CloseRequest) => void>(),
  'window:beforeQuit': channel<() => void>(),
  'window:beforePark': channel<() => void>(),
  'window:closeShortcut': channel<() => void>(),
  /** From the shell: where the window's page connects to show views. */
  'window:layers': channel<(address: string) => void>(),
  'window:newTerminalShortcut': channel<() => void>(),
  'window:openSettings': channel<() => void>(),
};

/** One-way messages of a page. */
export const pageSends = {
  'agent:noteUserActivity': channel<() => void>(),
  /** Somebody works in the window; told once a minute at most. */
  'app:notePresence': channel<() => void>(),
  'app:setTerminalFocus': channel<(focused: boolean) => void>(),
  'app:setOpenThread': channel<(thread: ThreadAddress | null) => void>(),
  /** Files with changes that only the window has. */
  'app:setUnsavedFiles': channel<(paths: string[]) => void>(),
  'browser:setBounds': channel<(tabId: string, bounds: BrowserBounds) => void>(),
  'pty:write': channel<(id: string, data: string) => void>(),
  'pty:resize': channel<(id: string, cols: number, rows: number) => void>(),
  'pty:ack': channel<(id: string, length: number) => void>(),
};

/** The payload of each event a page can listen to. */
export type AppEvents = {
  /**
   * Takes the arguments of each declared call as a tuple and drops its answer, which is void
   * throughout `appEvents`. 'archive:changed' becomes `[kind: ArchiveKind, id: string, archived:
   * boolean]`, and 'app:featuresReady' becomes `[]`. Optional arguments stay optional, so the
   * tuple of 'thread:draftUpdated' has three to five places, and a listener must expect
   * `draftJson` and `isAlone` to be undefined. The order of a call's arguments is thus the order
   * in which senders and listeners exchange them: swapping two strings such as `projectId` and
   * `threadId` in a declaration changes the meaning without a type error at places that pass plain
   * strings.
   */
  [Name in keyof typeof appEvents]: Parameters<CallOf<typeof appEvents, Name>>;
} & {
  /**
   * One name for each terminal: the part behind the second colon tells which one, and the payload
   * does not repeat it. A listener thus subscribes to a single terminal and needs no filter, but
   * it has to build the name from the same id that the sender uses. These keys are patterns, not
   * entries of `appEvents`, so going through that record's keys does not find them.
   */
  [output: `pty:data:${string}`]: [output: string];
  /**
   * The end has a name of its own, apart from the output, so whoever listens to 'pty:data:' alone
   * never learns that the terminal is gone. The type promises a number each time and leaves no
   * room for null, so a sender without an exit code has to choose one.
   */
  [exit: `pty:exit:${string}`]: [exitCode: number];
};
/**
 * The literal names of `appEvents` together with the two terminal patterns. Keys written as
 * patterns keep their form here and do not widen to `string`: 'pty:data:7' is accepted,
 * 'pty:size:7' is a compile error, and so is a misspelt literal name.
 */
export type EventChannel = keyof AppEvents;

/**
 * The payload of each one-way message. Unlike `AppEvents` it needs no patterns: the terminal
 * messages have fixed names and carry the terminal's id as their first argument, so one channel
 * serves all terminals.
 */
export type PageSends = {
  /**
   * The same step as for events: 'pty:resize' becomes `[id: string, cols: number, rows: number]`.
   * An argument that may be null still has to be passed: 'app:setOpenThread' takes `[thread:
   * ThreadAddress | null]`, so a page with no open thread sends null and cannot leave the place
   * empty.
   */
  [Name in keyof typeof pageSends]: Parameters<CallOf<typeof pageSends, Name>>;
};
/**
 * A closed set, exactly the keys of `pageSends`. No event name belongs to it: 'pty:write' is a
 * message of the page, while 'pty:data:7' can only be listened to.
 */
export type SendChannel = keyof PageSends;

/**
 * Narrows a name known only as a string, so that what follows may use it as a key of `AppEvents`.
 * The compiler takes the answer at its word and does not compare the body with the type. A literal
 * event is covered as soon as it stands in `appEvents`, but another family of open names must be
 * added both to `AppEvents` and to the expression here; otherwise its names are typed and yet
 * refused at run time.
 */
export function isEventChannel(name: string): name is EventChannel {
  // `Object.hasOwn` and not `in`, because the record inherits names such as 'toString' and
  // 'constructor', which would otherwise count as events. The expression is tied to the start and
  // wants at least one character behind the second colon: 'pty:exit:42' passes, while 'pty:exit:',
  // 'pty:write' and 'my-pty:data:1' do not. The type alone would allow the empty ending, so this
  // check is the stricter of the two.
  return Object.hasOwn(appEvents, name) || /^pty:(data|exit):./.test(name);
}
