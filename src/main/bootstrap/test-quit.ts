import type { QuitCollaborators } from './quit.ts';

/** For a quit that cuts nothing off. */
export const NOTHING_TO_LOSE: Pick<
  QuitCollaborators,
  | 'activeProjects'
  | 'terminateActiveConnections'
  | 'hasOtherLiveInstance'
  | 'downloads'
  | 'terminalWork'
  | 'filmJobs'
  | 'unsavedAnswers'
  | 'installQuit'
> = {
  activeProjects: () => [],
  terminateActiveConnections: async () => {},
  hasOtherLiveInstance: () => false,
  downloads: () => [],
  terminalWork: async () => ({ commands: [], localAiDownloads: [] }),
  filmJobs: () => 0,
  unsavedAnswers: () => 0,
  installQuit: { pause() {}, declined() {} },
};
