import type { Core } from '../core/core.ts';
import type { StartedStudio } from '../design/studio.ts';
import type { VideoNeighbours } from './install.ts';
import { startCapability, type VideoCapability } from './capability/start-capability.ts';
import { startStudioService, type StudioService } from './service/start-service.ts';

/** What every subject of the video studio is started with. */
export interface Video extends VideoNeighbours {
  readonly core: Core;
  /** Where films lie, their histories, boards and sessions: `studio.places.find({ projectId, threadId }, 'video', directory)`. */
  readonly studio: StartedStudio;
}

export interface StartedVideo extends Video {
  /** What pages and agents do with films. */
  readonly studioService: StudioService;
  readonly capability: VideoCapability;
}

/** Each subject has its folder and adds itself here with one line: `start<Subject>(video)`, which serves its channels. */
export async function startVideo(core: Core, neighbours: VideoNeighbours): Promise<StartedVideo> {
  const video: Video = { ...neighbours, core, studio: await neighbours.design.studio.get() };
  const studioService = startStudioService(video);
  return { ...video, studioService, capability: startCapability(video, studioService) };
}
