import { join } from 'node:path';
import { Logger } from '../base/logger.ts';
import type { Core } from '../core/core.ts';
import type { FirstUse } from '../core/first-use.ts';
import { ProjectRepo } from '../database/repositories/project-repo.ts';
import type { BrowserService } from './browser-service.ts';
import { sweepUnclaimedBrowserProfiles } from './jars/browser-profiles.ts';
import { BrowserLibrary, registerGlobalBrowserIpcHandlers } from './library/browser-library.ts';

/**
 * The browser in the dock, and the global one. Its code is loaded when a page or another feature first asks for it, and
 * then the additions begin, before its first page.
 */
export function installBrowser(
  core: Core,
  additions: readonly ((browser: BrowserService) => Promise<void>)[] = [],
): FirstUse<BrowserService> {
  const profilesFolder = join(core.shell.app.paths.profile, 'Partitions');
  const library = new BrowserLibrary(core.storage);
  registerGlobalBrowserIpcHandlers(core.ipc, library);
  core.onQuit('services', 'browser library', () => library.flush());
  const browser = core.atFirstUse('browser', ['browser:'], async () => {
    const { serveBrowser, startBrowser } = await import('./start-browser.ts');
    const service = await startBrowser(core, profilesFolder, library);
    for (const result of await Promise.allSettled(additions.map((add) => add(service))))
      if (result.status === 'rejected') Logger.error('An addition to the browser could not start:', result.reason);
    serveBrowser(core, service);
    return service;
  });
  core.hooks.projectDeleting.add(async (projectId) => (await browser.get()).jars.forgetProject(projectId));
  core.onStart('upkeep', 'browser profiles', () =>
    sweepUnclaimedBrowserProfiles(profilesFolder, {
      instances: core.instances,
      projectIds: () => new ProjectRepo(core.database).listIdsViaWorker(),
      boxIds: () => library.boxIds(),
    }),
  );
  return browser;
}
