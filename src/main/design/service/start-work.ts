/*
 * Builds the objects that handle designs and films, connects them to IPC, the chat engine and the
 * quit sequence, and returns them as one `Work`. Sessions come first because the histories need
 * them, and the handlers are registered once `work` is complete. Moves and the board handlers
 * share one screen board service, so both act on the same boards.
 */
import { DesignPictures } from '../pictures/design-pictures.ts';
import { PagePhotographer } from '../pictures/page-photographer.ts';
import { ScreenBoardService } from '../board/screen-board-service.ts';
import type { WorkOwner } from '../roots/work-places.ts';
import type { Studio } from '../studio.ts';
import { serveBoards } from './board-handlers.ts';
import { HistoryOperations, historyFolderOf } from './history-operations.ts';
import { serveWork } from './work-handlers.ts';
import { WorkMoves } from './work-moves.ts';
import { WorkSessions } from './work-sessions.ts';

/** What pages, agents and the browser ask of designs and films. */
export interface Work {
  readonly sessions: WorkSessions;
  readonly histories: HistoryOperations;
  readonly moves: WorkMoves;
  readonly pictures: DesignPictures;
  forgetProject(projectId: string): Promise<void>;
}

export function startWork(studio: Studio): Work {
  const { core, workRoots, designs, workGroups, history, targets } = studio;
  const photographer = new PagePhotographer(studio.web);
  const sessions = new WorkSessions(studio, targets);
  const boards = new ScreenBoardService(core.storage, (...change) =>
    core.broadcast('design:screenBoardChanged', ...change),
  );
  const work: Work = {
    sessions,
    histories: new HistoryOperations(studio, sessions),
    moves: new WorkMoves(studio, targets, boards),
    pictures: new DesignPictures({ previews: core.directoryPreviews, photographer, discovery: studio.states }),
    // A new store that keeps data per project has to be added here, or its records outlive the
    // project.
    async forgetProject(projectId) {
      workRoots.forgetProjectWorkRoots(projectId);
      designs.deleteProject(projectId);
      workGroups.deleteProject(projectId);
      history.forgetProject(projectId);
      targets.forgetProject(projectId);
      await boards.forgetProject(projectId);
    },
  };
  serveWork(studio, work);
  // Boards are keyed like histories, so a design has the same key in both. For an app-owned folder
  // the key is an absolute path, and `adopt` is given the display name as well. It is awaited
  // before the key is returned, so a board operation starts only after it.
  const arrangedFolder = async (owner: WorkOwner, directory: string): Promise<string> => {
    const place = await sessions.place(owner, 'design', directory);
    const folder = historyFolderOf(place);
    if (place.root.appOwned) await boards.adopt(owner.projectId, folder, place.display);
    return folder;
  };
  serveBoards(core.ipc, workGroups, boards, arrangedFolder, (board) =>
    core.broadcast('design:workGroupsChanged', board.projectId, board.kind, board.updatedAt),
  );
  // The two hooks form a pair: `recordStart` begins the turn in the history and `recordTurn` ends
  // it.
  core.chatEngine.turnStarting.add((thread) => work.histories.recordStart(thread));
  core.chatEngine.turnSettled.add((thread) => work.histories.recordTurn(thread));
  core.onQuit('services', 'design previews', () => targets.flush());
  return work;
}
