/*
 * Takes a still picture of a composition at one time and answers it with the film's details. The
 * requested second is clamped against the manifest's duration first, and the clamped time then
 * serves the capture URL, the drawing and the answer alike, so the three agree. The thread's tab
 * is pointed at the still page, photographed, and sent back to the playing page even when the
 * picture fails.
 */
import { videoClampTime } from '../../../lib/design/composition-manifest.ts';
import { type AgentScreenshot, fitScreenshot } from '../../base/agent-screenshot.ts';
import type { BrowserService } from '../../browser/browser-service.ts';
import type { BrowserTab } from '../../browser/tabs/browser-tab.ts';
import { loadCompositionManifest } from '../../design/roots/work-folders.ts';
import type { AuthoredWorkPlacement } from '../../design/roots/work-places.ts';
import { openVideoPreview, type VideoPreviewDependencies } from './video-preview.ts';

export interface VideoCaptureRequest {
  projectId: string;
  threadId: string;
  place: AuthoredWorkPlacement;
  defaultRoot: string;
  entry?: unknown;
  /** Moved onto the timeline. */
  seconds: number;
}

export interface VideoCapture extends AgentScreenshot {
  directory: string;
  entry: string | null;
  time: number;
  duration: number;
  /** The film's size. */
  frame: string;
  url: string;
  rendered: true;
  note: string;
}

/** Stops the film in the thread's tab at one second, takes its picture, and lets it go on. */
export async function captureVideoFrame(
  deps: VideoPreviewDependencies,
  { projectId, threadId, place, defaultRoot, entry, seconds }: VideoCaptureRequest,
): Promise<VideoCapture> {
  // Asked before the folder is served, since `openVideoPreview` also works without a window and
  // would then only answer a null `tabId`.
  const browser = await deps.browser();
  if (!browser) throw new Error('A frame cannot be captured while the app has no window to render it in.');
  const { duration, width, height } = await loadCompositionManifest(place.absolute, place.display);
  const time = videoClampTime({ duration }, seconds);
  // With `captureSeconds` set, `shown.url` is the page that stands still and `shown.playUrl` the
  // one that plays; the second is kept for the way back.
  const shown = await openVideoPreview(deps, {
    projectId,
    threadId,
    projectPath: place.root.path,
    directory: place.relative,
    display: place.display,
    defaultRoot,
    entry,
    attention: 'background',
    reveal: false,
    mode: 'thread',
    captureSeconds: time,
  });
  const { tabId } = shown;
  if (tabId === null) throw new Error('No browser tab was opened, so there is nothing to capture.');
  try {
    const tab = browser.tabs.requireTab(tabId);
    const { picture, reason } = await browser.design.frames.photograph(tab, time, async () =>
      photograph(browser, tab, time),
    );
    // A missing reason, or one about the undefined render function, gets the fixed sentence. Other
    // reasons are passed on with the time, so 2.5 reads as 2.500s.
    if (!picture)
      throw new Error(
        reason && !reason.includes('defines no tdlRenderFrame')
          ? `The composition could not be drawn at ${time.toFixed(3)}s: ${reason}.`
          : 'The composition did not define window.tdlRenderFrame, so there is no frame to capture.',
      );
    return {
      directory: shown.directory,
      entry: shown.entry,
      time,
      duration,
      frame: `${width}x${height}`,
      url: shown.url,
      rendered: true,
      ...picture,
      note: `Frame captured at ${time.toFixed(3)}s of ${duration}s, ${width}x${height}. The preview tab has been restored to the moving composition.`,
    };
  } finally {
    // Looked up again because the tab may have been closed while the picture was taken.
    if (browser.tabs.get(tabId)) browser.navigation.load(tabId, shown.playUrl);
  }
}

/** Of the film's own canvas at its full size, however small the tab is; of the page for a film that draws with elements. */
async function photograph(
  browser: BrowserService,
  { tabId, view }: BrowserTab,
  time: number,
): Promise<AgentScreenshot> {
  const hasCanvas = await view.mainFrame.evaluate('globalThis.tdlVideoCanvas instanceof HTMLCanvasElement');
  // Without a canvas, or when no frame comes back, the line below captures the view itself, which
  // is kept painting until the capture is done.
  const frame = hasCanvas === true ? await browser.design.frames.readCompositionFrame(tabId, time) : null;
  return fitScreenshot(frame?.png ?? (await view.surface.whilePainting(() => view.capture())));
}
