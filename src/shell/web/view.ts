import type { KeyInput } from '../../lib/key-chords.ts';
import type { WordPlace } from '../../lib/spelling/misspelled.ts';
import type {
  KeyAction,
  MouseAction,
  PageDialog,
  PageDialogAnswer,
  Point,
  Rectangle,
  Size,
} from '../../lib/windows/view-layers.ts';
import type { Unsubscribe, VetoableEvent } from '../event.ts';
import type { PageGone } from '../page-contents.ts';
import type { AppWindow } from '../windows.ts';
import type { WebSession } from './session.ts';

export interface HistoryEntry {
  readonly url: string;
  readonly title: string;
  /** Of the active entry only: what brings the page back as it was left. */
  readonly pageState?: string;
}

export interface NavigationHistory {
  readonly entries: readonly HistoryEntry[];
  readonly index: number;
}

export interface NavigationRequest extends VetoableEvent {
  readonly url: string;
  readonly frame: ViewFrame;
  readonly isRedirect: boolean;
}

export interface NavigationCommit {
  readonly url: string;
  /** 200 for a document that no server sent. */
  readonly status: number;
  readonly statusText: string;
}

/** Also the fields of the error with which `load` fails. */
export interface NavigationFailure {
  readonly url: string;
  /** The engine's number; -3 for a navigation that was given up. */
  readonly code: number;
  readonly description: string;
}

/** The events are the main frame's and come in this order: started, committed or failed, document ready, loaded. */
export interface ViewNavigation {
  /** Empty before the first navigation; after a failed one, the address that was tried. */
  readonly url: string;
  readonly title: string;
  readonly isLoading: boolean;
  readonly canGoBack: boolean;
  readonly canGoForward: boolean;
  /** The page is the answer to a form, which another loading would send again. */
  readonly answersForm: boolean;
  /** The engine's own page stands in for one that failed, or that had an error status and no content. */
  readonly showsErrorPage: boolean;
  readonly history: NavigationHistory;
  /** Settles when the page has loaded. Like `reload`, it revives a page that is gone and frees one that hangs. */
  load(url: string): Promise<void>;
  /** Gives a view that has loaded nothing this history, and loads only its active entry. */
  restore(history: NavigationHistory): Promise<void>;
  /** Asks the person first where that sends a form again. What they have typed goes, unless it `keepsWords`. */
  reload(options?: { readonly ignoreCache?: boolean; readonly keepsWords?: boolean }): void;
  /** By -1 back, by 1 forward; nothing at the ends. */
  go(by: number): void;
  stop(): void;
  /** Settles once no other document is on its way. What has come may still be loading its parts. */
  arrived(): Promise<void>;
  /** Has the page ask about unsaved work as if it were left. It stays; false when the person wants that. */
  mayLeave(): Promise<boolean>;
  /** Ends the script that runs. One without end keeps the page from everything else. */
  endScript(): void;
  /** The page wants another document in one of its frames, or is redirected. Other programs' addresses never load. */
  onRequest(listener: (request: NavigationRequest) => void): Unsubscribe;
  onStarted(listener: (url: string) => void): Unsubscribe;
  onCommitted(listener: (commit: NavigationCommit) => void): Unsubscribe;
  /** Not for a navigation that was given up. */
  onFailed(listener: (failure: NavigationFailure) => void): Unsubscribe;
  onDocumentReady(listener: () => void): Unsubscribe;
  onLoaded(listener: () => void): Unsubscribe;
}

/** Where a view is: in a window, parked, or nowhere. Nowhere it loads and runs scripts, but paints nothing. */
export interface ViewSurface {
  readonly state: 'shown' | 'parked' | 'nowhere';
  /** In the window's page; at 0, 0 unless shown. */
  readonly bounds: Rectangle;
  /** Above the views that are there already, and below the window's own menus, dialogs and notices. */
  show(window: AppWindow, bounds: Rectangle): void;
  /** Lays the page out at this size and lets it go on as if it were seen, without sending pictures. */
  park(size: Size): void;
  release(): void;
  /** A page that is not shown draws about once a second, and takes the pointer as slowly; meanwhile it keeps full pace. */
  whilePainting<T>(job: () => Promise<T>): Promise<T>;
  /** Only a view that is shown can have the keyboard, and no page can take it by itself. */
  focus(): void;
  /** Hands the keyboard back to the window's page. */
  blur(): void;
  isFocused(): boolean;
}

