/*
 * Registers the IPC channels for opening, exporting, moving, picturing and restoring works. A
 * typical handler validates the ids and the folder, asks `sessions.place` where the folder lies,
 * and passes that place on to the exporter or the pictures; history channels pass the validated
 * names to `HistoryOperations`, which resolves the place itself. Values from the page are unknown
 * until one of the readers here or in the input helpers has narrowed them.
 */
import { DESIGN_EXPORT_FORMATS, type WorkDetailsInput } from '../../../lib/types/design.ts';
import { isAbsolutePath } from '../../../lib/path-text.ts';
import { assertRecord, validateEntityId } from '../../../lib/validation.ts';
import type { Studio } from '../studio.ts';
import { readDesignRankings } from './design-rankings.ts';
import { optionalWorkKind, optionalWorkPath, workKind, workPath } from './input.ts';
import type { Work } from './start-work.ts';

/** The folders of designs and films, their pictures, their histories and their exports. */
export function serveWork(studio: Studio, { sessions, histories, moves, pictures }: Work): void {
  const { core, exporter, exportsUnderWay, workRoots, registry, places, history } = studio;
  const { ipc } = core;
  // Returns a pair so that handlers can either spread it into a call or take it apart by name.
  const ids = (projectId: unknown, threadId: unknown): [projectId: string, threadId: string] => [
    validateEntityId(projectId, 'project id'),
    validateEntityId(threadId, 'thread id'),
  ];
  const folder = (value: unknown): string => workPath(value, 'The folder');

  ipc.handle('design:getState', (_event, ...at) => sessions.stateFor(...ids(...at)));
  ipc.handle('design:projectWork', (_event, projectId, threadId) =>
    sessions.projectWork(
      validateEntityId(projectId, 'project id'),
      threadId === undefined || threadId === null ? undefined : validateEntityId(threadId, 'thread id'),
    ),
  );
  ipc.handle('design:open', (_event, project, thread, directory, entry, reveal, kind) => {
    const [projectId, threadId] = ids(project, thread);
    return sessions.open({
      projectId,
      threadId,
      directory: folder(directory),
      entry: optionalWorkPath(entry, 'The screen'),
      reveal: reveal === true,
      forcedKind: optionalWorkKind(kind),
    });
  });
  ipc.handle('design:rankings', (_event, from, to) => readDesignRankings(core.database, from, to));
  ipc.handle('design:export', async (_event, project, thread, directory, entry, wanted) => {
    // `find` returns the list's own member, which gives `format` its narrow type. An unknown
    // format fails here, before any folder is looked up.
    const format = DESIGN_EXPORT_FORMATS.find((each) => each === wanted);
    if (!format) throw new TypeError('Unsupported design export format');
    const [projectId, threadId] = ids(project, thread);
    const place = await sessions.place({ projectId, threadId }, 'design', folder(directory));
    const request = {
      projectRoot: place.root.path,
      directory: place.relative,
      entry: optionalWorkPath(entry, 'The screen'),
      format,
      defaultRoot: workRoots.currentWorkRoot('design', projectId),
    };
    // The export runs inside `during` under the folder's display name, which ties the entry to the
    // time the export takes.
    return exportsUnderWay.during(place.display, () => exporter.exportDesign(request));
  });
  ipc.handle('design:updateDetails', (_event, project, thread, details) => {
    const [projectId, threadId] = ids(project, thread);
    return moves.updateWorkDetails({ projectId, threadId }, readDetails(details));
  });
  ipc.handle('design:removeMissing', async (_event, project, thread, directory) => {
    const [projectId, threadId] = ids(project, thread);
    const name = folder(directory);
    // Only these are registered. Another checkout may well have a folder of this name.
    const root = await places.authoredWorkRoot({ projectId, threadId });
    // Returns without an error and without a broadcast, so the caller cannot tell this from a
    // removal that was done.
    if (root.appOwned || isAbsolutePath(name)) return;
    await registry.removeMissing(projectId, root.path, name);
    // The name can serve as the history key here because app-owned roots, whose keys are absolute
    // paths, have already returned above.
    await history.forgetFolder({ projectId, folder: name });
    core.broadcast('design:historyChanged', projectId, name);
  });

  ipc.handle('design:thumbnail', async (_event, project, thread, directory, entry, width, kind) => {
    const [projectId, threadId] = ids(project, thread);
    // A kind given by the caller wins. The thread is asked only when none was sent, while an
    // unknown kind throws and does not fall back.
    const ofKind = optionalWorkKind(kind) ?? (await sessions.resolveKind(threadId));
    const place = await sessions.place({ projectId, threadId }, ofKind, folder(directory));
    return pictures.thumbnail(place, ofKind, optionalWorkPath(entry, 'The screen'), optionalNumber(width));
  });
  ipc.handle('design:screens', async (_event, project, thread, directory, width, force) => {
    const [projectId, threadId] = ids(project, thread);
    const place = await sessions.place({ projectId, threadId }, 'design', folder(directory));
    // Both options are lenient: a width that is not a finite number counts as not given, and only
    // a literal true forces.
    return pictures.screens(place, optionalNumber(width), force === true);
  });
  ipc.handle('design:screenCanvas', async (_event, project, thread, directory) => {
    const [projectId, threadId] = ids(project, thread);
    return pictures.screenCanvas(await sessions.place({ projectId, threadId }, 'design', folder(directory)));
  });

  ipc.handle('design:history', (_event, project, thread, directory) =>
    histories.history(...ids(project, thread), folder(directory)),
  );
  ipc.handle('design:pageHistory', (_event, project, thread, directory, path) =>
    histories.pageHistory(...ids(project, thread), folder(directory), workPath(path, 'The screen')),
  );
  ipc.handle('design:historyRestore', (_event, project, thread, directory, revisionId) =>
    histories.historyRestore(
      ...ids(project, thread),
      folder(directory),
      validateEntityId(revisionId, 'The point in the history'),
    ),
  );
  ipc.handle('design:historyRestoreFile', (_event, project, thread, directory, path, revisionId) =>
    histories.historyRestoreFile(
      ...ids(project, thread),
      folder(directory),
      workPath(path, 'The screen'),
      validateEntityId(revisionId, 'The point in the history'),
    ),
  );
}

function readDetails(value: unknown): WorkDetailsInput {
  const details = assertRecord(value, 'The details');
  // Leaves the key out entirely when the field was not sent, so an untouched field differs from a
  // changed one. { directory: 'a', kind, name: 'b' } yields no `folder` and no `saveFolder` key.
  // Null counts as sent and goes to `workPath`, as does an empty string, which is too short for
  // it.
  const text = (field: 'name' | 'folder' | 'saveFolder'): Partial<WorkDetailsInput> =>
    details[field] === undefined ? {} : { [field]: workPath(details[field], `The ${field}`) };
  return {
    directory: workPath(details['directory'], 'The folder'),
    kind: workKind(details['kind']),
    ...text('name'),
    ...text('folder'),
    ...text('saveFolder'),
  };
}

function optionalNumber(value: unknown): number | undefined {
  // NaN, Infinity and numeric strings such as '320' become undefined instead of an error, so a bad
  // width is treated as no width.
  return typeof value === 'number' && Number.isFinite(value) ? value : undefined;
}
