import { join } from 'node:path';
import type { Core } from '../core/core.ts';
import type { FirstUse } from '../core/first-use.ts';
import { ProjectRepo } from '../database/repositories/project-repo.ts';
import type { BrowserService } from './browser-service.ts';
import { sweepUnclaimedBrowserProfiles } from './jars/browser-profiles.ts';

/** The browser in the dock, and the global one. Its code is loaded when a page or another feature first asks for it. */
export function installBrowser(core: Core): FirstUse<BrowserService> {
  const profilesFolder = join(core.shell.app.paths.profile, 'Partitions');
  const browser = core.atFirstUse('browser', ['browser:'], async () =>
    (await import('./start-browser.ts')).startBrowser(core, profilesFolder),
  );
  core.hooks.projectDeleting.add(async (projectId) => (await browser.get()).jars.forgetProject(projectId));
  core.onStart('upkeep', 'browser profiles', () =>
    sweepUnclaimedBrowserProfiles(profilesFolder, {
      instances: core.instances,
      projectIds: () => new ProjectRepo(core.database).listIdsViaWorker(),
      boxIds: async () => null,
    }),
  );
  return browser;
}
