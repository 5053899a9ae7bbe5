import type { OpenedPath } from '../../lib/types/project.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { draftFile } from '../composer/attachments.ts';
import { keyOfPlace, placeOfThread } from './file-place.ts';
import type { Whereabouts } from './navigation.ts';
import { once } from './store.ts';
import type { Workspace } from './workspace.ts';

/** What the system hands to the app: a folder becomes a project, a file opens in the editor of the project that holds it. */
export function followOpenedPaths(workspace: Workspace): void {
  const { api, folders, navigation } = workspace;
  api.on('openWith:paths', (paths) => void openPaths(workspace, paths, navigation.whereabouts));
  const start = navigation.whereabouts;
  const takeIn = async (): Promise<void> =>
    openPaths(workspace, await api.invoke('openWith:consumePending').catch(() => []), start);
  void takeIn();
  void folders.opened.recovered.then(async () => {
    const left = folders.opened.unsaved();
    const [first] = left;
    if (first === undefined) return;
    // A file that no project holds is read and saved only while it is open, and this start of the app knows of none.
    await api.invoke('openWith:openPaths', left).catch(() => undefined);
    await takeIn();
    // Nobody hands over one that is gone, or lies on a disk that is not there. Its words stand on this page alone.
    await once(workspace.loading, ({ state }) => state === 'ready');
    navigation.openPage('opened-file', first);
  });
}

async function openPaths(workspace: Workspace, paths: readonly OpenedPath[], from: Whereabouts): Promise<void> {
  if (!paths.length) return;
  const folders = paths.filter(({ kind }) => kind === 'directory').map(({ path }) => path);
  // Whoever types before it is there doesn't mean what they had open last.
  if (folders.length > 0) workspace.earlyWords.expect();
  await once(workspace.loading, ({ state }) => state === 'ready');
  await openFolders(workspace, folders, from);
  for (const { path, kind } of paths) if (kind === 'file') await openFile(workspace, path);
}

/** Makes them all projects, and begins a thread in the last one. */
export async function openFolders(workspace: Workspace, folders: readonly string[], from?: Whereabouts): Promise<void> {
  for (const folder of folders)
    await (folder === folders.at(-1) ? workspace.beginIn(folder, undefined, from) : workspace.projects.open(folder));
}

async function openFile(workspace: Workspace, path: string): Promise<void> {
  const { api, folders, navigation } = workspace;
  // Its folder may have become a project since, whose editor does not have the words that are not saved yet.
  const isWritten = folders.opened.unsaved().includes(path);
  const owner = isWritten ? null : await api.invoke('projectFiles:findOwner', path).catch(() => null);
  const thread = owner && (await threadInFolderOf(workspace, owner.projectId));
  if (!thread) {
    await folders.opened.show(path);
    return navigation.openPage('opened-file', path);
  }
  const { tree, files } = folders.of(thread);
  void tree.reveal(owner.relativePath);
  await files.show(owner.relativePath);
  // The page shows the files of the open thread, which the reader may have chosen meanwhile.
  if (workspace.currentThread()?.id === thread.id) navigation.openPage('files');
}

/** Opens a conversation that works in the project's own folder, not in another checkout or on another machine. */
async function threadInFolderOf(workspace: Workspace, projectId: string): Promise<Thread | undefined> {
  const { navigation, threads } = workspace;
  const isThere = (thread: Thread | undefined): boolean =>
    thread !== undefined && keyOfPlace(placeOfThread(thread)) === keyOfPlace({ projectId });
  const open = workspace.currentThread();
  if (isThere(open)) return open;
  const [latest] = threads
    .ofProject(projectId)
    .filter(isThere)
    .sort((a, b) => b.lastActivity - a.lastActivity);
  if (latest) navigation.openThread(latest.id);
  const thread = latest ?? (await workspace.newThread(projectId));
  return isThere(thread) ? thread : undefined;
}

/** Adds files to the message that is being written. */
export async function attachFiles(workspace: Workspace, paths: readonly string[]): Promise<void> {
  const thread = workspace.currentThread() ?? (await workspace.newThread()) ?? workspace.currentThread();
  if (thread)
    workspace.drafts.attach(
      thread,
      paths.map((path) => draftFile(path)),
    );
}
