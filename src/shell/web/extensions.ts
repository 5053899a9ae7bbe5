import type { Unsubscribe } from '../event.ts';
import type { View } from './view.ts';

/** A page of an extension that nobody sees, and that is no tab. */
export interface HiddenPage {
  /** Settles when it is closed or has gone with the session's process, or when it has crashed alone. */
  readonly ended: Promise<'closed' | 'crashed'>;
  /** Answers plain data. Waits for a promise without limit. */
  evaluate(source: string): Promise<unknown>;
  close(): void;
}

/** What an extension's `webNavigation` interface tells of a page. */
export interface WebNavigationEvent {
  readonly name: string;
  readonly details: Readonly<Record<string, unknown>>;
}

/** The extensions of a session. Each process of the session loads them before its pages. */
export interface SessionExtensions {
  /**
   * Of an unpacked extension, whose folder may still be in the making. Loading it again reads its files anew. It can read
   * no other file of the disk.
   */
  load(id: string, folder: string | Promise<string>): Promise<void>;
  /** Settles when the worker of a loaded extension has run, and hears what happens from then on. */
  untilListening(id: string): Promise<void>;
  /** What it has stored stays. */
  unload(id: string): Promise<void>;
  /** Deletes all that an extension has ever stored in the session, whose files may be gone. It must be unloaded. */
  erase(id: string): Promise<void>;
  /** A new process has loaded them. */
  onRestarted(listener: () => void): Unsubscribe;
  openHiddenPage(url: string): Promise<HiddenPage>;
  /** Extensions take this page for the one that the person looks at. */
  bringToFront(view: View): Promise<void>;
  /** Presses an extension's button for a page. Answers the pop-up, of a size of its own, if one is `expected`. */
  pressButton(id: string, view: View, expected: boolean): Promise<View | null>;
  /** Whether an extension has given it a window of its own. */
  isInPopupWindow(view: View): Promise<boolean>;
  /** The person has installed it to do that. */
  allowUserScripts(id: string): Promise<void>;
  /** Pages are followed while somebody listens. */
  onNavigation(listener: (event: WebNavigationEvent) => void): Unsubscribe;
  /** Null for a page that the session does not have. */
  framesOf(tabId: number): Promise<readonly Readonly<Record<string, unknown>>[] | null>;
}
