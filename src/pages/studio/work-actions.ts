/*
 * Builds the menu entries for a whole design or film: export, order, rename, move and remove. The
 * builders only put together labels and callbacks, and a request goes out when an entry is run.
 * Requests go through the workspace's notices, except for the saving of a name or folder, which is
 * handed to the dialog that the caller opens. What is offered depends on the state of the work:
 * without a board there is no order, and a missing folder can only be removed.
 */
import { MAX_DESIGN_SCREENS } from '../../lib/design/screen-entries.ts';
import {
  DESIGN_EXPORT_FORMATS,
  SCREEN_ORDERS,
  type DesignExportFormat,
  type ScreenBoard,
  type ScreenOrder,
  type WorkFolderEntry,
} from '../../lib/types/design.ts';
import { HIDDEN_CONTAINER_PROJECT_IDS, type AuthoredWorkKind } from '../../lib/types/thread.ts';
import { showInFolder } from '../state/show-in-folder.ts';
import type { Workspace } from '../state/workspace.ts';
import type { MenuEntry } from '../ui/menu.tsx';
import type { Naming } from './name-dialog.tsx';
import type { WorkPlace } from './work-history.ts';

/**
 * Typed by format, so a format added to the type without a label here doesn't compile.
 */
const FORMATS: Readonly<Record<DesignExportFormat, string>> = {
  zip: 'ZIP with all files',
  pdf: 'PDF',
  html: 'HTML in one file',
  markdown: 'Markdown',
};
const ORDERS: Readonly<Record<ScreenOrder, string>> = {
  latest: 'Latest first',
  oldest: 'Oldest first',
  name: 'By name',
  'name-desc': 'By name, from Z',
  custom: 'As arranged',
};

/** With a screen: that one alone. */
export function exportEntries(workspace: Workspace, place: WorkPlace, entry: string | null = null): MenuEntry[] {
  return DESIGN_EXPORT_FORMATS.map((format) => ({
    label: FORMATS[format],
    run: () => void exportWork(workspace, place, entry, format),
  }));
}

async function exportWork(
  { api, notices }: Workspace,
  { projectId, threadId, directory }: WorkPlace,
  entry: string | null,
  format: DesignExportFormat,
): Promise<void> {
  // The running notice goes by this id, for instance “export designs/shop pdf”, so that exactly
  // this one can be dismissed once the request has ended.
  const id = `export ${directory} ${format}`;
  notices.add({ id, kind: 'runs', message: 'The export is being written.', details: directory });
  const done = await notices.attempt(() => api.invoke('design:export', projectId, threadId, directory, entry, format));
  // Stands before the check, or the notice would go on saying that the export is being written
  // after it has failed.
  notices.dismiss(id);
  if (!done) return;
  // Empty parts are filtered out below. Root “/work”, directory “exports” and file “shop.pdf” give
  // “/work/exports/shop.pdf”, and without a file the path is the folder “/work/exports”. Of
  // several files, the first one is shown.
  const [file = ''] = done.files;
  const path = [done.root, done.directory, file].filter(Boolean).join('/');
  const many = done.files.length > 1;
  notices.add({
    kind: 'info',
    message: many
      ? `Exported ${done.files.length} files to ${done.directory}`
      : `Exported to ${[done.directory, file].filter(Boolean).join('/')}`,
    ...(done.leftOut > 0 && {
      details: `Only the first ${MAX_DESIGN_SCREENS} pages are in it. Export the others one by one, or all as a ZIP.`,
    }),
    action: { label: 'Show in folder', run: () => void notices.attempt(() => showInFolder(api, path)) },
  });
}

