import { reach, type FilePlace } from '../state/file-place.ts';
import type { Workspace } from '../state/workspace.ts';

export const isWebPage = (path: string): boolean => /\.x?html?$/i.test(path);

/** The app serves the folder to this machine, so that a page finds its scripts and pictures as it would on the web. */
async function serve({ api: own }: Workspace, place: FilePlace, path: string): Promise<string> {
  const { api, projectId, rest } = reach(own, place);
  return (await api.invoke('directoryPreview:open', projectId, path, ...rest)).url;
}

export async function openInBrowser(workspace: Workspace, place: FilePlace, path: string): Promise<void> {
  const { notices, navigation } = workspace;
  const thread = workspace.currentThread();
  const hasGoneOn = navigation.watch();
  const url = await notices.attempt(() => serve(workspace, place, path));
  if (!url) return;
  if (!thread) return void window.open(url, '_blank', 'noreferrer');
  const { dockTabsOf } = await import('../browser/dock-tabs.ts');
  dockTabsOf(workspace).open({ projectId: thread.projectId, threadId: thread.id, url });
  if (!hasGoneOn()) navigation.openDock('browser');
}

/** Where a page of the folder is served, by the name that agents give it: `index.html`. */
export async function addressOfPage(workspace: Workspace, place: FilePlace, name: string): Promise<string | null> {
  const isOurs = isWebPage(name) && !/^https?:/i.test(name);
  const path = isOurs ? await workspace.citedFiles.find(place, name) : null;
  return path && serve(workspace, place, path);
}
