import type { DisplaySourceKind } from '../../lib/types/display.ts';

/** Few sizes, so that a panel that is being resized does not ask for a new one with each step. */
const STEPS = [320, 480, 640, 960, 1280, 1600, 1920, 2560, 3840] as const;

export function quantizeDemand(longest: number): number {
  return STEPS.find((step) => step >= longest) ?? STEPS[STEPS.length - 1] ?? longest;
}

/** Between the beginnings of two pictures. */
const INTERVALS_MS: Readonly<Record<DisplaySourceKind, number>> = {
  android: 400,
  ios: 400,
  'desktop-screen': 700,
  'desktop-window': 600,
};
const LEAST_PAUSE_MS = 50;
/** On a computer that has more to do than it can. */
const SHORT_FACTOR = 3;

interface LastPicture {
  elapsedMs: number;
  captureMs: number;
  isShort: boolean;
}

/** The pause before the next picture; at least half as long as the last one took. */
export function nextDelayMs(kind: DisplaySourceKind, { elapsedMs, captureMs, isShort }: LastPicture): number {
  const interval = INTERVALS_MS[kind] * (isShort ? SHORT_FACTOR : 1);
  return Math.max(LEAST_PAUSE_MS, captureMs / 2, interval - elapsedMs);
}
