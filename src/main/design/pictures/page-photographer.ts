import { setTimeout as wait } from 'node:timers/promises';
import { createWorkQueue } from '../../../lib/async/work-queue.ts';
import { withTimeout } from '../../../lib/async/timing.ts';
import { isVideoCaptureUrl, videoCaptureShownScript } from '../../../lib/design/composition-scripts.ts';
import { REMOVE_CONTROLS } from '../../../lib/design/design-controls.ts';
import { CANVAS_PATH } from '../../../lib/design/screen-entries.ts';
import type { WorkPicture } from '../../../lib/types/design.ts';
import type { View, Web } from '../../../shell/index.ts';
import { Logger } from '../../base/logger.ts';
import { watchCanvas } from '../canvas/hung-canvas.ts';

const PARTITION = 'design-pictures';
const PAGE_SIZE = { width: 1_280, height: 800 };
const PAGES_AT_ONCE = 4;
const MAX_WAITING = 500;
const PAGE_TIMEOUT_MS = 4_000;
/** Some of its screens may hang, each until it is ended. */
const CANVAS_TIMEOUT_MS = 12_000;
/** Its footage is read first. */
const FILM_TIMEOUT_MS = 15_000;
const SCREENS_MS = 6_000;
const CANVAS_PATIENCE_MS = 1_000;
const START_TIMEOUT_MS = 30_000;
/** The browser of the pictures stays for the next ones. */
const IDLE_MS = 30_000;
/** A page may move as it opens, and is pictured at rest. */
export const SETTLED = `${REMOVE_CONTROLS} Promise.race([
  document.fonts.ready.then(() => Promise.all(document.getAnimations()
    .filter((each) => Number.isFinite(each.effect?.getComputedTiming().endTime)).map((each) => each.finished.catch(() => {})))),
  new Promise((resolve) => setTimeout(resolve, 600)),
]).then(() => true)`;

/** Whether a screen in view is still on its way. */
const AWAITS_SCREEN = `[...document.querySelectorAll('iframe')].some((frame) => {
  const { top, left } = frame.getBoundingClientRect();
  const page = frame.contentDocument;
  return top < innerHeight && left < innerWidth &&
    (frame.closest('.arriving') !== null || (page !== null && (page.readyState !== 'complete' || page.URL === 'about:blank')));
})`;

export const NO_PICTURE: WorkPicture = { dataUrl: null, width: 0, height: 0 };

/** Takes pictures of served pages on pages of its own, so that no tab of the user's or of an agent moves for it. */
export class PagePhotographer {
  readonly #web: () => Promise<Pick<Web, 'session' | 'forget'>>;
  readonly #enqueue = createWorkQueue(PAGES_AT_ONCE, MAX_WAITING);
  #working = 0;
  #idle: NodeJS.Timeout | undefined;
  /** Of the last browser, which must be gone before the next one begins. */
  #ended: Promise<void> = Promise.resolve();

  constructor(web: () => Promise<Pick<Web, 'session' | 'forget'>>) {
    this.#web = web;
  }

  /** A page that can't be pictured in time has none. Never rejects. */
  async take(url: string, maxWidth: number): Promise<WorkPicture> {
    this.#working += 1;
    clearTimeout(this.#idle);
    try {
      await this.#ended;
      return await this.#enqueue(() => this.#picture(url, maxWidth));
    } catch (error) {
      Logger.dev('A page could not be pictured:', url, error);
      return NO_PICTURE;
    } finally {
      this.#working -= 1;
      if (this.#working === 0) this.#idle = setTimeout(() => void this.#end(), IDLE_MS).unref();
    }
  }

  /** Ends the browser of the pictures. */
  #end(): Promise<void> {
    clearTimeout(this.#idle);
    this.#ended = this.#web()
      .then((web) => web.forget(PARTITION))
      .catch((error: unknown) => Logger.dev('The browser of the pictures did not end:', error));
    return this.#ended;
  }

  async #picture(url: string, maxWidth: number): Promise<WorkPicture> {
    const view = (await this.#web()).session(PARTITION, { temporary: true }).createView();
    view.dialogs.onOpened(() => view.dialogs.answer({ accept: false }));
    view.setMuted(true);
    view.surface.park(PAGE_SIZE);
    let endWatch: (() => void) | undefined;
    try {
      // A browser that takes long to start is no fault of the page.
      await withTimeout(view.navigation.load('about:blank'), START_TIMEOUT_MS, 'The browser did not start');
      const isCanvas = url.endsWith(`/${CANVAS_PATH}`);
      if (isCanvas) endWatch = watchCanvas(view, CANVAS_PATIENCE_MS);
      const longest = isCanvas ? CANVAS_TIMEOUT_MS : isVideoCaptureUrl(url) ? FILM_TIMEOUT_MS : PAGE_TIMEOUT_MS;
      const shot = await withTimeout(shoot(view, url, isCanvas), longest, 'The page took too long');
      return shot.length === 0 ? NO_PICTURE : await fit(shot, maxWidth);
    } finally {
      endWatch?.();
      view.close();
    }
  }
}

/** The screens of a canvas are read only once they are in view, after the canvas itself has loaded. */
async function screensShown({ mainFrame }: View): Promise<void> {
  const latest = Date.now() + SCREENS_MS;
  // The look is lost where a script that hangs is ended.
  while (Date.now() < latest && (await mainFrame.evaluate(AWAITS_SCREEN).catch(() => true))) await wait(50);
}

async function shoot(view: View, url: string, isCanvas: boolean): Promise<Uint8Array> {
  await view.navigation.load(url);
  return view.surface.whilePainting(async () => {
    if (isCanvas) await screensShown(view);
    if (isVideoCaptureUrl(url)) await view.mainFrame.evaluate(videoCaptureShownScript());
    await view.mainFrame.evaluate(SETTLED);
    return view.capture();
  });
}

async function fit(picture: Uint8Array, maxWidth: number): Promise<WorkPicture> {
  const { default: sharp } = await import('sharp');
  const { data, info } = await sharp(picture)
    .resize({ width: maxWidth, withoutEnlargement: true })
    .png()
    .toBuffer({ resolveWithObject: true });
  return { dataUrl: `data:image/png;base64,${data.toString('base64')}`, width: info.width, height: info.height };
}
