import { closingDock } from '../dock/dock-focus.ts';
import type { Workspace } from './workspace.ts';

/** The chord that closes things closes what the reader is in; the window has its own button. */
export function followCloseKey(workspace: Workspace): void {
  const { api, navigation } = workspace;
  api.on('window:closeShortcut', () => {
    // A question that stands in the way is answered, not closed from behind.
    if (document.querySelector('.dialog')) return;
    const { palette, sheet, rail } = navigation.place.get();
    if (palette || sheet || rail) navigation.back();
    else if (document.activeElement?.closest('.dock, .head-dock')) closingDock(workspace, () => navigation.closeDock());
    else navigation.openThread(null);
  });
}
