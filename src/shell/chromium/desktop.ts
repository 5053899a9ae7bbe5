import type { Bounds, WindowOptions } from '../windows.ts';
import type { BrowserPage } from './browser.ts';

/** One window as the desktop holds it. */
export interface DesktopWindow {
  /** The X window's number, where there is one. */
  readonly nativeId?: number;
  show(): void;
  hide(): void;
}

/** What the desktop does for windows and the browser cannot. */
export interface Desktop {
  /** Undefined where the desktop does not tell. */
  readonly screen: Bounds | undefined;
  /** False: nobody but the program moves the focus. */
  readonly movesFocus: boolean;
  /** Lets `open` open a window, and prepares that window on the desktop. */
  adopt(open: () => Promise<BrowserPage>, options: WindowOptions, hidden: boolean): Promise<DesktopWindow & { readonly page: BrowserPage }>;
  close(): void;
}

const nothing = (): void => {};

/** Windows are drawn off screen: hidden or not, they look the same to everybody. */
export const OFFSCREEN: Desktop = {
  screen: { x: 0, y: 0, width: 1920, height: 1080 },
  movesFocus: false,
  adopt: async open => ({ page: await open(), show: nothing, hide: nothing }),
  close: nothing,
};
