import type { Unsubscribe } from './event.ts';
import type { Picture } from './tray.ts';
import type { Bounds } from './windows.ts';

export interface ScreenDisplay {
  readonly id: string;
  /** In the display's own pixels. */
  readonly bounds: Bounds;
  readonly primary: boolean;
}

export type ScreenSourceKind = 'screen' | 'window';

/** Something whose picture can be taken. Its id stays the same between listings. */
export interface ScreenSource {
  readonly id: string;
  readonly name: string;
  /** Of a screen. */
  readonly displayId?: string;
  /** Of a window's program. */
  readonly icon?: Picture;
}

export interface ScreenPicture {
  readonly width: number;
  readonly height: number;
  /** Blue, green, red and an unused byte for each pixel, row by row. */
  readonly pixels: Uint8Array;
}

/** The displays, and what other programs show on them. */
export interface Screens {
  displays(): Promise<readonly ScreenDisplay[]>;
  pointer(): Promise<{ readonly x: number; readonly y: number }>;
  /** A display was added, removed or changed. */
  onDisplaysChanged(listener: () => void): Unsubscribe;
  /** Windows of this program are left out. */
  list(kind: ScreenSourceKind): Promise<readonly ScreenSource[]>;
  /** Undefined for what is gone or hidden. A larger picture is scaled down to `longest` pixels on its longer side. */
  capture(sourceId: string, longest?: number): Promise<ScreenPicture | undefined>;
  /** For some seconds every program can take the picture of this window, also of parts that others cover. */
  uncover(sourceId: string): Promise<void>;
}

/** Keys that work whichever program has the focus. */
export interface GlobalShortcuts {
  /** `Ctrl+Alt+Shift+S`. False when another program has the keys; a malformed text is a type error. */
  register(accelerator: string, run: () => void): Promise<boolean>;
  unregister(accelerator: string): void;
  isRegistered(accelerator: string): boolean;
}
