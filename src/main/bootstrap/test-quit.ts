import type { QuitCollaborators } from './quit.ts';

/** For a quit that cuts nothing off. */
export const NOTHING_TO_LOSE: Pick<QuitCollaborators, 'work' | 'terminateActiveConnections' | 'installQuit'> = {
  work: { list: async () => [] },
  terminateActiveConnections: async () => {},
  installQuit: { pause() {}, declined() {} },
};
