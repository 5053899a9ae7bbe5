import { reach, type FilePlace } from '../state/file-place.ts';
import type { Workspace } from '../state/workspace.ts';

export const isWebPage = (path: string): boolean => /\.x?html?$/i.test(path);

/** The app serves the folder to this machine, so that a page finds its scripts and pictures as it would on the web. */
export async function openInBrowser(workspace: Workspace, place: FilePlace, path: string): Promise<void> {
  const { notices, navigation } = workspace;
  const { api, projectId, rest } = reach(workspace.api, place);
  const served = await notices.attempt(() => api.invoke('directoryPreview:open', projectId, path, ...rest));
  const thread = workspace.currentThread();
  if (!served) return;
  if (!thread) return void window.open(served.url, '_blank', 'noreferrer');
  const { dockTabsOf } = await import('../browser/dock-tabs.ts');
  dockTabsOf(workspace).open({ projectId: thread.projectId, threadId: thread.id, url: served.url });
  navigation.openDock('browser');
}
