/** A part of the screen that the user chose to show. */
export interface ScreenshotCapture {
  path: string;
  width: number;
  height: number;
  /** Of the chosen part, where its picture was scaled down. */
  sourceWidth: number;
  sourceHeight: number;
  /** Milliseconds since the epoch. */
  capturedAt: number;
}

export type ScreenshotResult =
  | { status: 'captured'; capture: ScreenshotCapture }
  | { status: 'cancelled' | 'busy' }
  | { status: 'failed'; reason: string; title?: string };

export interface ShortcutRegistration {
  registered: boolean;
  reason?: 'unsupported-platform' | 'unbound' | 'reserved' | 'in-use' | 'invalid';
}