export function orderEntries(
  { api, notices }: Workspace,
  { projectId, threadId, directory }: WorkPlace,
  board: ScreenBoard | undefined,
): MenuEntry[] {
  // An empty list, so the caller can spread the result into its menu before the board has been
  // read.
  if (!board) return [];
  const { order, groups } = board;
  return [
    {
      label: 'Order',
      entries: SCREEN_ORDERS.map((each) => ({
        label: ORDERS[each],
        checked: each === order,
        disabled: each === 'custom' && groups.length === 0 && board.placements.length === 0,
        // “As arranged” can't be picked until there is a group or a placed screen, as there is no
        // arrangement to go by before.
        run: () =>
          void notices.attempt(() => api.invoke('design:setScreenOrder', projectId, threadId, directory, each)),
      })),
    },
  ];
}

/** Its history holds the last copy of a design or film whose folder is gone. */
export function askToRemoveMissing(
  { api, asked, notices }: Workspace,
  { projectId, threadId, directory }: WorkPlace,
  name: string,
): void {
  // Only puts the question. The request runs from the confirm button, since the removal can't be
  // undone.
  asked.set({
    title: `Remove “${name}” with its history?`,
    text: 'Its folder is gone, so the history may hold the last copy. It can’t be brought back then.',
    confirm: 'Remove',
    run: () => void notices.attempt(() => api.invoke('design:removeMissing', projectId, threadId, directory)),
  });
}

/** What can be done with a whole design or film. `ask` opens the dialog for a name. */
export function folderEntries(
  workspace: Workspace,
  place: WorkPlace,
  kind: AuthoredWorkKind,
  item: Pick<WorkFolderEntry, 'name' | 'missing'> | undefined,
  ask: (naming: Naming) => void,
): MenuEntry[] {
  // The entries further down rename or move a folder, so they make no sense once it is gone.
  if (item?.missing)
    return [
      {
        label: 'Remove it with its history',
        run: () => askToRemoveMissing(workspace, place, item.name),
      },
    ];
  const { api, notices } = workspace;
  const { projectId, threadId, directory } = place;
  // Takes one change at a time: the name, the parent folder, or the folder in which all works of
  // this kind are saved. The directory says which work it starts from.
  const change = (details: { name: string } | { folder: string } | { saveFolder: string }) =>
    api.invoke('design:updateDetails', projectId, threadId, { directory, kind, ...details });
  // For “designs/shop” this is “designs”, and the rename dialog starts with “shop”. A work at the
  // top, such as “shop”, has an empty folder.
  const folder = directory.split('/').slice(0, -1).join('/');
  // The last entry is false for a project that only holds chats, and the filter at the end takes
  // it out.
  return [
    {
      label: 'Rename…',
      run: () =>
        ask({
          title: 'Rename this folder',
          label: 'Name',
          confirm: 'Rename',
          value: directory.split('/').at(-1) ?? directory,
          note: 'Its history stays with it, and agents are told the new name.',
          save: (name) => change({ name }),
        }),
    },
    {
      label: 'Move to another folder…',
      run: () =>
        ask({
          title: 'Move this folder',
          label: 'Folder',
          confirm: 'Move',
          value: folder,
          note: 'A folder of the project.',
          save: (to) => change({ folder: to }),
        }),
    },
    // A chat's work lies in the chat's own folder.
    !HIDDEN_CONTAINER_PROJECT_IDS.includes(projectId) && {
      label: `Where ${kind === 'design' ? 'designs' : 'videos'} are saved…`,
      apart: true,
      // The folder in use has to be asked for before the dialog can open with it. Because this
      // runs inside the attempt, a failed request opens no dialog.
      run: () =>
        void notices.attempt(async () => {
          // This one may lie elsewhere.
          const { roots } = await api.invoke('design:projectWork', projectId, threadId);
          ask({
            title: `Where ${kind === 'design' ? 'designs' : 'videos'} are saved`,
            label: 'Folder',
            confirm: 'Use this folder',
            value: roots[kind],
            note: 'What lies in the folder used so far moves along, with its history.',
            save: (saveFolder) => change({ saveFolder }),
          });
        }),
    },
  ].filter((each) => each !== false);
}
