import { resolveRepositoryIdentity } from '../../lib/github/github-remote.ts';
import type { RepositoryTarget } from '../../lib/types/source-control/github.ts';
import { isNoRepository } from '../git/git-failures.ts';
import { type FilePlace, reach } from '../state/file-place.ts';
import { sentenceOf } from '../state/notices.ts';
import type { Workspace } from '../state/workspace.ts';

/** The repository on GitHub that a project's origin names. Fails where the project can't be asked. */
export async function findOrigin({ api }: Workspace, projectId: string): Promise<RepositoryTarget | null> {
  const remotes = await api.invoke('git:remotes', projectId).catch((error: unknown) => {
    if (isNoRepository(sentenceOf(error))) return [];
    throw error;
  });
  return resolveRepositoryIdentity(remotes.find(({ name }) => name === 'origin')?.url ?? '');
}

/** The branch that pull requests go into at first. Git knows it only of a clone, or once it has fetched. */
export async function findTrunk(workspace: Workspace, place: FilePlace): Promise<string> {
  const { api, projectId, rest } = reach(workspace.api, place);
  return (await api.invoke('git:defaultBranch', projectId, rest[0]).catch(() => null)) ?? 'main';
}

export function openPullRequest({ navigation }: Workspace, projectId: string, number: number): void {
  navigation.openProject(projectId, 'pull-requests', `number=${number}`);
}

export function openIssue({ navigation }: Workspace, projectId: string, number: number): void {
  navigation.openProject(projectId, 'issues', `number=${number}`);
}

/** With the form of a new one, for the branch of that checkout. */
export function openNewPullRequest({ navigation }: Workspace, { projectId, scopeBucketId = '' }: FilePlace): void {
  navigation.openProject(projectId, 'pull-requests', new URLSearchParams({ new: scopeBucketId }).toString());
}

export function openDeployments(
  { navigation }: Workspace,
  projectId: string,
  view: string,
  chosen: string | number = '',
): void {
  navigation.openProject(projectId, 'deployments', new URLSearchParams({ view, chosen: String(chosen) }).toString());
}
