import type { Core } from '../core/core.ts';
import type { SourceControl } from '../source-control/install.ts';

const CHANNELS = ['github:', 'pr:', 'issue:', 'deployment:', 'githubNotification:'];

/** GitHub for the pages, and for the agents' scope tool. */
export function installGitHub(core: Core, sourceControl: SourceControl): void {
  const github = core.atFirstUse('GitHub', CHANNELS, async () =>
    (await import('./github.ts')).startGitHub(core, sourceControl),
  );
  core.scopeTool.connect(github.standIn((it) => it, ['createPullRequest']));
}
