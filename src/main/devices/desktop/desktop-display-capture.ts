/*
 * Lists the screens and windows of this computer and takes pictures of one of them. Listing turns
 * failures into a `problem` beside an empty list, while `grab` lets them reject. A picture goes
 * from `Screens` to the shared encoder and comes back as PNG bytes. Both waits on the desktop have
 * the same time limit.
 */
import { withTimeout } from '../../../lib/async/timing.ts';
import type { DisplaySource, DisplaySourceListing, ScreenPermission } from '../../../lib/types/display.ts';
import { errorText } from '../../../lib/error-text.ts';
import type { ScreenDisplay, Screens, ScreenSource } from '../../../shell/index.ts';
import { encodePng } from '../../workspaces/png-codec.ts';
import type { CapturedFrame, DisplayCapture } from '../display-capture.ts';
import type { PngEncoder } from './png-encoder-pool.ts';

const DESKTOP_CAPTURE_TIMEOUT_MS = 5_000;
const LATE = 'the capture did not answer in time';
const NOT_ALLOWED =
  'Screen recording is turned off for this app. Allow it in System Settings › Privacy & Security › Screen Recording, then list again.';
/** Where programs may not see each other's windows. */
export const NO_SCREENS =
  'this desktop lets no program read the screen. On Linux that works in an X11 session, which many login screens offer.';

type DesktopKind = 'desktop-screen' | 'desktop-window';

interface DesktopListing {
  kind: DesktopKind;
  screens: Screens | undefined;
  permission: ScreenPermission;
}

export async function listDesktopSources({ kind, screens, permission }: DesktopListing): Promise<DisplaySourceListing> {
  // Answered before the screens are touched, so a refusal gives the advice on settings and not a
  // failed listing.
  if (permission === 'denied' || permission === 'restricted')
    return { kind, sources: [], permission, problem: NOT_ALLOWED };
  try {
    // Thrown inside the `try`, so that the missing screens are reported as a `problem` like any
    // other failure.
    if (!screens) throw new Error(NO_SCREENS);
    const listing = kind === 'desktop-screen' ? describeScreens(screens) : describeWindows(screens);
    return { kind, sources: await withTimeout(listing, DESKTOP_CAPTURE_TIMEOUT_MS, LATE), permission };
  } catch (error) {
    return { kind, sources: [], permission, problem: `The desktop could not be listed: ${errorText(error)}` };
  }
}

async function describeScreens(screens: Screens): Promise<DisplaySource[]> {
  const [displays, sources] = await Promise.all([screens.displays(), screens.list('screen')]);
  return sources.map((source) => screenDescriptor(source, displays));
}

function screenDescriptor(source: ScreenSource, displays: readonly ScreenDisplay[]): DisplaySource {
  // The number in the label is the place in `displays`, not in `sources`. A second display of
  // 1920×1080 that is not primary becomes "Screen 2" with the detail "1920×1080". Without a match
  // the index is -1, and the source keeps its own name.
  const index = displays.findIndex(({ id }) => id === source.displayId);
  const display = displays[index];
  // A source without a known display counts as primary only when there is at most one display, as
  // it can then hardly be another.
  const isPrimary = display ? display.primary : displays.length <= 1;
  const size = display && `${display.bounds.width}×${display.bounds.height}`;
  const detail = isPrimary ? 'Primary screen' : size;
  return {
    kind: 'desktop-screen',
    sourceId: source.id,
    label: display ? `Screen ${index + 1}` : source.name,
    ...(detail && { detail }),
  };
}

async function describeWindows(screens: Screens): Promise<DisplaySource[]> {
  const sources = await screens.list('window');
  return sources
    .filter(({ name }) => name.trim() !== '')
    .map(({ id, name, icon }) => ({
      kind: 'desktop-window',
      sourceId: id,
      label: name,
      ...(icon && {
        iconUrl: `data:image/png;base64,${encodePng({ ...icon, data: icon.pixels }).toString('base64')}`,
      }),
    }));
}

/** A screen or a window of this computer, which is watched only. */
export class DesktopDisplayCapture implements DisplayCapture {
  readonly kind: DesktopKind;
  readonly sourceId: string;
  readonly label: string;
  readonly #screens: Screens;
  readonly #encoder: PngEncoder;
  #disposed = false;

  constructor(kind: DesktopKind, sourceId: string, screens: Screens, encoder: PngEncoder) {
    this.kind = kind;
    this.sourceId = sourceId;
    this.label = kind === 'desktop-screen' ? 'Desktop screen' : `Window · ${sourceId}`;
    this.#screens = screens;
    this.#encoder = encoder;
  }

  async grab(maxDimension: number): Promise<CapturedFrame | undefined> {
    if (this.#disposed) return undefined;
    const picture = await withTimeout(
      this.#screens.capture(this.sourceId, maxDimension),
      DESKTOP_CAPTURE_TIMEOUT_MS,
      LATE,
    );
    // Checked again after the wait: `dispose` may have released the encoder meanwhile, and its
    // thread should get no more work from here.
    if (this.#disposed || !picture) return undefined;
    const { width, height } = picture;
    const bytes = await this.#encoder.encode(picture);
    return this.#disposed ? undefined : { bytes, mime: 'image/png', width, height };
  }

  dispose(): void {
    this.#disposed = true;
    // The encoder is shared, so this gives back one hold and leaves the thread to other captures.
    this.#encoder.release();
  }
}
