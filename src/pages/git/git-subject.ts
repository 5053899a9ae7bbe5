import type { FilePlace } from '../state/file-place.ts';
import type { Workspace } from '../state/workspace.ts';

const GIT_VIEWS = ['changes', 'history', 'branches', 'stashes'] as const;
export type GitView = (typeof GIT_VIEWS)[number];

/** Where the project's Git page stands. */
export interface GitSubject {
  scopeBucketId: string | undefined;
  view: GitView;
  /** The id of an item of that view. */
  chosen: string | undefined;
}

export function openGit(
  { navigation }: Workspace,
  { projectId, scopeBucketId = '' }: FilePlace,
  view: GitView = 'changes',
  chosen = '',
): void {
  navigation.openProject(projectId, 'git', new URLSearchParams({ scope: scopeBucketId, view, chosen }).toString());
}

export function parseGitSubject(subject: string | undefined): GitSubject {
  const fields = new URLSearchParams(subject);
  return {
    scopeBucketId: fields.get('scope') || undefined,
    view: GIT_VIEWS.find((view) => view === fields.get('view')) ?? 'changes',
    chosen: fields.get('chosen') || undefined,
  };
}
