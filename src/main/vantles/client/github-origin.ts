import { gitText } from '../../git/git-runner.ts';
import { normalizeGitHubSshUrl } from '../service/workspace/scope-clone.ts';

/** The address on GitHub that a local checkout came from, as Vantles clone it; undefined for any other origin. */
export async function githubOrigin(repository: string): Promise<string | undefined> {
  const origin = await gitText(repository, ['config', '--get', 'remote.origin.url']).catch(() => undefined);
  return normalizeGitHubSshUrl(origin);
}
