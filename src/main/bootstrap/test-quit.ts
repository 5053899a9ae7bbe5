/*
 * Gives quit tests collaborators that list no work and do nothing, except that showing a message
 * rejects.
 */
import type { QuitCollaborators } from './quit.ts';

/** For a quit that cuts nothing off. */
export const NOTHING_TO_LOSE: Pick<
  QuitCollaborators,
  'dialogs' | 'work' | 'terminateActiveConnections' | 'installQuit'
> = {
  dialogs: { showMessage: () => Promise.reject(new Error('Nobody is there')) },
  work: { list: async () => [] },
  terminateActiveConnections: async () => {},
  installQuit: { pause() {}, declined() {} },
};
