/*
 * Looks up the query among the files of the open folder and turns the matches into palette hits.
 * Running one opens the files dock, then reveals the file in the tree and shows it.
 */
import { useOpenFolder } from '../files/use-open-folder.ts';
import { restOf } from '../state/file-place.ts';
import { folderAbove } from '../files/file-tree.ts';
import { useWorkspace } from '../state/workspace.ts';
import { useAnswer } from '../ui/use-answer.ts';
import type { Hit } from './chooser.tsx';

const MOST_FILES = 5;

/** Files of the folder that the open thread works in. */
export function useFoundFiles(query: string): readonly Hit[] {
  const { api, navigation } = useWorkspace();
  const folder = useOpenFolder();
  // Without a folder, or with fewer than two characters, the callback below answers an empty list
  // and makes no call.
  const wanted = folder && query.length > 1 ? query : '';
  const answer = useAnswer(wanted, async () =>
    folder && wanted
      ? api.invoke('projectFiles:search', folder.place.projectId, wanted, 'all', ...restOf(folder.place))
      : [],
  );
  if (!folder) return [];
  // Folders are filtered out before the cut, so they do not use up the five places.
  return (answer?.value ?? [])
    .filter((entry) => entry.kind === 'file')
    .slice(0, MOST_FILES)
    .map(({ name, path }): Hit => ({
      id: `file-${path}`,
      group: 'Files',
      title: name,
      where: folderAbove(path),
      run: () => {
        navigation.openDock('files');
        void folder.tree.reveal(path);
        void folder.files.show(path);
      },
    }));
}
