/** The curves that films move by, from 0 to 1. */
export const VIDEO_EASINGS = {
  // Each curve keeps 0 at 0 and 1 at 1. The in-out curves change formula at 0.5, where both halves
  // give 0.5, so there is no jump.
  linear: (t: number) => t,
  'ease-in-quad': (t: number) => t ** 2,
  'ease-out-quad': (t: number) => 1 - (1 - t) ** 2,
  'ease-in-out-quad': (t: number) => (t < 0.5 ? 2 * t ** 2 : 1 - (2 - 2 * t) ** 2 / 2),
  'ease-in-cubic': (t: number) => t ** 3,
  'ease-out-cubic': (t: number) => 1 - (1 - t) ** 3,
  'ease-in-out-cubic': (t: number) => (t < 0.5 ? 4 * t ** 3 : 1 - (2 - 2 * t) ** 3 / 2),
} as const satisfies Readonly<Record<string, (t: number) => number>>;
export type VideoEasing = keyof typeof VIDEO_EASINGS;
