import { mkdir } from 'node:fs/promises';
import { createHash } from 'node:crypto';
import { dirname, join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { treeFileAddress } from '../../../../lib/windows/app-file-address.ts';
import { withTimeout } from '../../../../lib/async/timing.ts';
import {
  COMPOSITION_TRANSPORT_GLOBAL as TRANSPORT,
  frameSettleScript,
  videoTimecode,
} from '../../../../lib/design/composition-scripts.ts';
import { errorText } from '../../../../lib/error-text.ts';
import { slugOf } from '../../../../lib/slug.ts';
import type { CompositionFrameCapture } from '../../../../lib/types/browser/playback.ts';
import { isRecord } from '../../../../lib/validation.ts';
import type { View } from '../../../../shell/index.ts';
import { Logger } from '../../../base/logger.ts';
import { replaceFile } from '../../../base/replace-file.ts';
import type { BrowserService } from '../../browser-service.ts';
import type { BrowserTab } from '../../tabs/browser-tab.ts';
import type { CompositionTransport } from './composition-transport.ts';

const FRAME_RENDER_TIMEOUT_MS = 8_000;
const DRAWING_ATTEMPTS = 5;
const VIEW_ATTEMPTS = 4;
/** A page that is still being read has no draw function yet. */
const ATTEMPT_INTERVAL_MS = 150;
/** One that hangs is not asked again. */
const DRAWING_PATIENCE_MS = 6_000;
const DEFAULT_FPS = 30;
const PNG_ADDRESS = 'data:image/png;base64,';
const MAX_PICTURE_CHARS = 48 * 1024 * 1024;
const CANVAS = `(globalThis.tdlVideoCanvas instanceof HTMLCanvasElement ? tdlVideoCanvas : document.querySelector('canvas'))`;

export interface FrameRender {
  rendered: boolean;
  reason?: string;
}

/** Without a picture the page could not draw; its reason may be missing. */
interface Photograph<T> {
  picture?: T;
  reason?: string | undefined;
}

interface FramePicture {
  png: Uint8Array;
  /** 0 when the page did not tell. */
  width: number;
  height: number;
}

/** A composition exists only as a function that draws a second. This makes one exact picture happen, and keeps it. */
export class CompositionFrames {
  readonly #browser: BrowserService;
  readonly #transport: CompositionTransport;
  /** Set by the studio: the checkout that holds a thread's work. */
  workRoot: ((projectId: string, threadId: string) => Promise<string>) | undefined;

  constructor(browser: BrowserService, transport: CompositionTransport) {
    this.#browser = browser;
    this.#transport = transport;
  }

  async renderTabFrame(tabId: string, seconds: number): Promise<FrameRender> {
    const view = this.#browser.tabs.get(tabId)?.view;
    if (!view || view.isDestroyed()) return { rendered: false, reason: 'the tab is gone' };
    const late = `the composition did not settle within ${FRAME_RENDER_TIMEOUT_MS / 1_000} seconds`;
    const answer = await Promise.race([
      view.mainFrame.evaluate(renderScript(seconds)),
      pause(FRAME_RENDER_TIMEOUT_MS, { rendered: false, reason: late }, { ref: false }),
    ]);
    const { rendered, reason } = isRecord(answer) ? answer : {};
    return { rendered: rendered === true, ...(typeof reason === 'string' && { reason }) };
  }

  /**
   * Draws that second and takes its picture off the same page: files that were just written load it anew at any moment,
   * and a page that is still empty has a picture too.
   */
  async photograph<T>(tab: BrowserTab, seconds: number, take: () => Promise<T>): Promise<Photograph<T>> {
    let reason: string | undefined;
    let drawingMs = 0;
    for (let attempt = 0; attempt < DRAWING_ATTEMPTS && drawingMs < DRAWING_PATIENCE_MS; attempt++) {
      if (attempt > 0) await pause(ATTEMPT_INTERVAL_MS);
      await this.#browser.design.surfaces.waitForTabLoad(tab.tabId);
      const isSamePage = this.#browser.tabs.rememberPage(tab);
      const began = performance.now();
      try {
        const drawn = await this.renderTabFrame(tab.tabId, seconds);
        const picture = drawn.rendered ? await take() : undefined;
        if (picture !== undefined && isSamePage()) return { picture };
        ({ reason } = drawn);
      } catch (error) {
        reason = errorText(error);
      }
      if (!isSamePage()) reason = 'its page was loaded anew meanwhile';
      drawingMs += performance.now() - began;
    }
    return { reason };
  }

  /** Stops the composition at that second. Null when there is none, or its picture could not be written. */
  async captureCompositionFrame(tabId: string, wanted: number): Promise<CompositionFrameCapture | null> {
    const tab = this.#browser.tabs.get(tabId);
    if (!tab?.composition || tab.view.isDestroyed()) return null;
    const { projectId, threadId, composition } = tab;
    const { directory, duration, fps } = composition;
    const seconds = Number.isFinite(wanted) ? Math.min(Math.max(0, wanted), Math.max(0, duration)) : 0;
    if (!this.#transport.isArmed(tab)) await this.#transport.arm(tab);
    // A picture of a moving playhead could be replaced before it is read.
    await this.#transport.run(tabId, 'pause').catch(() => null);
    const { picture, reason } = await this.photograph(tab, seconds, async () =>
      this.readCompositionFrame(tabId, seconds),
    );
    if (picture === undefined)
      throw new Error(`Cannot capture the frame: ${reason ?? 'The composition did not render the requested frame.'}`);
    if (!picture) throw new Error('The composition rendered but supplied no readable frame image.');

    let absolutePath: string;
    const path = `.tdl/work/video-frames/${folderNameOf(directory)}/frame-${Math.round(seconds * 1_000)}.png`;
    try {
      const root = await this.workRoot?.(projectId, threadId);
      if (root === undefined) throw new Error('This thread has no folder for its work');
      absolutePath = join(root, path);
      await mkdir(dirname(absolutePath), { recursive: true });
      await replaceFile(absolutePath, picture.png);
    } catch (error) {
      Logger.error('A composition frame could not be written:', error);
      return null;
    }
    return {
      path,
      absolutePath,
      url: treeFileAddress({ projectId, threadId, path }),
      seconds,
      timecode: videoTimecode(seconds),
      frame: Math.round(seconds * (fps > 0 ? fps : DEFAULT_FPS)),
      fps,
      duration,
      directory,
      width: picture.width,
      height: picture.height,
    };
  }

  /** From the composition's own canvas, at its full size; from the page's picture for one that draws without any. */
  async readCompositionFrame(tabId: string, seconds: number): Promise<FramePicture | null> {
    const view = this.#browser.tabs.get(tabId)?.view;
    if (!view) return null;
    const text = await withTimeout(view.mainFrame.evaluate(canvasScript(seconds)), FRAME_RENDER_TIMEOUT_MS, '').catch(
      () => null,
    );
    const encoded = typeof text === 'string' && text.startsWith(PNG_ADDRESS) ? text.slice(PNG_ADDRESS.length) : '';
    if (encoded.length > 1 && encoded.length <= MAX_PICTURE_CHARS) {
      const size = await view.mainFrame.evaluate(`[${CANVAS}.width, ${CANVAS}.height]`).catch(() => null);
      const [width, height] = Array.isArray(size) ? size.map((side) => Number(side) || 0) : [];
      return { png: Buffer.from(encoded, 'base64'), width: width ?? 0, height: height ?? 0 };
    }
    Logger.dev('A composition frame canvas returned no usable image at', seconds);
    return this.#captureView(view);
  }

  async #captureView(view: View): Promise<FramePicture | null> {
    const { default: sharp } = await import('sharp');
    for (let attempt = 0; attempt < VIEW_ATTEMPTS && !view.isDestroyed(); attempt++) {
      if (attempt > 0) await pause(ATTEMPT_INTERVAL_MS);
      try {
        const png = await view.surface.whilePainting(() => view.capture());
        const { width, height } = await sharp(png).metadata();
        return { png, width, height };
      } catch (error) {
        Logger.dev('A composition view could not be captured:', error);
      }
    }
    return null;
  }
}

/** Readable, and another one for every folder. */
function folderNameOf(directory: string): string {
  const digest = createHash('sha256').update(directory).digest('hex').slice(0, 8);
  return `${slugOf(directory.split('/').at(-1) ?? '') || 'composition'}-${digest}`;
}

const renderScript = (seconds: number): string => `(async () => {
  const transport = globalThis.${TRANSPORT};
  if (transport && typeof transport.freezeAt === 'function') {
    const state = await transport.freezeAt(${seconds});
    if (transport.settle) await transport.settle();
    return state && state.error ? { rendered: false, reason: String(state.error) } : { rendered: true };
  }
  if (typeof tdlRenderFrame !== 'function') return { rendered: false, reason: 'the page defines no tdlRenderFrame function' };
  try {
    await tdlRenderFrame(${seconds});
  } catch (error) {
    return { rendered: false, reason: String((error && error.message) || error) };
  }
  await ${frameSettleScript()};
  return { rendered: true };
})()`;

/** Draws once more: a canvas of the graphics card is empty again after it was shown. An armed page draws only for its transport. */
const canvasScript = (seconds: number): string => `(async () => {
  try { await (globalThis.${TRANSPORT}?.freezeAt ?? tdlRenderFrame)(${seconds}); } catch {}
  const canvas = ${CANVAS};
  return canvas && canvas.width > 0 && canvas.height > 0 ? canvas.toDataURL('image/png') : null;
})()`;
