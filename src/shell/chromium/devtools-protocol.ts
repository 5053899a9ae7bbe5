/** The part of the browser's protocol that the shell speaks. */

interface TargetInfo {
  readonly targetId: string;
  readonly type: string;
  readonly url: string;
  readonly openerId?: string;
}

interface RemoteValue {
  readonly value?: unknown;
  readonly objectId?: string;
}

interface Evaluation {
  readonly result: RemoteValue;
  readonly exceptionDetails?: { readonly text: string; readonly exception?: { readonly description?: string } };
}

interface ExecutionContext {
  readonly id: number;
  readonly origin: string;
  readonly auxData: { readonly isDefault: boolean; readonly frameId: string };
}

interface Frame {
  readonly id: string;
  readonly parentId?: string;
  readonly url: string;
  readonly urlFragment?: string;
}

export interface Header {
  readonly name: string;
  readonly value: string;
}

export interface PausedRequest {
  readonly requestId: string;
  readonly frameId: string;
  readonly resourceType: string;
  readonly request: {
    readonly url: string;
    readonly urlFragment?: string;
    readonly method: string;
    readonly headers: Readonly<Record<string, string>>;
    readonly postDataEntries?: readonly { readonly bytes?: string }[];
  };
}

interface TraceEvent {
  readonly name: string;
  readonly args: {
    readonly data?: { readonly frames?: readonly { readonly frame: string; readonly processId?: number }[] };
  };
}

export type WindowState = 'normal' | 'minimized' | 'maximized' | 'fullscreen';

export interface WindowBounds {
  readonly left?: number;
  readonly top?: number;
  readonly width?: number;
  readonly height?: number;
  readonly windowState?: WindowState;
}

type Nothing = Record<never, never>;
interface Command<Params, Result = Nothing> {
  readonly params: Params;
  readonly result: Result;
}

export interface Commands {
  'Browser.close': Command<Nothing>;
  'Browser.getVersion': Command<Nothing, { product: string }>;
  'Browser.getWindowForTarget': Command<{ targetId: string }, { windowId: number; bounds: WindowBounds }>;
  'Browser.grantPermissions': Command<{ permissions: readonly string[] }>;
  'Browser.setDownloadBehavior': Command<{ behavior: 'deny' }>;
  'Browser.setPermission': Command<{ permission: { name: string }; setting: 'granted' | 'denied'; origin: string }>;
  'Browser.setWindowBounds': Command<{ windowId: number; bounds: WindowBounds }>;
  'DOM.getFileInfo': Command<{ objectId: string }, { path: string }>;
  'DOM.setFileInputFiles': Command<{ files: readonly string[]; objectId: string }>;
  'Extensions.loadUnpacked': Command<{ path: string }, { id: string }>;
  'Fetch.continueRequest': Command<{ requestId: string }>;
  'Fetch.enable': Command<{ patterns: readonly { urlPattern: string; resourceType?: string }[] }>;
  'Fetch.failRequest': Command<{ requestId: string; errorReason: 'Aborted' | 'Failed' }>;
  'Fetch.fulfillRequest': Command<{
    requestId: string;
    responseCode: number;
    responseHeaders: readonly Header[];
    body?: string;
  }>;
  'Page.addScriptToEvaluateOnNewDocument': Command<{ source: string }>;
  'Page.captureScreenshot': Command<{ format: 'png' }, { data: string }>;
  'Page.crash': Command<Nothing>;
  'Page.enable': Command<Nothing>;
  'Page.handleJavaScriptDialog': Command<{ accept: boolean }>;
  'Page.navigate': Command<{ url: string }, { errorText?: string }>;
  'Page.reload': Command<Nothing>;
  'Page.setLifecycleEventsEnabled': Command<{ enabled: boolean }>;
  'Runtime.addBinding': Command<{ name: string }>;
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
  'Target.setDiscoverTargets': Command<{ discover: boolean; filter: readonly { type: string }[] }>;
  'Target.openDevTools': Command<{ targetId: string }>;
  'Target.setAutoAttach': Command<{ autoAttach: boolean; waitForDebuggerOnStart: boolean; flatten: true }>;
  'Tracing.end': Command<Nothing>;
  'Tracing.start': Command<{
    traceConfig: { includedCategories: readonly string[]; excludedCategories: readonly string[] };
    transferMode: 'ReportEvents';
  }>;
}

export interface Events {
  'Fetch.requestPaused': PausedRequest;
  'Inspector.workerScriptLoaded': Nothing;
  'Page.frameNavigated': { readonly frame: Frame };
  'Page.javascriptDialogOpening': { readonly type: string };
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
