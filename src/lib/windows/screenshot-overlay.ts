/** Between the program and the windows in which the user chooses a part of the screen. */
export const SCREENSHOT_OVERLAY_CHANNELS = {
  frame: 'screenshot-overlay:frame',
  ready: 'screenshot-overlay:ready',
  select: 'screenshot-overlay:select',
  cancel: 'screenshot-overlay:cancel',
  fail: 'screenshot-overlay:fail',
} as const;

/** The still picture of one display: blue, green, red and an unused byte for each pixel. */
export interface OverlayFrame {
  pixels: Uint8Array;
  width: number;
  height: number;
}

export interface OverlaySelection {
  png: Uint8Array;
  /** Of the chosen part, in the display's own pixels. */
  sourceWidth: number;
  sourceHeight: number;
}

export interface ScreenshotOverlayBridge {
  frame(): Promise<OverlayFrame>;
  ready(): void;
  select(selection: OverlaySelection): void;
  cancel(): void;
  fail(reason: string): void;
}

/** The longest side of a picture that agents get: models scale larger ones down anyway, and charge for their size. */
export const MAX_SCREENSHOT_DIMENSION = 1_568;