export interface ViewKey extends Omit<KeyInput, 'withheld'>, VetoableEvent {}

export type EditCommand = 'undo' | 'redo' | 'cut' | 'copy' | 'paste' | 'pasteAndMatchStyle' | 'delete' | 'selectAll';

/** Trusted input, wherever the view is. Points are the page's own pixels. Each settles when the page has taken it. */
export interface ViewInput {
  /** When the person last pressed a key or a button on the page, by `performance.now()`. */
  readonly pressedAt: number;
  mouse(action: MouseAction): Promise<void>;
  key(action: KeyAction): Promise<void>;
  insertText(text: string): Promise<void>;
  /** For the person: copying and pasting use the desktop's clipboard. */
  edit(command: EditCommand): Promise<void>;
  /** Puts a word in the place of another in the `writing` that the last `onContextMenu` told of. */
  replaceWord(word: WordPlace, by: string): Promise<void>;
  /** The picture that the last `onContextMenu` told of. */
  copyImage(): Promise<void>;
  /** The person's keys, before the page sees them. */
  onKey(listener: (key: ViewKey) => void): Unsubscribe;
}

/** A page's alerts, questions and sign-ins are put to the person while its view is shown. Its scripts wait meanwhile. */
export interface ViewDialogs {
  readonly open: PageDialog | undefined;
  /** Says in each dialog whose page it is. */
  label: string | null;
  answer(answer: PageDialogAnswer): void;
  onOpened(listener: (dialog: PageDialog) => void): Unsubscribe;
}

export interface FindOptions {
  readonly forward: boolean;
  /** False begins a new search. */
  readonly findNext: boolean;
  readonly matchCase: boolean;
}

export interface FindReport {
  readonly requestId: number;
  readonly matches: number;
  readonly activeMatchOrdinal: number;
}

export interface ViewFinder {
  /** Answers the request's number before any report. */
  find(text: string, options: FindOptions): number;
  stop(action: 'clearSelection' | 'keepSelection' | 'activateSelection'): void;
  onReport(listener: (report: FindReport) => void): Unsubscribe;
}

/** They take the lower part of the view's place. */
export interface ViewDevTools {
  readonly isOpen: boolean;
  /** With a point of the view: on the element there. */
  open(inspect?: Point): Promise<void>;
  close(): void;
  onOpenLink(listener: (url: string) => void): Unsubscribe;
}

export interface EvaluateOptions {
  /** The name of a world that shares the document, but no script's values, with the page. */
  readonly world?: string;
  readonly userGesture?: boolean;
}

/** One object for as long as the frame exists, also across sites. */
export interface ViewFrame {
  readonly id: string;
  readonly parent: ViewFrame | null;
  readonly url: string;
  readonly name: string;
  readonly detached: boolean;
  /** Answers plain data. Waits for a promise without limit, and fails with the page's message or when the document goes. */
  evaluate(source: string, options?: EvaluateOptions): Promise<unknown>;
  /** `source` evaluates to a file field. */
  setInputFiles(source: string, paths: readonly string[]): Promise<void>;
}

export interface ConsoleMessage {
  readonly level: 'debug' | 'info' | 'warning' | 'error';
  readonly message: string;
  readonly sourceId: string;
  readonly lineNumber: number;
  readonly frameUrl: string | null;
}

/** The point counts from the view's corner. */
export interface ContextMenuFacts extends Point {
  readonly frameUrl: string;
  readonly linkUrl: string;
  readonly linkText: string;
  readonly mediaType: 'none' | 'image' | 'video' | 'audio';
  readonly srcUrl: string;
  readonly selectionText: string;
  readonly isEditable: boolean;
  /** What is written around the point, and the point's place in it. Null where the page or its language wants no checks. */
  readonly writing: { readonly text: string; readonly at: number } | null;
  readonly editFlags: Readonly<
    Record<'canUndo' | 'canRedo' | 'canCut' | 'canCopy' | 'canPaste' | 'canDelete' | 'canSelectAll', boolean>
  >;
}

