/** The part of the browser's protocol that the shell speaks. */

import type { WebCommands, WebEvents } from './web/protocol.ts';

export interface TargetInfo {
  readonly targetId: string;
  readonly type: string;
  readonly url: string;
  readonly openerId?: string;
  /** Only of tabs. */
  readonly embedderData?: { readonly tabActive?: boolean };
}

/**
 * With `returnByValue` the value itself arrives in `value`. Without it an object stays in the page
 * and `objectId` is the handle to it, as `PageChannel` needs for its receiver.
 */
export interface RemoteValue {
  readonly description?: string;
  readonly value?: unknown;
  readonly objectId?: string;
}

/**
 * `thrownText` takes the description of `exception`, or else its `value`, and falls back on `text`
 * when that is no string. So `throw 'no'` reads as `no`.
 */
export interface ExceptionDetails {
  readonly text: string;
  readonly exception?: RemoteValue;
  readonly url?: string;
  readonly lineNumber: number;
  readonly executionContextId?: number;
}

/**
 * A script that throws does not fail the command: the answer arrives as usual with
 * `exceptionDetails` set, and `DevToolsSession.evaluate` turns that into an error.
 */
interface Evaluation {
  readonly result: RemoteValue;
  readonly exceptionDetails?: ExceptionDetails;
}

interface ExecutionContext {
  readonly id: number;
  readonly name: string;
  readonly origin: string;
  readonly auxData: { readonly isDefault: boolean; readonly frameId: string };
}

export interface Frame {
  readonly id: string;
  readonly parentId?: string;
  readonly url: string;
  /**
   * The browser keeps the fragment out of `url`: for a page at `/b#c`, `url` ends in `/b` and this
   * is `#c`.
   */
  readonly urlFragment?: string;
  readonly name?: string;
  readonly unreachableUrl?: string;
}

/**
 * A list of pairs, unlike the record in `PausedRequest.request`, can hold one name twice, as
 * `set-cookie` needs.
 */
export interface Header {
  readonly name: string;
  readonly value: string;
}

/**
 * The browser holds the request until its `requestId` is continued, failed or fulfilled, which is
 * why `PageServer` fails it when its own answer throws.
 */
export interface PausedRequest {
  readonly requestId: string;
  readonly frameId: string;
  readonly resourceType: string;
  readonly redirectedRequestId?: string;
  /** These four only once the server has answered, or has not. */
  readonly responseStatusCode?: number;
  readonly responseStatusText?: string;
  readonly responseHeaders?: readonly Header[];
  readonly responseErrorReason?: string;
  readonly request: {
    readonly url: string;
    readonly urlFragment?: string;
    readonly method: string;
    readonly headers: Readonly<Record<string, string>>;
    /**
     * Base64, as JSON can hold no raw bytes.
     */
    readonly postDataEntries?: readonly { readonly bytes?: string }[];
  };
}

interface TraceEvent {
  readonly name: string;
  readonly args: {
    /**
     * Not every event carries frames, hence the optional steps. For target `A`, the frames `[{
     * frame: 'A', processId: 41 }]` make `followProcessId` report 41.
     */
    readonly data?: { readonly frames?: readonly { readonly frame: string; readonly processId?: number }[] };
  };
}

export type WindowState = 'normal' | 'minimized' | 'maximized' | 'fullscreen';

/**
 * The browser refuses a position or size together with a `windowState` other than `normal`, so
 * placing a window and maximizing it take two commands.
 */
export interface WindowBounds {
  readonly left?: number;
  readonly top?: number;
  readonly width?: number;
  readonly height?: number;
  readonly windowState?: WindowState;
}

export type Nothing = Record<never, never>;
/**
 * Exists for the compiler only: `DevToolsSession.send` looks up both types by method name. The
 * browser's answer is cast to `result` unchecked, so a wrong type here shows only where the answer
 * is used.
 */
export interface Command<Params, Result = Nothing> {
  readonly params: Params;
  readonly result: Result;
}

/**
 * The keys go over the pipe as method names, so a misspelt key compiles and fails only when the
 * browser rejects it.
 */
