import type { KeyChord, KeyInput } from '../lib/key-chords.ts';
import type { Unsubscribe, VetoableEvent } from './event.ts';

export type { KeyChord, KeyInput };

type PageGoneReason = 'clean-exit' | 'killed' | 'crashed' | 'oom';

export interface PageGone {
  readonly reason: PageGoneReason;
  /** The signal's number for a killed page. */
  readonly exitCode: number;
}

export interface LoadFailure {
  readonly message: string;
  /** The person gave it up, by Escape. */
  readonly wasStopped: boolean;
}

/** Something that the page made and offered for download. */
export interface BlobDownload {
  readonly url: string;
  readonly name: string;
  /** Holds the bytes; the listener removes it. Null where the browser could not write them, as on a full disk. */
  readonly file: string | null;
}

export interface NavigationEvent extends VetoableEvent {
  /** The app's own documents appear under their `file:` address. */
  readonly url: string;
}

/**
 * The page inside a window. Except for `send` and the questions, members of a closed window's page
 * fail with "The page was destroyed".
 */
export interface PageContents {
  readonly id: number;
  /** The current document's address; the app's own documents appear under their `file:` address. */
  getURL(): string;
  isDestroyed(): boolean;
  isCrashed(): boolean;
  isLoadingMainFrame(): boolean;
  /** The system's number for the process that shows the page, which pages may share. Known a moment after it was first asked for. */
  getProcessId(): number | undefined;
  /** Returns at once. A page that is loading, crashed or closed does not get the event. */
  send(channel: string, ...args: unknown[]): void;
  /** Also revives a crashed page. */
  reload(): void;
  getZoomFactor(): number;
  setZoomFactor(factor: number): void;
  openDevTools(): void;
  /** Lets the drag that the person may begin now carry these files to other programs. */
  offerFiles(paths: readonly string[]): Promise<void>;
  /** The page as PNG. */
  capture(): Promise<Uint8Array>;
  /** Ends the page's process, as a way out of a page that hangs. */
  forceCrash(): void;
  /** Keys that the page must not see. Replaces the former list, and survives reloads. */
  withholdKeys(chords: readonly KeyChord[]): void;
  /** Every key pressed or released in the page. */
  onKey(listener: (input: KeyInput) => void): Unsubscribe;
  onLoaded(listener: () => void): Unsubscribe;
  /** The document is gone: the page loads anew, has crashed or was closed. */
  onDocumentEnded(listener: () => void): Unsubscribe;
  onLoadFailed(listener: (failure: LoadFailure) => void): Unsubscribe;
  /** The page wants its window to show another document. Pages outside the app never load, whatever listeners say. */
  onNavigate(listener: (event: NavigationEvent) => void): Unsubscribe;
  /** A link or script asked for a window of its own. None is opened: the listener decides what to do with the address. */
  onOpenWindow(listener: (url: string) => void): Unsubscribe;
  /** Downloads of other addresses are cancelled. */
  onBlobDownload(listener: (download: BlobDownload) => void): Unsubscribe;
  onGone(listener: (gone: PageGone) => void): Unsubscribe;
  onUnresponsive(listener: () => void): Unsubscribe;
  onResponsive(listener: () => void): Unsubscribe;
}
