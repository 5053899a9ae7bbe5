/*
 * Registers the IPC channels through which pages read and rearrange two sorts of board: the groups
 * of works in a project and the groups and order of screens in a design. Arguments of the
 * work-group channels are narrowed from unknown values, and a write then goes through `changed`,
 * which announces the new board and also returns it to the caller. The channels for one design's
 * screens go through `onScreens`, which turns project, thread and directory into the folder key
 * that the screen service works with.
 */
import { WORK_VIEWS, type ScreenBoard, type WorkGroupBoard, type WorkGroupMove } from '../../../lib/types/design.ts';
import { assertEnum, isRecord, validateBoolean, validateEntityId } from '../../../lib/validation.ts';
import type { TrustedIpcMain } from '../../ipc/trusted-ipc-main.ts';
import type { ScreenBoardService } from '../board/screen-board-service.ts';
import type { WorkGroupRepo } from '../groups/work-group-repo.ts';
import type { WorkOwner } from '../roots/work-places.ts';
import { workKind, workPath } from './input.ts';

/** How the user arranges the designs and films of a project, and the screens of a design. */
export function serveBoards(
  ipc: TrustedIpcMain,
  groups: WorkGroupRepo,
  screens: ScreenBoardService,
  arrangedFolder: (owner: WorkOwner, directory: string) => Promise<string>,
  announce: (board: WorkGroupBoard) => void,
): void {
  const project = (value: unknown): string => validateEntityId(value, 'project id');
  const group = (value: unknown): string => validateEntityId(value, 'group id');
  // The repo's write is evaluated first, as the argument. When it throws, nothing is announced and
  // the caller gets the error.
  const changed = (board: WorkGroupBoard): WorkGroupBoard => {
    announce(board);
    return board;
  };

  ipc.handle('design:workGroups', (_event, projectId, kind) => groups.state(project(projectId), workKind(kind)));
  ipc.handle('design:createWorkGroup', (_event, projectId, kind, name) =>
    changed(groups.create(project(projectId), workKind(kind), name)),
  );
  ipc.handle('design:renameWorkGroup', (_event, projectId, groupId, name) =>
    changed(groups.rename(project(projectId), group(groupId), name)),
  );
  ipc.handle('design:removeWorkGroup', (_event, projectId, groupId) =>
    changed(groups.remove(project(projectId), group(groupId))),
  );
  ipc.handle('design:setWorkGroupCollapsed', (_event, projectId, groupId, collapsed) =>
    changed(
      groups.setCollapsed(project(projectId), group(groupId), validateBoolean(collapsed, 'Whether it is folded')),
    ),
  );
  ipc.handle('design:reorderWorkGroups', (_event, projectId, kind, ids) => {
    // Checked before `ids.map`, which other values may lack. A single invalid id throws inside the
    // map, so `reorder` never sees part of an order.
    if (!Array.isArray(ids)) throw new TypeError('A group order is required');
    return changed(groups.reorder(project(projectId), workKind(kind), ids.map(group)));
  });
  ipc.handle('design:moveWork', (_event, projectId, kind, moves) => {
    if (!Array.isArray(moves)) throw new TypeError('A list of designs to move is required');
    // The moves are all read before the repo is called, so one malformed move rejects the whole
    // list and none of it is applied.
    return changed(groups.move(project(projectId), workKind(kind), moves.map(readMove)));
  });
  ipc.handle('design:setWorkView', (_event, projectId, kind, view) =>
    changed(groups.setView(project(projectId), workKind(kind), assertEnum(view, WORK_VIEWS, 'The view of the board'))),
  );

  // Wraps a service call in the steps that the screen channels share. The ids are validated,
  // `arrangedFolder` is awaited, and only then does `run` start. A call with (event, project,
  // thread, directory, x) thus reaches the service as (project, folder, x): the thread id serves
  // to find the folder and is not handed on.
  const onScreens =
    <Rest extends unknown[]>(run: (projectId: string, folder: string, ...rest: Rest) => Promise<ScreenBoard>) =>
    async (_event: unknown, projectId: unknown, threadId: unknown, directory: unknown, ...rest: Rest) => {
      const owner = { projectId: project(projectId), threadId: validateEntityId(threadId, 'thread id') };
      return run(owner.projectId, await arrangedFolder(owner, workPath(directory, 'directory')), ...rest);
    };
  ipc.handle(
    'design:screenBoard',
    onScreens((...at) => screens.state(...at)),
  );
  // The view is read and set without a project or a folder, so these two channels bypass
  // `onScreens`.
  ipc.handle('design:screenView', () => screens.view());
  ipc.handle('design:setScreenView', (_event, view) => screens.setView(view));
  ipc.handle(
    'design:setScreenOrder',
    onScreens((...change) => screens.setOrder(...change)),
  );
  ipc.handle(
    'design:createScreenGroup',
    onScreens((...change) => screens.createGroup(...change)),
  );
  ipc.handle(
    'design:renameScreenGroup',
    onScreens((...change) => screens.renameGroup(...change)),
  );
  ipc.handle(
    'design:removeScreenGroup',
    onScreens((...change) => screens.removeGroup(...change)),
  );
  ipc.handle(
    'design:setScreenGroupCollapsed',
    onScreens((...change) => screens.setCollapsed(...change)),
  );
  ipc.handle(
    'design:reorderScreenGroups',
    onScreens((...change) => screens.reorderGroups(...change)),
  );
  ipc.handle(
    'design:placeScreens',
    onScreens((...change) => screens.place(...change)),
  );
}

function readMove(value: unknown): WorkGroupMove {
  if (!isRecord(value)) throw new TypeError('A design to move is invalid');
  const { groupId, position } = value;
  // A `groupId` of null is kept as null, while a missing one goes to the validator like any other
  // value. A position that is not a finite number is left out instead of rejected: { directory:
  // 'a', groupId: null, position: '2' } becomes { directory: 'a', groupId: null }, without a
  // `position` key.
  return {
    directory: workPath(value['directory'], 'The folder'),
    groupId: groupId === null ? null : validateEntityId(groupId, 'group id'),
    ...(typeof position === 'number' && Number.isFinite(position) && { position }),
  };
}
