import type { Utilities } from '../agent-tools/install.ts';
import type { BrowserService } from '../browser/browser-service.ts';
import type { Core } from '../core/core.ts';
import type { FirstUse } from '../core/first-use.ts';
import { WorkRootStore } from './roots/work-roots.ts';
import type { Studio } from './studio.ts';

export interface Design {
  studio: FirstUse<Studio>;
  workRoots: WorkRootStore;
}

/** Designs and videos, which agents write into folders of a project. Loaded when one is first needed. */
export function installDesign(
  core: Core,
  utilities: Utilities | undefined,
  browser: FirstUse<BrowserService> | undefined,
): Design {
  const workRoots = new WorkRootStore(core.database);
  core.onStart('foundations', 'save folders of designs', () => workRoots.load());
  const studio = core.atFirstUse('design studio', ['design:', 'experts:', 'mediaGeneration:'], async () =>
    (await import('./studio.ts')).startStudio({ core, utilities, browser, workRoots }),
  );
  core.chatEngine.state.deliverWithWorkPathNotices = async (delivery) => {
    const { deliverWithWorkPathNotices } = await import('./records/work-path-notices.ts');
    await deliverWithWorkPathNotices(core.database, delivery);
  };
  return { studio, workRoots };
}