export interface WindowOpenRequest {
  /** May be empty. */
  readonly url: string;
  readonly disposition: 'new-window' | 'foreground-tab' | 'background-tab';
  /** As in a call of `window.open`. */
  readonly features: string;
}

/** Refuses with null, or answers what takes the new view in. Its opener, a posted form and its own `close()` work. */
export type WindowOpenHandler = (request: WindowOpenRequest) => ((view: View) => void) | null;

export type UnsupportedFeature = 'screen-sharing' | 'passkeys' | 'devices' | 'frame-printing';

/** What the page or the person's wheel asks for, and only the app can do. */
export type ViewWish = 'print' | 'zoomIn' | 'zoomOut';

export interface CaptureOptions {
  /** A part of the document in its own pixels, also beyond the viewport. */
  readonly clip?: Rectangle;
  /** JPEG of this quality; otherwise PNG. */
  readonly quality?: number;
}

/** One page of the web. It outlives its documents, their crashes and its session's process. */
export interface View {
  /** Unique among all views. */
  readonly id: number;
  readonly session: WebSession;
  readonly navigation: ViewNavigation;
  readonly surface: ViewSurface;
  readonly input: ViewInput;
  readonly dialogs: ViewDialogs;
  readonly finder: ViewFinder;
  readonly devTools: ViewDevTools;
  readonly mainFrame: ViewFrame;
  readonly isAudible: boolean;
  readonly isMuted: boolean;
  /** While it is shown, the page has not answered for seconds. A reload frees it. */
  readonly isHanging: boolean;
  readonly zoomFactor: number;
  isDestroyed(): boolean;
  /** The main frame first, and each frame before those in it. */
  frames(): ViewFrame[];
  /** Of the process that draws the page. The first call after a navigation only begins to find it out. */
  getProcessId(): number | undefined;
  /** The number by which extensions know the page. */
  extensionTabId(): Promise<number>;
  setMuted(muted: boolean): void;
  /** For all pages of the site in this session. */
  setZoomFactor(factor: number): void;
  /** A sheet for the current document that yields to the page's own. Answers what takes it out again. */
  insertUserStyle(css: string): Promise<() => Promise<void>>;
  /** In device pixels, wherever the view is. */
  capture(options?: CaptureOptions): Promise<Uint8Array>;
  /** On a sheet of the given size it looks as on the screen; otherwise it is printed as its CSS wants it. */
  printToPdf(sheet?: Size): Promise<Uint8Array>;
  /** The page with all it shows, as one MHTML text. */
  archive(): Promise<string>;
  /** Without a handler no window opens. */
  setWindowOpenHandler(handler: WindowOpenHandler): void;
  /** Asks the page nothing. */
  close(): void;
  /** For somebody who may hand the view on: answers what ends all listening that the job begins before it returns. */
  follow(job: () => void): Unsubscribe;
  /** Address, title, loading, history, sound, zoom, developer tools, or whether the page hangs. */
  onChanged(listener: () => void): Unsubscribe;
  onFavicon(listener: (url: string) => void): Unsubscribe;
  onConsole(listener: (message: ConsoleMessage) => void): Unsubscribe;
  /** The address of the link under the pointer; empty when it has left. */
  onTargetUrl(listener: (url: string) => void): Unsubscribe;
  /** The person's right click, unless the page took it. */
  onContextMenu(listener: (facts: ContextMenuFacts) => void): Unsubscribe;
  /** The page asked for what no view can do, and was refused. */
  onUnsupported(listener: (feature: UnsupportedFeature) => void): Unsubscribe;
  onWish(listener: (wish: ViewWish) => void): Unsubscribe;
  /** The page's process, or the session's, has ended. */
  onGone(listener: (gone: PageGone) => void): Unsubscribe;
  /** Once; also when the page closed itself. */
  onClosed(listener: () => void): Unsubscribe;
}
