/*
 * Captures a picture of each display, opens a hidden window over each one, and waits for the user
 * to select a part in one of them. The pages talk through IPC channels, and a message is matched
 * to its overlay by the page that sent it. All overlays of a selection share one promise: the
 * first outcome, be it a selection, a cancellation, a failure or a time limit, settles it, and
 * then all the windows are destroyed. The selected picture is checked and written to the caller's
 * folder.
 */
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { withTimeout } from '../../../lib/async/timing.ts';
import { errorText } from '../../../lib/error-text.ts';
import {
  MAX_SCREENSHOT_DIMENSION,
  type OverlayFrame,
  type OverlaySelection,
  SCREENSHOT_OVERLAY_CHANNELS,
} from '../../../lib/windows/screenshot-overlay.ts';
import { isRecord } from '../../../lib/validation.ts';
import type { AppWindow, PageContents, ScreenDisplay, Screens, Shell } from '../../../shell/index.ts';
import { pngSize } from '../frames.ts';
import type { RegionSelection } from './region-selection.ts';
import { writePicture } from './screenshot-files.ts';

const FRAME_TIMEOUT_MS = 10_000;
/**
 * Runs until the pages of all overlays have reported ready; the longer limit below then takes its
 * place.
 */
const READY_TIMEOUT_MS = 15_000;
const SELECTION_TIMEOUT_MS = 5 * 60_000;
/** No picture of the allowed size is larger. */
const MAX_PNG_BYTES = 16 * 1024 * 1024;
const MAX_REASON_LENGTH = 500;

/**
 * Cancelled and failed are those of RegionSelection, so they can be returned unchanged; a
 * selection still holds the picture itself and not yet a path.
 */
type Chosen = { status: 'selected'; selection: OverlaySelection } | Exclude<RegionSelection, { status: 'selected' }>;

interface DisplayPicture {
  display: ScreenDisplay;
  frame: OverlayFrame;
}

interface Overlay {
  window: AppWindow;
  picture: DisplayPicture;
  isReady: boolean;
}

type OverlayShell = Pick<Shell, 'app' | 'ipc' | 'windows'>;

/** Lets the user choose a part of the screen in windows that show each display as it was. */
export class OverlaySelector {
  readonly #shell: OverlayShell;
  readonly #screens: Screens;
  /** By their pages, which reach nothing but these channels. */
  readonly #open = new Map<PageContents, { overlay: Overlay; settle: (chosen: Chosen) => void; readied: () => void }>();

