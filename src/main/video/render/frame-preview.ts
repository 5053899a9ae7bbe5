/*
 * Draws small JPEG pictures of a composition at given times and answers them as data URLs.
 * Requests go through a work queue because they share one hidden page, which is kept between them
 * and loaded again only when its content is out of date. Two flags on that page decide this:
 * whether its files are current, and whether it shows the saved document or one handed in. A
 * failure closes the page, and so does a spell of `IDLE_MS` without requests.
 */
import type { CompositionManifest } from '../../../lib/design/composition-manifest.ts';
import { COMPOSITION_RENDER_GLOBAL } from '../../../lib/design/composition-scripts.ts';
import { webOrigin } from '../../../lib/browser/addresses.ts';
import { createWorkQueue } from '../../../lib/async/work-queue.ts';
import { withTimeout } from '../../../lib/async/timing.ts';
import type { VideoStudioDocument } from '../../../lib/types/video.ts';
import type { View, Web } from '../../../shell/index.ts';
import { Logger } from '../../base/logger.ts';
import type { DirectoryPreviews } from '../../core/directory-previews.ts';
import { videoClipThumbnailDocument } from '../editor/thumbnail-document.ts';
import { documentScript, loadFilm } from './film-page.ts';

const PARTITION = 'video-frames';
/**
 * In pixels, with the width following the film's shape: 1920x1080 gives 213x120.
 */
const PICTURE_HEIGHT = 120;
const STEP_TIMEOUT_MS = 15_000;
const START_TIMEOUT_MS = 30_000;
/** The page stays for the next pictures. */
const IDLE_MS = 30_000;

interface FramePreviewOptions {
  web(): Promise<Pick<Web, 'session' | 'forget'>>;
  previews: Pick<DirectoryPreviews, 'changed'>;
}

/** Small pictures of a film's frames, drawn in a page that nobody sees. */
export class VideoFramePreview {
  readonly #options: FramePreviewOptions;
  readonly #enqueue = createWorkQueue(1, 64);
  /**
   * `url` and `size` decide whether the view can be used again. `isLoaded` turns false when the
   * served files change, `isAsSaved` when the page may show another document than the saved one.
   */
  #page: { view: View; url: string; size: string; isLoaded: boolean; isAsSaved: boolean } | undefined;
  #idle: NodeJS.Timeout | undefined;

  constructor(options: FramePreviewOptions) {
    this.#options = options;
    // Only marks the page. The load waits for the next request, so many changes in a row cost one
    // load.
    options.previews.changed.add((origin) => {
      if (this.#page && webOrigin(this.#page.url) === origin) this.#page.isLoaded = false;
    });
  }

  /** Answers a data URL for each time. With `clipIds` each shows that clip of the document alone. */
  render(
    url: string,
    manifest: CompositionManifest,
    times: readonly number[],
    document: VideoStudioDocument | undefined,
    clipIds: readonly string[] | undefined,
  ): Promise<string[]> {
    return this.#enqueue(async () => {
      // Keeps the idle timer from closing the page while pictures are drawn; the `finally` below
      // starts it afresh.
      clearTimeout(this.#idle);
      try {
        const view = await this.#open(url, manifest);
        return await view.surface.whilePainting(async () => {
          const page = this.#page;
          // A request with its own document can use a page that is not as saved, since it replaces
          // the document anyway. One without needs the saved document, which only a new load
          // brings back.
          if (page && (!page.isLoaded || (!document && !page.isAsSaved))) {
            await loadFilm(view, url, inTime);
            page.isLoaded = true;
            page.isAsSaved = true;
          }
          if (page && document) page.isAsSaved = false;
          if (document && !clipIds) await this.#setDocument(view, document);
          const pictures: string[] = [];
          // `clipIds` runs beside `times`: times 0 and 2 with clips a and b set a's document
          // before the picture at 0 and b's before the one at 2. Without `clipIds` the whole
          // document was set once above.
          for (const [index, time] of times.entries()) {
            const clipId = clipIds?.[index];
            if (document && clipId !== undefined)
              await this.#setDocument(view, videoClipThumbnailDocument(document, clipId));
            pictures.push(await this.#picture(view, time));
          }
          return pictures;
        });
      } catch (error) {
        // Whatever state the page is in, the next pictures begin with a new one.
        this.#close();
        throw error;
      } finally {
        // `unref` lets the process end without waiting for this timer.
        this.#idle = setTimeout(() => void this.dispose(), IDLE_MS).unref();
      }
    });
  }

  /** What the page shows is no longer what its folder holds. */
  documentSaved(): void {
    if (this.#page) this.#page.isAsSaved = false;
  }

  async dispose(): Promise<void> {
    clearTimeout(this.#idle);
    if (!this.#page) return;
    this.#close();
    await this.#options
      .web()
      .then((web) => web.forget(PARTITION))
      .catch((error: unknown) => Logger.dev('The browser of film frames did not end:', error));
  }

  #close(): void {
    this.#page?.view.close();
    this.#page = undefined;
  }

  async #open(url: string, { width, height }: CompositionManifest): Promise<View> {
    const size = `${width}x${height}`;
    // The size counts too, because the view is parked at the film's size when it is made.
    if (this.#page?.url === url && this.#page.size === size && !this.#page.view.isDestroyed()) return this.#page.view;
    this.#close();
    const view = (await this.#options.web()).session(PARTITION, { temporary: true }).createView();
    // Stored before the first load is awaited, so that `render` can close the view if that load
    // fails.
    this.#page = { view, url, size, isLoaded: false, isAsSaved: false };
    // Nobody could answer a dialog in a hidden page, so each is declined.
    view.dialogs.onOpened(() => view.dialogs.answer({ accept: false }));
    view.setMuted(true);
    view.surface.park({ width, height });
    await withTimeout(view.navigation.load('about:blank'), START_TIMEOUT_MS, 'The browser did not start');
    return view;
  }

  async #setDocument(view: View, document: VideoStudioDocument): Promise<void> {
    await inTime(view.mainFrame.evaluate(documentScript(document)));
  }

  async #picture(view: View, time: number): Promise<string> {
    const drawn = await inTime(view.mainFrame.evaluate(pictureScript(time)));
    // A string is the finished picture, scaled inside the page. Otherwise the view is captured and
    // `sharp`, imported only for this case, scales it to the same height.
    if (typeof drawn === 'string') return drawn;
    const { default: sharp } = await import('sharp');
    const small = await sharp(await inTime(view.capture({ quality: 90 })))
      .resize({ height: PICTURE_HEIGHT })
      .jpeg({ quality: 80 })
      .toBuffer();
    return `data:image/jpeg;base64,${small.toString('base64')}`;
  }
}

function inTime<T>(work: Promise<T>, limitMs = STEP_TIMEOUT_MS): Promise<T> {
  return withTimeout(work, limitMs, 'Frame readiness timed out');
}

/** Null for a composition that draws without a canvas. */
const pictureScript = (time: number): string => `(async () => {
  await ${COMPOSITION_RENDER_GLOBAL}(${time});
  const frame = globalThis.tdlVideoCanvas;
  if (!(frame instanceof HTMLCanvasElement) || !(frame.width > 0 && frame.height > 0)) return null;
  const small = document.createElement('canvas');
  small.height = ${PICTURE_HEIGHT};
  small.width = Math.max(1, Math.round((frame.width / frame.height) * ${PICTURE_HEIGHT}));
  small.getContext('2d').drawImage(frame, 0, 0, small.width, small.height);
  return small.toDataURL('image/jpeg', 0.8);
})()`;
