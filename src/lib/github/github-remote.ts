import type { RepositoryTarget } from '../types/source-control/github.ts';

export const GITHUB_WEB_URL = 'https://github.com';

const URL_FORM = /^(?:https?|ssh|git):\/\/(?:[^/]*@)?(?:www\.|ssh\.)?github\.com(?::\d+)?\/(.*)$/i;
const SCP_FORM = /^(?:[^/:@]+@)?github\.com:\/?(.*)$/i;

/** The repository that a git remote names; null for a remote on any other host. */
export function resolveRepositoryIdentity(remoteUrl: string): RepositoryTarget | null {
  const url = remoteUrl.trim();
  const path = (URL_FORM.exec(url) ?? SCP_FORM.exec(url))?.[1] ?? '';
  const [, owner, repo] = /^([\w-]+)\/([\w.-]+?)(?:\.git)?\/?$/.exec(path) ?? [];
  return owner && repo && !/^\.+$/.test(repo) ? { owner, repo } : null;
}

export function repositoryPermalink({ owner, repo }: RepositoryTarget): string {
  return `${GITHUB_WEB_URL}/${owner}/${repo}`;
}

export function pullPermalink(target: RepositoryTarget, number: number): string {
  return `${repositoryPermalink(target)}/pull/${number}`;
}

export function issuePermalink(target: RepositoryTarget, number: number): string {
  return `${repositoryPermalink(target)}/issues/${number}`;
}

/** The bare name, as GitHub tells the head and the base of a pull request. */
export function canonicalGitHubBranch(name: string): string {
  return name.replace(/^(refs\/heads|refs\/remotes\/origin|remotes\/origin|origin)\//, '');
}
