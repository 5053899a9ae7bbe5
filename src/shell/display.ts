/** Whether somebody can see windows here; otherwise they are drawn off screen. */
export function hasDisplay(
  { DISPLAY, WAYLAND_DISPLAY }: NodeJS.ProcessEnv = process.env,
  platform = process.platform,
): boolean {
  return platform === 'darwin' || platform === 'win32' || Boolean(DISPLAY || WAYLAND_DISPLAY);
}
