import type { Dirent } from 'node:fs';
import { glob, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { VIDEO_PROJECT_MANIFEST, VIDEO_STUDIO_FILE } from '../../../lib/design/composition-manifest.ts';
import { videoCaptureUrl } from '../../../lib/design/composition-scripts.ts';
import { CANVAS_PATH, MAX_DESIGN_SCREENS } from '../../../lib/design/screen-entries.ts';
import type {
  DesignScreen,
  DesignScreenPicture,
  ScreenCanvasState,
  WorkPicture,
  WorkThumbnail,
} from '../../../lib/types/design.ts';
import type { AuthoredWorkKind } from '../../../lib/types/thread.ts';
import type { DirectoryPreviews } from '../../core/directory-previews.ts';
import {
  readScreenCanvas,
  screenCanvasScreen,
  screenCanvasStateOf,
  type ScreenCanvas,
} from '../canvas/screen-canvas.ts';
import type { ScreenStateDiscovery } from '../preview/state-discovery.ts';
import { resolveServedEntry, SERVED_FOLDER_ENTRY_FILE, servedFileUrl } from '../roots/served-folder.ts';
import type { AuthoredWorkPlacement } from '../roots/work-places.ts';
import { listAllDesignScreens, listDesignScreens } from '../screens.ts';
import { NO_PICTURE, type PagePhotographer } from './page-photographer.ts';

const MIN_WIDTH = 96;
const MAX_WIDTH = 960;
const DEFAULT_WIDTH = 480;
/** Near the opening, where most films show what they are. */
const POSTER_SECONDS = 0.5;
const MAX_PICTURES = 400;
/** Until a page is tried again that could not be pictured. */
const RETRY_MS = 60_000;
const MAX_ASSETS = 1_000;

export interface DesignPicturesOptions {
  previews: Pick<DirectoryPreviews, 'open'>;
  photographer: PagePhotographer;
  discovery: Pick<ScreenStateDiscovery, 'ensureScreenStates'>;
}

/** The pictures on the boards: of each design and film, and of each screen. */
export class DesignPictures {
  readonly #options: DesignPicturesOptions;
  /** By page, width and state; the one used longest ago first. One that is being taken serves all who ask. */
  readonly #pictures = new Map<string, Promise<WorkPicture>>();

  constructor(options: DesignPicturesOptions) {
    this.#options = options;
  }

  /** A film is pictured as a still, so it never plays for it. */
  async thumbnail(
    place: AuthoredWorkPlacement,
    kind: AuthoredWorkKind,
    entry: string | null,
    width?: number,
  ): Promise<WorkThumbnail> {
    const page = entry ?? (await firstPage(place.absolute));
    const updatedAt = (await stat(join(place.absolute, page)).catch(() => undefined))?.mtimeMs ?? 0;
    const picture = await this.#take(place.absolute, { entry: page, updatedAt }, await assetsStamp(place.absolute), {
      width: pictureWidth(width),
      isFilm: kind === 'video',
    });
    return { directory: place.display, ...picture, tabId: null };
  }

  /** The canvas comes first. A width of 0 leaves the pictures out; `force` takes them all anew. */
  async screens({ absolute }: AuthoredWorkPlacement, width?: number, force = false): Promise<DesignScreenPicture[]> {
    const screens = await listAllDesignScreens(absolute);
    if (screens.length === 0) return [];
    const canvas = await this.#readCanvas(absolute, screens);
    const listed = [screenCanvasScreen(canvas), ...screens.slice(0, MAX_DESIGN_SCREENS)];
    if (width === 0) return listed.map((screen) => ({ ...screen, ...NO_PICTURE }));
    const stamp = await assetsStamp(absolute);
    const options = { width: pictureWidth(width), force };
    return Promise.all(
      listed.map(async (screen) => ({ ...screen, ...(await this.#take(absolute, screen, stamp, options)) })),
    );
  }

  async screenCanvas({ absolute, display }: AuthoredWorkPlacement): Promise<ScreenCanvasState> {
    return screenCanvasStateOf(await this.#readCanvas(absolute, await listAllDesignScreens(absolute)), display);
  }

  /** Also looks for what the screens can open, for the next time the canvas is read. */
  async #readCanvas(folderAbsolute: string, screens: readonly DesignScreen[]): Promise<ScreenCanvas> {
    const canvas = await readScreenCanvas({ folderAbsolute, screens });
    this.#options.discovery.ensureScreenStates({ folderAbsolute, stamp: canvas.stamp, screens });
    return canvas;
  }

  async #take(
    folder: string,
    { entry, updatedAt }: Pick<DesignScreen, 'entry' | 'updatedAt'>,
    stamp: number,
    { width, force = false, isFilm = false }: { width: number; force?: boolean; isFilm?: boolean },
  ): Promise<WorkPicture> {
    const key = [folder, entry, updatedAt, stamp, width].join('\0');
    const known = force ? undefined : this.#pictures.get(key);
    const taken = known ?? this.#photograph(folder, entry, width, isFilm);
    this.#pictures.delete(key);
    this.#pictures.set(key, taken);
    for (const oldest of this.#pictures.keys()) {
      if (this.#pictures.size <= MAX_PICTURES) break;
      this.#pictures.delete(oldest);
    }
    const picture = await taken;
    // A page that hangs would hold up the board each time it is opened.
    if (picture.dataUrl === null && !known)
      setTimeout(() => {
        if (this.#pictures.get(key) === taken) this.#pictures.delete(key);
      }, RETRY_MS).unref();
    return picture;
  }

  async #photograph(folder: string, entry: string, width: number, isFilm: boolean): Promise<WorkPicture> {
    try {
      const { url } = await this.#options.previews.open(folder);
      const page = servedFileUrl(url, resolveServedEntry(folder, entry, [CANVAS_PATH]));
      return await this.#options.photographer.take(isFilm ? videoCaptureUrl(page, POSTER_SECONDS) : page, width);
    } catch {
      return NO_PICTURE;
    }
  }
}

function pictureWidth(width = DEFAULT_WIDTH): number {
  return Math.min(Math.max(Math.round(width) || DEFAULT_WIDTH, MIN_WIDTH), MAX_WIDTH);
}

async function firstPage(folder: string): Promise<string> {
  return (await listDesignScreens(folder))[0]?.entry ?? SERVED_FOLDER_ENTRY_FILE;
}

/** The app keeps records in others of their kind. */
const isFilmFile = (name: string): boolean => name === VIDEO_PROJECT_MANIFEST || name === VIDEO_STUDIO_FILE;

/** When a sheet, script or picture that pages share last changed, or the cuts of a film. */
async function assetsStamp(folder: string): Promise<number> {
  const files: Dirent[] = [];
  // Packages are many thousand files, which nobody edits.
  const exclude = ({ name }: Dirent): boolean => name === 'node_modules';
  for await (const entry of glob('**/*', { cwd: folder, withFileTypes: true, exclude })) {
    if (entry.isFile() && (isFilmFile(entry.name) || !/\.(html|json|md)$/i.test(entry.name))) files.push(entry);
    if (files.length === MAX_ASSETS) break;
  }
  const times = await Promise.all(
    files.map(
      async ({ parentPath, name }) => (await stat(join(parentPath, name)).catch(() => undefined))?.mtimeMs ?? 0,
    ),
  );
  return Math.max(0, ...times);
}