export interface Commands extends WebCommands {
  'Browser.close': Command<Nothing>;
  'Browser.getVersion': Command<Nothing, { product: string }>;
  'Browser.getWindowForTarget': Command<{ targetId: string }, { windowId: number; bounds: WindowBounds }>;
  'Browser.grantPermissions': Command<{ permissions: readonly string[] }>;
  'Browser.setDownloadBehavior': Command<{
    behavior: 'deny' | 'allowAndName';
    downloadPath?: string;
    eventsEnabled?: boolean;
  }>;
  'Browser.setPermission': Command<{
    permission: { name: string };
    setting: 'granted' | 'denied' | 'prompt';
    origin?: string;
    embeddedOrigin?: string;
  }>;
  'Browser.setWindowBounds': Command<{ windowId: number; bounds: WindowBounds }>;
  'DOM.getFileInfo': Command<{ objectId: string }, { path: string }>;
  'DOM.setFileInputFiles': Command<{ files: readonly string[]; objectId?: string; backendNodeId?: number }>;
  'Extensions.loadUnpacked': Command<{ path: string }, { id: string }>;
  /** With all that it has stored. */
  'Extensions.uninstall': Command<{ id: string }>;
  'Extensions.triggerAction': Command<{ id: string; targetId: string }>;
  'Fetch.continueRequest': Command<{ requestId: string }>;
  'Fetch.enable': Command<{
    patterns: readonly { urlPattern: string; resourceType?: string; requestStage?: 'Request' | 'Response' }[];
    handleAuthRequests?: boolean;
  }>;
  'Fetch.failRequest': Command<{ requestId: string; errorReason: 'Aborted' | 'Failed' }>;
  'Fetch.fulfillRequest': Command<{
    requestId: string;
    responseCode: number;
    responseHeaders: readonly Header[];
    /**
     * Base64 as well: a file holding `hi` travels as `aGk=`.
     */
    body?: string;
  }>;
  'Page.addScriptToEvaluateOnNewDocument': Command<
    { source: string; worldName?: string; runImmediately?: boolean },
    { identifier: string }
  >;
  'Page.captureScreenshot': Command<
    {
      format: 'png' | 'jpeg';
      quality?: number;
      clip?: { x: number; y: number; width: number; height: number; scale: number };
      captureBeyondViewport?: boolean;
    },
    { data: string }
  >;
  'Page.crash': Command<Nothing>;
  'Page.enable': Command<Nothing>;
  'Page.handleJavaScriptDialog': Command<{ accept: boolean; promptText?: string }>;
  'Page.navigate': Command<{ url: string }, { errorText?: string; loaderId?: string }>;
  'Page.reload': Command<{ ignoreCache?: boolean }>;
  'Page.setLifecycleEventsEnabled': Command<{ enabled: boolean }>;
  'Runtime.addBinding': Command<{ name: string; executionContextName?: string }>;
  'Runtime.callFunctionOn': Command<
    { objectId: string; functionDeclaration: string; arguments: readonly { value: unknown }[] },
    Evaluation
  >;
  'Runtime.enable': Command<Nothing>;
  'Runtime.evaluate': Command<
    { expression: string; contextId?: number; awaitPromise?: boolean; returnByValue?: boolean; userGesture?: boolean },
    Evaluation
  >;
  'Runtime.runIfWaitingForDebugger': Command<Nothing>;
  'Runtime.terminateExecution': Command<Nothing>;
  'Target.activateTarget': Command<{ targetId: string }>;
  'Target.closeTarget': Command<{ targetId: string }>;
  'Target.getTargets': Command<{ filter: readonly { type: string }[] }, { targetInfos: readonly TargetInfo[] }>;
  'Target.setDiscoverTargets': Command<{ discover: boolean; filter: readonly { type: string }[] }>;
  'Target.openDevTools': Command<{ targetId: string }, { targetId: string }>;
  'Target.setAutoAttach': Command<{
    autoAttach: boolean;
    /**
     * A target held this way runs nothing until `Runtime.runIfWaitingForDebugger`, which leaves
     * time to set it up before its own scripts.
     */
    waitForDebuggerOnStart: boolean;
    /**
     * Makes the browser put a `sessionId` beside each message of an attached target, by which
     * `DevToolsConnection` finds the session. Without it those messages would come wrapped in
     * others.
     */
    flatten: true;
    /**
     * The first entry that matches decides, and one without `type` matches all, so a catch-all
     * belongs last.
     */
    filter?: readonly { type?: string; exclude?: boolean }[];
  }>;
  'Tracing.end': Command<Nothing>;
  'Tracing.start': Command<{
    traceConfig: { includedCategories: readonly string[]; excludedCategories: readonly string[] };
    /**
     * Sends the trace as `Tracing.dataCollected` events, which `followProcessId` listens for, and
     * not as a stream to be read.
     */
    transferMode: 'ReportEvents';
  }>;
}

/**
 * An event without a listener is dropped, as `dispatch` keeps nothing for later: subscribe before
 * sending the command that sets the events off.
 */
export interface Events extends WebEvents {
  'Fetch.requestPaused': PausedRequest;
  'Inspector.targetCrashed': Nothing;
  'Inspector.workerScriptLoaded': Nothing;
  'Page.frameNavigated': { readonly frame: Frame };
  'Page.frameStartedNavigating': { readonly frameId: string; readonly url: string; readonly navigationType: string };
  'Page.frameStoppedLoading': { readonly frameId: string };
  'Page.javascriptDialogOpening': {
    readonly type: 'alert' | 'confirm' | 'prompt' | 'beforeunload';
    readonly url: string;
    readonly message: string;
    readonly defaultPrompt?: string;
  };
  'Page.lifecycleEvent': { readonly frameId: string; readonly name: string };
  'Page.loadEventFired': Nothing;
  'Page.navigatedWithinDocument': { readonly frameId: string; readonly url: string };
  'Runtime.bindingCalled': { readonly name: string; readonly payload: string; readonly executionContextId: number };
  'Runtime.executionContextCreated': { readonly context: ExecutionContext };
  'Runtime.executionContextsCleared': Nothing;
  'Target.attachedToTarget': { readonly sessionId: string; readonly targetInfo: TargetInfo };
  'Target.detachedFromTarget': { readonly sessionId: string; readonly targetId: string };
  'Target.targetCrashed': { readonly targetId: string; readonly status: string; readonly errorCode: number };
  'Tracing.dataCollected': { readonly value: readonly TraceEvent[] };
}
