import type { Web } from '../../shell/index.ts';
import type { Utilities } from '../agent-tools/install.ts';
import type { BrowserService } from '../browser/browser-service.ts';
import type { Core } from '../core/core.ts';
import type { FirstUse } from '../core/first-use.ts';
import type { StartedPlanning } from '../planning/planning.ts';
import { ExpertSettingsService } from './experts/expert-settings-service.ts';
import { DesignExporter } from './export/design-export.ts';
import { ExportsUnderWay } from './export/exports-under-way.ts';
import { WorkGroupRepo } from './groups/work-group-repo.ts';
import { DesignHistoryService } from './history/design-history-service.ts';
import type { MediaGenerationService } from './media/media-generation-service.ts';
import { startMedia } from './media/start-media.ts';
import { ScreenStateDiscovery } from './preview/state-discovery.ts';
import { DesignRepo } from './records/design-repo.ts';
import { WorkFolderRegistry } from './roots/work-folder-registry.ts';
import { WorkPlaces } from './roots/work-places.ts';
import type { WorkRootStore } from './roots/work-roots.ts';
import { PreviewTargetRegistry } from './service/preview-target-registry.ts';
import { startWork, type Work } from './service/start-work.ts';
import { type Sessions, startSessions } from './sessions/start-sessions.ts';

/** What every subject of the studio is started with. */
export interface Studio {
  readonly core: Core;
  /** Absent when it could not be installed. */
  readonly utilities: Utilities | undefined;
  /** The window's browser; null while there is no window. */
  readonly browser: () => Promise<BrowserService | null>;
  /** For pages that nobody sees; see `withHiddenPage`. */
  readonly web: () => Promise<Web>;
  /** Where a project saves its work: `workRoots.currentWorkRoot(kind, projectId)`. */
  readonly workRoots: WorkRootStore;
  /** Where folders were shown, so that tabs find them again after a restart. */
  readonly targets: PreviewTargetRegistry;
  /** Finds a folder or file by any name for it: `places.find({ projectId, threadId }, kind, directory)`. */
  readonly places: WorkPlaces;
  readonly registry: WorkFolderRegistry;
  readonly designs: DesignRepo;
  readonly workGroups: WorkGroupRepo;
  readonly history: DesignHistoryService;
  readonly exporter: DesignExporter;
  readonly exportsUnderWay: ExportsUnderWay;
  readonly states: ScreenStateDiscovery;
  /** Which models a thread may hand work to: `experts.effectiveFor(threadId)`. */
  readonly experts: ExpertSettingsService;
  readonly generation: MediaGenerationService;
  /** Filled by the video studio. */
  readonly compositions: { open?: OpenComposition };
}

export interface StartedStudio extends Studio {
  readonly work: Work;
  readonly sessions: Sessions;
}

/** Serves a film and shows it: in the board's own view, or in the thread's tab. */
export type OpenComposition = (request: {
  projectId: string;
  threadId: string;
  /** Holds the folder, which `directory` names relative to it. */
  projectPath: string;
  directory: string;
  display: string;
  defaultRoot: string;
  entry: string | null;
  attention: 'focus' | 'background';
  reveal: boolean;
  mode: 'board' | 'thread';
}) => Promise<{ entry: string | null; url: string; tabId: string | null }>;

export interface StudioParts {
  core: Core;
  utilities: Utilities | undefined;
  browser: FirstUse<BrowserService> | undefined;
  planning: FirstUse<StartedPlanning> | undefined;
  workRoots: WorkRootStore;
}

/** Each subject has its folder and adds itself here with one line: `start<Subject>(studio)`, which serves its channels. */
export async function startStudio({
  core,
  utilities,
  browser,
  planning,
  workRoots,
}: StudioParts): Promise<StartedStudio> {
  const { configRoot, database, scopeManager, scopeRoots, storage, threadManager, directoryPreviews: previews } = core;
  const targets = new PreviewTargetRegistry(storage);
  await Promise.all([workRoots.load(), targets.load()]);
  previews.formerPort = (root) => targets.portOf(root);
  const web = async (): Promise<Web> => {
    if (!browser) throw new Error('The browser is not available');
    return (await browser.get()).web;
  };
  const studio: Studio = {
    core,
    utilities,
    browser: async () => (core.mainWindow() ? ((await browser?.get()) ?? null) : null),
    web,
    workRoots,
    targets,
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
    exporter: new DesignExporter({ previews, web }),
    exportsUnderWay: new ExportsUnderWay(configRoot),
    states: new ScreenStateDiscovery({ previews, web }),
    experts: new ExpertSettingsService({
      database,
      config: () => storage.getConfig(),
      sessionKind: (threadId) => threadManager.findThread(threadId)?.authoredWorkKind ?? null,
    }),
    generation: startMedia(core),
    compositions: {},
  };
  studio.experts.registerIpc(core.ipc);
  core.onQuit('before', 'exports under way', () => studio.exportsUnderWay.appEnds());
  const work = startWork(studio);
  return { ...studio, work, sessions: startSessions(studio, work, planning) };
}
