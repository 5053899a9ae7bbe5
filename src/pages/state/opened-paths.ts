import type { OpenedPath } from '../../lib/types/project.ts';
import { draftFile } from '../composer/attachments.ts';
import type { Workspace } from './workspace.ts';

/** What the system hands to the app: a folder becomes a project, a file goes to the message that is being written. */
export function followOpenedPaths(workspace: Workspace): void {
  const { api } = workspace;
  api.on('openWith:paths', (paths) => void openPaths(workspace, paths));
  void api.invoke('openWith:consumePending').then(
    (paths) => openPaths(workspace, paths),
    () => undefined,
  );
}

async function openPaths(workspace: Workspace, paths: readonly OpenedPath[]): Promise<void> {
  if (!paths.length) return;
  await loaded(workspace);
  const folders = paths.filter(({ kind }) => kind === 'directory');
  for (const { path } of folders) {
    const project = await workspace.projects.open(path);
    if (project && path === folders.at(-1)?.path) await workspace.newThread(project.id);
  }
  const files = paths.filter(({ kind }) => kind === 'file').map(({ path, name }) => draftFile(path, name));
  if (!files.length) return;
  if (!workspace.openThread()) await workspace.newThread();
  const thread = workspace.openThread();
  if (!thread) return;
  const draft = workspace.drafts.of(thread).get();
  workspace.drafts.change(thread, {
    ...draft,
    files: [...draft.files.filter((each) => !files.some(({ path }) => path === each.path)), ...files],
  });
}

function loaded({ loading }: Workspace): Promise<void> {
  return new Promise((resolve) => {
    if (loading.get().state === 'ready') return resolve();
    const stop = loading.subscribe(() => {
      if (loading.get().state !== 'ready') return;
      stop();
      resolve();
    });
  });
}
