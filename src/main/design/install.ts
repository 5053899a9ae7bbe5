import type { Utilities } from '../agent-tools/install.ts';
import type { BrowserService } from '../browser/browser-service.ts';
import type { Core } from '../core/core.ts';
import type { FirstUse } from '../core/first-use.ts';
import type { Studio } from './studio.ts';

/** Designs and videos, which agents write into folders of a project. Loaded when one is first needed. */
export function installDesign(
  core: Core,
  utilities: Utilities | undefined,
  browser: FirstUse<BrowserService> | undefined,
): FirstUse<Studio> {
  return core.atFirstUse('design studio', ['design:', 'experts:', 'mediaGeneration:'], async () =>
    (await import('./studio.ts')).startStudio(core, utilities, browser),
  );
}
