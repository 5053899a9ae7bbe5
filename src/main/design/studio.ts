import type { Utilities } from '../agent-tools/install.ts';
import type { BrowserService } from '../browser/browser-service.ts';
import type { Core } from '../core/core.ts';
import type { FirstUse } from '../core/first-use.ts';

/** What every subject of the studio is started with. */
export interface Studio {
  readonly core: Core;
  /** Absent when it could not be installed. */
  readonly utilities: Utilities | undefined;
  /** The window's browser; null while there is no window. */
  readonly browser: () => Promise<BrowserService | null>;
}

/** Each subject has its folder and adds itself here with one line: `start<Subject>(studio)`, which serves its channels. */
export async function startStudio(
  core: Core,
  utilities: Utilities | undefined,
  browser: FirstUse<BrowserService> | undefined,
): Promise<Studio> {
  const studio: Studio = {
    core,
    utilities,
    browser: async () => (core.mainWindow() ? ((await browser?.get()) ?? null) : null),
  };
  return studio;
}
