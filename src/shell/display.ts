/** By the names that X and Wayland give them; a program may know only one of the two. */
export type Screens = readonly (string | null)[];

export function screensOf({ DISPLAY, WAYLAND_DISPLAY }: NodeJS.ProcessEnv = process.env): Screens {
  return [DISPLAY?.replace(/\.\d+$/, '') || null, WAYLAND_DISPLAY || null];
}

/** Whether who looks at the ones certainly doesn't see the others. */
export function areApart(ones: Screens, others: Screens): boolean {
  const known = ones.map((one, index) => [one, others[index]] as const).filter(([one, other]) => one && other);
  return known.length > 0 && known.every(([one, other]) => one !== other);
}

/** Whether somebody can see windows here; otherwise they are drawn off screen. */
export function hasDisplay(
  { DISPLAY, WAYLAND_DISPLAY }: NodeJS.ProcessEnv = process.env,
  platform = process.platform,
): boolean {
  return platform === 'darwin' || platform === 'win32' || Boolean(DISPLAY || WAYLAND_DISPLAY);
}
