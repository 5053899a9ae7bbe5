import type { Utilities } from '../agent-tools/install.ts';
import type { BrowserService } from '../browser/browser-service.ts';
import type { Core } from '../core/core.ts';
import type { FirstUse } from '../core/first-use.ts';
import { WorkGroupRepo } from './groups/work-group-repo.ts';
import { DesignHistoryService } from './history/design-history-service.ts';
import { DesignRepo } from './records/design-repo.ts';
import { WorkFolderRegistry } from './roots/work-folder-registry.ts';
import { WorkPlaces } from './roots/work-places.ts';
import type { WorkRootStore } from './roots/work-roots.ts';

/** What every subject of the studio is started with. */
export interface Studio {
  readonly core: Core;
  /** Absent when it could not be installed. */
  readonly utilities: Utilities | undefined;
  /** The window's browser; null while there is no window. */
  readonly browser: () => Promise<BrowserService | null>;
  /** Where a project saves its work: `workRoots.currentWorkRoot(kind, projectId)`. */
  readonly workRoots: WorkRootStore;
  /** Finds a folder or file by any name for it: `places.find({ projectId, threadId }, kind, directory)`. */
  readonly places: WorkPlaces;
  readonly registry: WorkFolderRegistry;
  readonly designs: DesignRepo;
  readonly workGroups: WorkGroupRepo;
  readonly history: DesignHistoryService;
}

export interface StudioParts {
  core: Core;
  utilities: Utilities | undefined;
  browser: FirstUse<BrowserService> | undefined;
  workRoots: WorkRootStore;
}

/** Each subject has its folder and adds itself here with one line: `start<Subject>(studio)`, which serves its channels. */
export async function startStudio({ core, utilities, browser, workRoots }: StudioParts): Promise<Studio> {
  const { configRoot, database, scopeManager, scopeRoots } = core;
  await workRoots.load();
  const studio: Studio = {
    core,
    utilities,
    browser: async () => (core.mainWindow() ? ((await browser?.get()) ?? null) : null),
    workRoots,
    places: new WorkPlaces({
      configRoot,
      database,
      workRoots,
      getBoard: (projectId) => scopeManager.getBoardSnapshot(projectId),
      resolveScopeFolder: (projectId, scopeBucketId) => scopeRoots.resolveCompatibilityRoot(projectId, scopeBucketId),
    }),
    registry: new WorkFolderRegistry(database, workRoots),
    designs: new DesignRepo(database, workRoots),
    workGroups: new WorkGroupRepo(database),
    history: new DesignHistoryService(database, configRoot),
  };
  return studio;
}
