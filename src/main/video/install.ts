import { APP_VIDEO_UTILITY_ID } from '../../lib/utilities/app-utility-ids.ts';
import type { Utilities } from '../agent-tools/install.ts';
import type { BrowserService } from '../browser/browser-service.ts';
import type { Core } from '../core/core.ts';
import type { FirstUse } from '../core/first-use.ts';
import type { Design } from '../design/install.ts';
import type { SpeechService } from '../speech/speech-service.ts';
import type { StartedVideo } from './video.ts';

export interface VideoNeighbours {
  /** Each is absent when it could not be installed. */
  utilities: Utilities | undefined;
  browser: FirstUse<BrowserService> | undefined;
  speech: FirstUse<SpeechService> | undefined;
  design: Design;
}

/** Films, which agents write as compositions and the user cuts. Loaded when one is first needed. */
export function installVideo(core: Core, neighbours: VideoNeighbours): FirstUse<StartedVideo> {
  void neighbours.design.studio.whenLoaded.then(({ browser, compositions, targets }) => {
    compositions.open = async (request) => {
      const { openVideoPreview } = await import('./preview/video-preview.ts');
      return openVideoPreview({ previews: core.directoryPreviews, targets, browser }, request);
    };
  });
  const video = core.atFirstUse('video studio', ['video:'], async () =>
    (await import('./video.ts')).startVideo(core, neighbours),
  );
  neighbours.utilities?.gateway.serveUtility(APP_VIDEO_UTILITY_ID, {
    needsNoActivation: true,
    capability: async (turn) => (await video.get()).capability.describe(turn),
    invoke: async (turn, _utility, operation, input) => (await video.get()).capability.run(turn, operation, input),
  });
  return video;
}
