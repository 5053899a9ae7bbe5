import type { Thread } from '../../lib/types/thread.ts';
import { isRemoteVantleId } from '../../lib/vantles/vantle.ts';
import type { Workspace } from '../state/workspace.ts';

const HTTP_PORT = 80;

export const isServedThere = (href: string): boolean =>
  /^http:\/\/(localhost|127\.0\.0\.1|0\.0\.0\.0|\[::1?\])([:/?#]|$)/i.test(href) && URL.canParse(href);

/**
 * What is served on another machine is shown from there: this computer has something else at that address. Answers whether
 * the address is such a one.
 */
export function openServed(
  workspace: Workspace,
  thread: Thread | undefined,
  vantleId: string | undefined,
  href: string,
): boolean {
  if (!isRemoteVantleId(vantleId) || !isServedThere(href)) return false;
  const { port, pathname, search, hash } = new URL(href);
  const path = pathname.slice(1) + search + hash;
  void workspace.notices.attempt(() => openPort(workspace, thread, vantleId, Number(port) || HTTP_PORT, path));
  return true;
}

/** Shows what a server on another machine serves, in the browser beside the thread or in one of its own. */
export async function openPort(
  workspace: Workspace,
  thread: Thread | undefined,
  vantleId: string,
  port: number,
  path = '',
): Promise<void> {
  const hasGoneOn = workspace.navigation.watch();
  const entrance = await workspace.api.invoke('vantle:openPort', vantleId, port);
  if (!thread) return void window.open(entrance + path, '_blank', 'noreferrer');
  const { projectId, id: threadId } = thread;
  const { dockTabsOf } = await import('../browser/dock-tabs.ts');
  dockTabsOf(workspace).open({ projectId, threadId, url: entrance + path });
  if (!hasGoneOn()) workspace.navigation.openDock('browser');
}
