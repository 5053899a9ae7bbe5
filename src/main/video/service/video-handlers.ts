/*
 * Connects the app's page requests to the film service, its editor and its jobs. Arguments arrive
 * untyped: ids and directories are checked here before any call, while documents, revisions, times
 * and paths are handed on as they came, for the called method to check. Changes made through these
 * channels count as the user's, which decides how they enter the history.
 */
import { validateBoundedString } from '../../../lib/validation.ts';
import { validateVideoEditorSelection } from '../../../lib/video/validate-edit.ts';
import { workPath } from '../../design/service/input.ts';
import type { FilmOwner } from './film-folders.ts';
import { frameStrip } from './frame-strip.ts';
import type { VideoStudioService } from './video-studio-service.ts';
import { videoWaveformDataUrl } from './waveform.ts';

/**
 * An empty id is refused, as is one of more than 128 characters.
 */
const identifier = (value: unknown): string => validateBoundedString(value, 'identifier', 1, 128);
const owner = (projectId: unknown, threadId: unknown): FilmOwner => ({
  projectId: identifier(projectId),
  threadId: identifier(threadId),
});

/** What the app's pages ask of films. */
export function serveVideo(service: VideoStudioService, exportFilm: (owner: FilmOwner, directory: string) => unknown) {
  const { editor, jobs } = service;
  const { ipc } = service.video.core;
  ipc.handle('video:studio', (_event, project, thread, directory) =>
    service.read(owner(project, thread), workPath(directory, 'directory')),
  );
  // The document and its revision stay unknown here. The save compares the revision and validates
  // the document itself, once earlier saves of the same folder are through.
  ipc.handle('video:save', (_event, project, thread, directory, document, revision) =>
    service.save(owner(project, thread), workPath(directory, 'directory'), document, revision, 'user'),
  );
  // The document may hold changes that are not saved, so that the pictures can show them.
  ipc.handle('video:frameStrip', (_event, project, thread, directory, times, document, clipIds) =>
    frameStrip(service, owner(project, thread), workPath(directory, 'directory'), times, document, clipIds),
  );
  ipc.handle('video:editorEnable', (_event, project, thread, directory) =>
    editor.enable(owner(project, thread), workPath(directory, 'directory'), 'user'),
  );
  ipc.handle('video:importAssets', (_event, project, thread, directory, paths) =>
    editor.importAssets(owner(project, thread), workPath(directory, 'directory'), paths),
  );
  ipc.handle('video:preview', (_event, project, thread, directory, document, selection) =>
    editor.preview(
      owner(project, thread),
      workPath(directory, 'directory'),
      document,
      validateVideoEditorSelection(selection),
    ),
  );
  ipc.handle('video:stopEditing', (_event, project, thread, directory) =>
    editor.stop(owner(project, thread), workPath(directory, 'directory')),
  );
  ipc.handle('video:jobs', (_event, projectId, threadId) => jobs.list(identifier(projectId), identifier(threadId)));
  // Whether a job was in fact cancelled is not answered. A page learns it from the list of jobs.
  ipc.handle('video:cancel', (_event, projectId, threadId, jobId) => {
    jobs.cancel(identifier(projectId), identifier(threadId), identifier(jobId));
  });
  // The export is typed as unknown in this function's parameters, so the cast is what fits its
  // answer to the channel's type. It answers with the job's record, not with the finished file.
  ipc.handle(
    'video:export',
    async (_event, project, thread, directory) =>
      (await exportFilm(owner(project, thread), workPath(directory, 'directory'))) as never,
  );
  ipc.handle('video:latestExport', (_event, project, thread, directory) =>
    service.latestExport(owner(project, thread), workPath(directory, 'directory')),
  );
  // The folder is looked up anew for each request, since the waveform reads its source relative to
  // a film's folder and not to a path that the page names.
  ipc.handle('video:waveform', async (_event, project, thread, directory, source, offset, duration) =>
    videoWaveformDataUrl(
      await service.folder(owner(project, thread), workPath(directory, 'directory')),
      source,
      offset,
      duration,
    ),
  );
}