  /**
   * Registers the channel handlers once for the selector's lifetime. A message from a page that is
   * not in the map has no effect.
   */
  constructor(shell: OverlayShell, screens: Screens) {
    this.#shell = shell;
    this.#screens = screens;
    const { ipc } = shell;
    const { frame, ready, select, cancel, fail } = SCREENSHOT_OVERLAY_CHANNELS;
    ipc.handle(frame, ({ sender }) => this.#open.get(sender)?.overlay.picture.frame);
    ipc.on(ready, ({ sender }) => this.#open.get(sender)?.readied());
    ipc.on(cancel, ({ sender }) => this.#open.get(sender)?.settle({ status: 'cancelled' }));
    // What the page sends is of unknown type, so it is checked before it may count as a selection.
    ipc.on(select, ({ sender }, selection) =>
      this.#open
        .get(sender)
        ?.settle(
          isSelection(selection)
            ? { status: 'selected', selection }
            : { status: 'failed', reason: 'The region selector returned an invalid picture.' },
        ),
    );
    ipc.on(fail, ({ sender }, reason) =>
      this.#open.get(sender)?.settle({ status: 'failed', reason: String(reason).slice(0, MAX_REASON_LENGTH) }),
    );
  }

  async select(folder: string): Promise<RegionSelection> {
    // The displays are captured before any overlay exists, so none of them appears in the
    // pictures. An error or timeout here rejects to the caller and is not turned into a failed
    // result.
    const pictures = await withTimeout(this.#captureDisplays(), FRAME_TIMEOUT_MS, 'The screen did not answer in time.');
    const chosen = await this.#show(pictures);
    if (chosen.status !== 'selected') return chosen;
    const { png, sourceWidth, sourceHeight } = chosen.selection;
    // The width and height come from the PNG data; the source size is what the page reported.
    const size = pngSize(png);
    if (!size) return { status: 'failed', reason: 'The selected picture could not be read.' };
    return { status: 'selected', path: await writePicture(png, folder), ...size, sourceWidth, sourceHeight };
  }

  /**
   * All or nothing: a display without a matching source or without a picture fails the whole
   * capture.
   */
  async #captureDisplays(): Promise<DisplayPicture[]> {
    const [displays, sources] = await Promise.all([this.#screens.displays(), this.#screens.list('screen')]);
    if (displays.length === 0) throw new Error('No display was found to capture.');
    const pictures: DisplayPicture[] = [];
    for (const [index, display] of displays.entries()) {
      const source = sources.find(({ displayId }) => displayId === display.id);
      const frame = source && (await this.#screens.capture(source.id));
      if (!frame) throw new Error(`Display ${index + 1} of ${displays.length} could not be captured.`);
      pictures.push({ display, frame });
    }
    return pictures;
  }

  async #show(pictures: readonly DisplayPicture[]): Promise<Chosen> {
    // Later calls of `settle` change nothing, so the handlers below need not know whether the
    // choice is already made.
    const { promise, resolve: settle } = Promise.withResolvers<Chosen>();
    const overlays: Overlay[] = [];
    let limit = setTimeout(
      () => settle({ status: 'failed', reason: 'The region selector did not open in time.' }),
      READY_TIMEOUT_MS,
    );
    const readied = (overlay: Overlay): void => {
      overlay.isReady = true;
      // With two displays the first page to be ready stops here; the second passes, changes the
      // time limit and has both windows shown together.
      if (overlays.length < pictures.length || !overlays.every(({ isReady }) => isReady)) return;
      clearTimeout(limit);
      limit = setTimeout(() => settle({ status: 'cancelled' }), SELECTION_TIMEOUT_MS);
      void this.#reveal(overlays);
    };
    // The pictures and window bounds belong to the old arrangement of displays, so a change ends
    // the selection.
    const forget = this.#screens.onDisplaysChanged(() => settle({ status: 'cancelled' }));
    try {
      for (const picture of pictures) {
        const window = this.#createOverlay(picture.display);
        const overlay: Overlay = { window, picture, isReady: false };
        overlays.push(overlay);
        // Entered without an await since the window was created, so the page's first message
        // already finds its overlay.
        this.#open.set(window.contents, { overlay, settle, readied: () => readied(overlay) });
        window.contents.onGone(() => settle({ status: 'failed', reason: 'The region selector stopped unexpectedly.' }));
        window.onClosed(() => settle({ status: 'cancelled' }));
      }
      // The await matters: without it the finally block would destroy the windows at once.
      return await promise;
    } catch (error) {
      return { status: 'failed', reason: errorText(error) };
    } finally {
      clearTimeout(limit);
      forget();
      // Includes the windows made before an error broke off the loop. The entry goes first, so a
      // late message from the page finds nothing.
      for (const { window } of overlays) {
        this.#open.delete(window.contents);
        window.destroy();
      }
    }
  }

  /**
   * Covers the display's bounds but stays hidden until all the pages are ready.
   */
  #createOverlay({ bounds }: ScreenDisplay): AppWindow {
    const { app, windows } = this.#shell;
    return windows.create({
      url: pathToFileURL(join(app.paths.pages, 'screenshot-overlay.html')).href,
      bridge: join(app.paths.app, 'out/preload/screenshot-overlay.js'),
      ...bounds,
      show: false,
      frame: false,
      resizable: false,
      skipTaskbar: true,
      covers: true,
    });
  }

  /** The last to be shown has the focus: the one under the pointer. */
  async #reveal(overlays: readonly Overlay[]): Promise<void> {
    // A failed pointer query falls back to the origin, so the windows are still shown.
    const pointer = await this.#screens.pointer().catch(() => ({ x: 0, y: 0 }));
    const isUnder = ({ picture: { display } }: Overlay): number => {
      const { x, y, width, height } = display.bounds;
      // The right and bottom edges are excluded: between displays spanning 0 to 1920 and 1920 to
      // 3840, a pointer at 1920 is on the second alone.
      return Number(pointer.x >= x && pointer.x < x + width && pointer.y >= y && pointer.y < y + height);
    };
    // Sorts 0 before 1 on a copy, which puts the overlay under the pointer last.
    for (const { window } of overlays.toSorted((a, b) => isUnder(a) - isUnder(b))) window.show();
  }
}

/**
 * The byte length is checked before the PNG is looked into, and the integer test turns away NaN,
 * fractions and values that are no numbers.
 */
function isSelection(value: unknown): value is OverlaySelection {
  if (!isRecord(value) || !(value.png instanceof Uint8Array) || value.png.length > MAX_PNG_BYTES) return false;
  const size = pngSize(value.png);
  return (
    size !== undefined &&
    Math.max(size.width, size.height) <= MAX_SCREENSHOT_DIMENSION &&
    Number.isSafeInteger(value.sourceWidth) &&
    Number.isSafeInteger(value.sourceHeight)
  );
}
