import type { Bounds, WindowOptions } from '../windows.ts';
import type { BrowserPage } from './browser.ts';

/** One window as the desktop holds it. */
export interface DesktopWindow {
  /** The X window's number, where there is one. */
  readonly nativeId?: number;
  show(): void;
  hide(): void;
  /** Where the browser cannot give it the focus. */
  focus?(): void;
}

export interface NewDesktopWindow {
  readonly options: WindowOptions;
  readonly hidden: boolean;
  /** Lets the browser open the window. */
  open(): Promise<BrowserPage>;
  /** Called whenever the window gains or loses the focus. */
  focusMoved(focused: boolean): void;
}

/** What the desktop does for windows and the browser cannot. */
export interface Desktop {
  /** Undefined where the desktop does not tell. */
  readonly screen: Bounds | undefined;
  /** False: the shell goes by what the program last asked for. */
  readonly reportsFocus: boolean;
  /** Has a window opened and prepares it on the desktop. */
  adopt(window: NewDesktopWindow): Promise<{ readonly page: BrowserPage; readonly desktop: DesktopWindow }>;
}

const UNMANAGED: DesktopWindow = { show: () => {}, hide: () => {} };
const adopt: Desktop['adopt'] = async (window) => ({ page: await window.open(), desktop: UNMANAGED });

/** Windows are drawn off screen: hidden or not, they look the same to everybody. */
export const OFFSCREEN: Desktop = { screen: { x: 0, y: 0, width: 1920, height: 1080 }, reportsFocus: false, adopt };

/** A desktop that lets no program touch its windows: they are always shown, with a frame. */
export const UNTOUCHABLE: Desktop = { screen: undefined, reportsFocus: false, adopt };
