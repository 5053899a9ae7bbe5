import { gitCredentialRef } from '../../lib/secrets/secret-refs.ts';
import { windowsGit } from '../base/windows-git-runtime.ts';
import type { Core } from '../core/core.ts';
import type { FirstUse } from '../core/first-use.ts';
import type { GitService } from '../git/engine/git-service.ts';

export interface SourceControl {
  gitService: FirstUse<GitService>;
  /** The token stored for a project. Fails when there is one that can't be read. */
  resolveGitToken: (projectId: string) => Promise<string | undefined>;
}

/** Git for the pages, for the agents' scope tool and for the features that build on it. */
export function installSourceControl(core: Core): SourceControl {
  const resolveGitToken = async (projectId: string): Promise<string | undefined> => {
    const ref = gitCredentialRef(projectId);
    return (await core.vault.exists(ref)) ? core.vault.resolve(ref) : undefined;
  };
  const gitService = core.atFirstUse('source control', ['git:'], async () =>
    (await import('./source-control.ts')).startSourceControl(core, resolveGitToken),
  );
  core.scopeTool.connect({ git: gitService.standIn((git) => git, ['getStatus', 'syncWith', 'push']), resolveGitToken });
  core.onStart('foundations', 'Git for Windows', () => windowsGit.startWindowsGitPreparation());
  core.hooks.projectDeleted.add((projectId) => core.vault.remove(gitCredentialRef(projectId)));
  return { gitService, resolveGitToken };
}
