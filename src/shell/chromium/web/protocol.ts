/** The part of the browser's protocol that only views and their sessions speak. */

import type { Command, ExceptionDetails, Frame, Nothing, RemoteValue, TargetInfo } from '../devtools-protocol.ts';

export interface FrameTree {
  readonly frame: Frame;
  readonly childFrames?: readonly FrameTree[];
}

interface UserAgentOverride {
  userAgent: string;
  userAgentMetadata: object;
}

export interface WebCommands {
  'Browser.cancelDownload': Command<{ guid: string }>;
  'DOM.describeNode': Command<{ backendNodeId: number }, { node: { attributes?: readonly string[] } }>;
  'Emulation.clearDeviceMetricsOverride': Command<Nothing>;
  'Emulation.getScreenInfos': Command<Nothing, { screenInfos: readonly { id: string }[] }>;
  'Emulation.setDeviceMetricsOverride': Command<{ width: number; height: number; deviceScaleFactor: 0; mobile: false }>;
  'Emulation.setEmulatedMedia': Command<{ media?: string; features?: readonly { name: string; value: string }[] }>;
  'Emulation.setFocusEmulationEnabled': Command<{ enabled: boolean }>;
  'Emulation.updateScreen': Command<{ screenId: string; width: number; height: number; devicePixelRatio: number }>;
  'Fetch.continueWithAuth': Command<{
    requestId: string;
    authChallengeResponse: { response: 'CancelAuth' | 'ProvideCredentials'; username?: string; password?: string };
  }>;
  'Input.dispatchDragEvent': Command<{
    type: 'dragEnter' | 'dragOver' | 'drop';
    x: number;
    y: number;
    data: {
      items: readonly { mimeType: string; data: string }[];
      files: readonly string[];
      dragOperationsMask: number;
    };
  }>;
  'Input.dispatchKeyEvent': Command<{
    type: 'keyDown' | 'rawKeyDown' | 'keyUp' | 'char';
    modifiers?: number;
    key?: string;
    code?: string;
    text?: string;
    windowsVirtualKeyCode?: number;
    location?: number;
    autoRepeat?: boolean;
    commands?: readonly string[];
  }>;
  'Input.dispatchMouseEvent': Command<{
    type: 'mouseMoved' | 'mousePressed' | 'mouseReleased' | 'mouseWheel';
    x: number;
    y: number;
    modifiers: number;
    button: string;
    clickCount: number;
    deltaX: number;
    deltaY: number;
  }>;
  'Input.imeSetComposition': Command<{ text: string; selectionStart: number; selectionEnd: number }>;
  'Input.insertText': Command<{ text: string }>;
  'Network.setUserAgentOverride': Command<UserAgentOverride>;
  'Page.captureSnapshot': Command<{ format: 'mhtml' }, { data: string }>;
  'Page.createIsolatedWorld': Command<{ frameId: string; worldName: string }, { executionContextId: number }>;
  'Page.getFrameTree': Command<Nothing, { frameTree: FrameTree }>;
  'Page.getNavigationHistory': Command<
    Nothing,
    { currentIndex: number; entries: readonly { id: number; url: string; title: string }[] }
  >;
  'Page.getResourceContent': Command<{ frameId: string; url: string }, { content: string; base64Encoded: boolean }>;
  'Page.navigateToHistoryEntry': Command<{ entryId: number }>;
  'Page.printToPDF': Command<
    {
      printBackground: boolean;
      preferCSSPageSize: boolean;
      paperWidth?: number;
      paperHeight?: number;
      marginTop?: number;
      marginBottom?: number;
      marginLeft?: number;
      marginRight?: number;
    },
    { data: string }
  >;
  'Page.resetNavigationHistory': Command<Nothing>;
  'Page.screencastFrameAck': Command<{ sessionId: number }>;
  'Page.setInterceptFileChooserDialog': Command<{ enabled: boolean }>;
  'Page.startScreencast': Command<{ format: 'jpeg'; quality: number; maxWidth?: number; maxHeight?: number }>;
  'Page.stopLoading': Command<Nothing>;
  'Page.stopScreencast': Command<Nothing>;
  'Target.createTarget': Command<{ url: string; background?: boolean; hidden?: boolean }, { targetId: string }>;
  'Target.detachFromTarget': Command<{ sessionId: string }>;
  'Target.getTargetInfo': Command<{ targetId: string }, { targetInfo: TargetInfo }>;
}

export interface WebEvents {
  'Browser.downloadProgress': {
    readonly guid: string;
    readonly totalBytes: number;
    readonly receivedBytes: number;
    readonly state: 'inProgress' | 'completed' | 'canceled';
  };
  'Browser.downloadWillBegin': {
    readonly frameId: string;
    readonly guid: string;
    readonly url: string;
    readonly suggestedFilename: string;
  };
  'Fetch.authRequired': {
    readonly requestId: string;
    readonly frameId: string;
    readonly authChallenge: { readonly source?: 'Server' | 'Proxy'; readonly origin: string; readonly realm: string };
  };
  'Page.domContentEventFired': Nothing;
  'Page.fileChooserOpened': { readonly mode: 'selectSingle' | 'selectMultiple'; readonly backendNodeId?: number };
  'Page.frameAttached': { readonly frameId: string; readonly parentFrameId: string };
  'Page.frameDetached': { readonly frameId: string; readonly reason: 'remove' | 'swap' };
  'Page.frameRequestedNavigation': { readonly frameId: string; readonly url: string; readonly disposition: string };
  'Page.frameStartedLoading': { readonly frameId: string };
  'Page.screencastFrame': {
    readonly data: string;
    /** In seconds. */
    readonly metadata: { readonly timestamp?: number };
    readonly sessionId: number;
  };
  'Page.windowOpen': {
    readonly url: string;
    readonly windowFeatures: readonly string[];
    readonly userGesture: boolean;
  };
  'Runtime.consoleAPICalled': {
    readonly type: string;
    readonly args: readonly (RemoteValue & { readonly type: string })[];
    readonly executionContextId: number;
    readonly stackTrace?: { readonly callFrames: readonly { readonly url: string; readonly lineNumber: number }[] };
  };
  'Runtime.exceptionThrown': { readonly exceptionDetails: ExceptionDetails };
  'Runtime.executionContextDestroyed': { readonly executionContextId: number };
}
