/*
 * Turns a palette query into at most a handful of files from the current thread's folder, each
 * with an action that opens it.
 */
import { callPanel } from '../dock/dock-focus.ts';
import type { Hit } from '../palette/chooser.tsx';
import { firstOf } from '../palette/first-of.ts';
import { reach } from '../state/file-place.ts';
import type { Workspace } from '../state/workspace.ts';
import { folderOf, nameOf } from './path-names.ts';

const MOST_FILES = 5;

/** What the palette finds among the files that the open thread works with. */
export async function fileHits(workspace: Workspace, query: string): Promise<Hit[]> {
  const thread = workspace.currentThread();
  const folder = thread && workspace.folders.of(thread);
  // No thread, or a thread without a folder, means no hits, and nothing is searched.
  if (!folder) return [];
  const { place, tree, files } = folder;
  const { api, projectId, rest } = reach(workspace.api, place);
  const entries = await api.invoke('projectFiles:search', projectId, query, 'all', ...rest);
  const { shown, group } = firstOf(
    entries.filter((entry) => entry.kind === 'file'),
    MOST_FILES,
    'Files',
  );
  return shown.map(({ path }) => ({
    id: `file-${path}`,
    group,
    title: nameOf(path),
    where: folderOf(path),
    // Neither the tree nor the file is waited for, so the panel is called up at once, with the
    // editor's text as the place to go to.
    run: () => {
      void tree.reveal(path);
      void files.show(path);
      callPanel(workspace, 'files', '.cm-content');
    },
  }));
}
