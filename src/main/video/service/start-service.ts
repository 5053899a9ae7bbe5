/*
 * Puts the film service together once and connects it to the app. The operations for agents and
 * the export for pages come from the same call, so both start exports in the same way and share
 * one list of jobs.
 */
import type { UnknownRecord } from '../../../lib/validation.ts';
import type { OperationDescriptor } from '../../utilities/utility-orchestration-service/gateway-executors.ts';
import type { Video } from '../video.ts';
import type { FilmOwner } from './film-folders.ts';
import { serveVideo } from './video-handlers.ts';
import { VIDEO_STUDIO_TOOLS, videoOperations } from './video-operations.ts';
import { VideoStudioService } from './video-studio-service.ts';

/** What the capability of films is served with. */
export interface StudioService {
  readonly service: VideoStudioService;
  readonly operations: readonly OperationDescriptor[];
  execute(operation: string, input: UnknownRecord, owner: FilmOwner): Promise<unknown>;
}

export function startStudioService(video: Video): StudioService {
  const service = new VideoStudioService(video);
  const { execute, exportFilm } = videoOperations(service);
  serveVideo(service, exportFilm);
  video.core.work.add(() => service.jobs.work());
  // Jobs are forgotten for one conversation here, and for the whole project when its folder
  // leaves.
  video.core.hooks.threadDeleted.add((projectId, threadId) => service.jobs.forget(projectId, threadId));
  video.core.hooks.projectFolderLeaving.add((projectId) => service.jobs.forget(projectId));
  // Waits for pending saves too, not only for jobs.
  video.core.onQuit('services', 'video jobs', () => service.dispose());
  return { service, operations: VIDEO_STUDIO_TOOLS, execute };
}
