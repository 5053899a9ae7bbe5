import type { Unsubscribe, VetoableEvent } from './event.ts';
import type { PageContents } from './page-contents.ts';

export interface Bounds {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

export interface WindowOptions {
  /** The `file:` address of a document in the pages folder; query and fragment are kept. */
  readonly url: string;
  readonly width: number;
  readonly height: number;
  /** Without a position the window is centred. */
  readonly x?: number;
  readonly y?: number;
  /** False: painted but hidden until `show()`. */
  readonly show?: boolean;
  /** Appears without the keyboard, which only `focus` gives it. */
  readonly unfocused?: boolean;
  /** Absolute path of the built script that runs before the page's own code; without one the page has no channels. */
  readonly bridge?: string;
  /** `--name=value` switches for the bridge script. */
  readonly pageArguments?: readonly string[];
  /** False: no title bar and border. */
  readonly frame?: boolean;
  /** Held only where the desktop can be told. */
  readonly leastSize?: { readonly width: number; readonly height: number };
  /** Absolute path of a PNG for the desktop's panel and window switcher. */
  readonly icon?: string;
  readonly resizable?: boolean;
  readonly skipTaskbar?: boolean;
  readonly alwaysOnTop?: boolean;
  /** Lies exactly at its bounds, over everything, panels included; for a choice on the whole display. Only where `Screens` are. */
  readonly covers?: boolean;
}

/** State is answered from what the desktop last reported; changes are asked for and reported by events. */
export interface AppWindow {
  readonly id: number;
  readonly contents: PageContents;
  show(): void;
  hide(): void;
  focus(): void;
  minimize(): void;
  maximize(): void;
  /** Back from minimized or maximized. */
  restore(): void;
  isVisible(): boolean;
  isFocused(): boolean;
  isMinimized(): boolean;
  isMaximized(): boolean;
  isDestroyed(): boolean;
  getBounds(): Bounds;
  /** The bounds the window has when it is neither maximized nor minimized. */
  getNormalBounds(): Bounds;
  setBounds(bounds: Partial<Bounds>): void;
  /** Closes the window unless an `onClose` listener refuses. */
  close(): void;
  /** Closes the window and asks nobody; `onClosed` is still raised. */
  destroy(): void;
  /** Moved, resized, minimized, maximized or restored. */
  onBoundsChanged(listener: (bounds: Bounds) => void): Unsubscribe;
  /** Once: the first document has painted. */
  onFirstFrame(listener: () => void): Unsubscribe;
  onClose(listener: (event: VetoableEvent) => void): Unsubscribe;
  onClosed(listener: () => void): Unsubscribe;
}

export interface Windows {
  create(options: WindowOptions): AppWindow;
  /** Every window that is not destroyed, oldest first. */
  all(): readonly AppWindow[];
  focused(): AppWindow | null;
}
