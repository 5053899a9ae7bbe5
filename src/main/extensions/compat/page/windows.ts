import { type Callable, type Namespace, supply } from './interfaces.ts';
import type { Line } from './line.ts';

/** Nobody sees the engine's own windows: when an extension wants one in front, the app shows what stands in it. */
export function supplyWindows(line: Line): void {
  const windows = chrome['windows'] as Namespace | undefined;
  if (!windows) return;
  const update = (windows['update'] as Callable).bind(windows);
  supply(windows, 'update', (windowId: number, changes?: { focused?: boolean }, ...rest: unknown[]) => {
    if (changes?.focused) line.tell('window.focus', windowId);
    return update(windowId, changes, ...rest);
  });
}
