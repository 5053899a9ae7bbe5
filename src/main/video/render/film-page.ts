import {
  COMPOSITION_RENDER_GLOBAL,
  compositionRenderReadyScript,
  videoCaptureUrl,
} from '../../../lib/design/composition-scripts.ts';
import type { VideoStudioDocument } from '../../../lib/types/video.ts';
import type { View } from '../../../shell/index.ts';

const LOAD_TIMEOUT_MS = 20_000;

/** Loads a composition into a page that nobody sees, where it stands still and no edit can be made. */
export async function loadFilm(
  view: View,
  url: string,
  wait: <T>(work: Promise<T>, limitMs?: number) => Promise<T>,
): Promise<void> {
  await wait(view.navigation.load(videoCaptureUrl(url, 0)), LOAD_TIMEOUT_MS);
  const isReady = await wait(
    view.mainFrame.evaluate(`globalThis.__tdlEditPreviewDisabled = true; ${compositionRenderReadyScript()}`),
  );
  if (isReady !== true)
    throw new Error('The composition did not define window.tdlRenderFrame, so there is no frame to draw.');
}

/** Shows the document in place of the saved one. Compositions without the runtime have nothing that could change. */
export const documentScript = (document: VideoStudioDocument): string =>
  `globalThis.TDLVideo?.setStudio?.(${JSON.stringify(document)}, null)`;

/** Evaluates to nothing, once the page shows the second. */
export const drawScript = (seconds: number): string =>
  `(async () => { await ${COMPOSITION_RENDER_GLOBAL}(${seconds}); })()`;
