import type { Thread } from '../../lib/types/thread.ts';
import type { Workspace } from '../state/workspace.ts';

/** Shows what a server on another machine serves, in the browser beside the thread. */
export async function openPort(
  workspace: Workspace,
  { projectId, id: threadId }: Thread,
  vantleId: string,
  port: number,
  path = '',
): Promise<void> {
  const entrance = await workspace.api.invoke('vantle:openPort', vantleId, port);
  const { dockTabsOf } = await import('../browser/dock-tabs.ts');
  dockTabsOf(workspace).open({ projectId, threadId, url: entrance + path });
  workspace.navigation.openDock('browser');
}
