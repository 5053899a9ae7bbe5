import { deriveRepoNameFromUrl } from '../../lib/workspace/repo-name.ts';
import type { Workspace } from '../state/workspace.ts';

/** Clones below the chosen folder, or among the app's own, where git can ask its questions; then opens the project. Done once it has begun. */
export async function cloneRepository(workspace: Workspace, url: string, folder: string | null): Promise<void> {
  const { api, terminals } = workspace;
  const { command, args, destination, repoName } = await api.invoke('git:cloneHandoff', {
    url,
    ...(folder && { destination: cloneTarget(folder, url) }),
  });
  workspace.cloneAddress.set(url);
  void terminals.run({ kind: 'terminal', command, args, title: `Clone ${repoName}` }).then(async (exitCode) => {
    if (exitCode !== 0) return;
    workspace.cloneAddress.set('');
    terminals.endHandoff();
    await workspace.beginIn(destination);
  });
}

export const cloneTarget = (folder: string, url: string): string => pathBelow(folder, deriveRepoNameFromUrl(url));

export function pathBelow(folder: string, name: string): string {
  const separator = folder.includes('\\') ? '\\' : '/';
  return `${folder.replace(/[\\/]+$/, '')}${separator}${name}`;
}
