import type { Core } from '../core/core.ts';
import type { SourceControl } from '../source-control/install.ts';
import type { GitHub } from './github.ts';

const CHANNELS = ['github:', 'pr:', 'issue:', 'deployment:', 'githubNotification:'];

/** GitHub for the pages, and for the agents' scope tool. */
export function installGitHub(core: Core, sourceControl: SourceControl): Pick<GitHub, 'accountToken'> {
  const github = core.atFirstUse('GitHub', CHANNELS, async () =>
    (await import('./github.ts')).startGitHub(core, sourceControl),
  );
  core.scopeTool.connect(github.standIn((it) => it, ['createPullRequest']));
  return github.standIn((it) => it, ['accountToken']);
}
