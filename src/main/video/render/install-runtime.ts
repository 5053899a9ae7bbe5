/*
 * Puts the script that compositions load, and the fonts they may use, into a composition's folder.
 * Fonts come first, then the script, and both are written only where they differ from what is
 * there. The comment that opens the script is what tells an own file, which may be replaced, from
 * a foreign one, which stops the install with an error.
 */
import { copyFile, readdir, readFile, stat } from 'node:fs/promises';
import { join, relative } from 'node:path';
import { APP_NAME } from '../../../lib/brand.ts';
import { whenMissing } from '../../../lib/error-code.ts';
import { toPosixPath } from '../../../lib/path-text.ts';
import { pageBundle } from '../../base/page-bundles.ts';
import { replaceFile } from '../../base/replace-file.ts';
import { writeWhole } from '../../base/stored-files.ts';
import { createContainedDirectory, videoFile } from '../files/video-paths.ts';

export const VIDEO_RUNTIME_FILE = 'tdl-video.js';
const FONTS_FOLDER = 'assets/tdl-fonts';
const MAX_FOREIGN_RUNTIME_BYTES = 4 * 1024 * 1024;
const MAX_FONT_BYTES = 2 * 1024 * 1024;
const MAX_ASSETS = 3_000;
/**
 * Starts each runtime written here, and only files that start with it are replaced. If this text
 * changes, runtimes already lying in folders count as foreign.
 */
const MARK = '/* The runtime of compositions, ';

/** `built` begins the name that the pages' build gives the face, and `source` is where it comes from. */
const FACES = [
  { family: 'Vantle Box', file: 'vantle-box', built: 'vantle-box', source: 'resources/fonts/vantle/vantle-box.woff2' },
  {
    family: 'Vantle Mono',
    file: 'vantle-mono',
    built: 'vantle-mono',
    source: 'resources/fonts/vantle/vantle-mono.woff2',
  },
  {
    family: 'JetBrains Mono Variable',
    file: 'jetbrains-mono-latin-wght-normal',
    built: 'jetbrains-mono',
    source: 'src/pages/styles/fonts/jetbrains-mono.woff2',
  },
];

/**
 * Plain text for the answer, not derived from the bundle, so a change to the runtime's functions
 * must be repeated here.
 */
const RUNTIME_API = [
  'TDLVideo.ready',
  'TDLVideo.parameters',
  'TDLVideo.bind(draw)',
  'TDLVideo.useCanvas(canvas)',
  'TDLVideo.drawCaptions(ctx, seconds, width, height)',
  'TDLVideo.progress(seconds,start,duration)',
  'TDLVideo.interpolate(from,to,progress)',
  'TDLVideo.ease(progress)',
  'TDLVideo.easings(curve)',
  'TDLVideo.strokePath(ctx,d,length,reveal,options)',
  'TDLVideo.pivot(ctx,x,y,angle,scale)',
  'TDLVideo.trackingAt(points,seconds)',
  'TDLVideo.seekMedia(media,seconds)',
  'TDLVideo.mediaReady(media)',
];

export interface VideoRuntimeInstall {
  /** Relative to the root, with forward slashes. */
  file: string;
  /** How the page names it. */
  reference: string;
  /** What agents are told that it offers. */
  api: string[];
}

const bundle = pageBundle('video-runtime');

export async function videoRuntimeSource(): Promise<string> {
  return `${MARK}written anew by ${APP_NAME} whenever it changes. */\n${await bundle()};\n`;
}

/** Writes the composition runtime and its faces beside compositions. */
export class VideoRuntimeInstaller {
  readonly #appFolder: string;

  /** The folder that holds `out` and `resources`. */
  constructor(appFolder: string) {
    this.#appFolder = appFolder;
  }

  /** Leaves alone what is up to date, and refuses to replace a runtime that is somebody else's. */
  async installVideoRuntime(root: string, folder: string): Promise<VideoRuntimeInstall> {
    await this.#installVideoFonts(folder);
    const path = join(folder, VIDEO_RUNTIME_FILE);
    const source = await videoRuntimeSource();
    const present = await videoFile(folder, VIDEO_RUNTIME_FILE).catch(whenMissing(undefined));
    // The size is checked before reading, so a file over 4 MiB is refused without being loaded
    // into memory.
    const isForeign = present !== undefined && (await stat(present)).size > MAX_FOREIGN_RUNTIME_BYTES;
    const text = present === undefined || isForeign ? undefined : await readFile(present, 'utf8');
    if (isForeign || (text !== undefined && !text.startsWith(MARK)))
      throw new Error(
        `${VIDEO_RUNTIME_FILE} in this composition was not written by ${APP_NAME}. Give that file another name, then try again.`,
      );
    // `text` is undefined when there is no runtime yet, which also differs from `source` and leads
    // to the first write.
    if (text !== source) await replaceFile(path, source);
    // For root `/work` and folder `/work/films/one`, `file` is `films/one/tdl-video.js`.
    return {
      file: toPosixPath(relative(root, path)),
      reference: `./${VIDEO_RUNTIME_FILE}`,
      api: [...RUNTIME_API],
    };
  }

  async #installVideoFonts(folder: string): Promise<void> {
    const assets = join(this.#appFolder, 'out/renderer/assets');
    // Without a built assets folder the list is empty, and each face is taken from its `source`
    // path instead.
    const built = (await readdir(assets).catch(() => [])).slice(0, MAX_ASSETS);
    const target = await createContainedDirectory(folder, FONTS_FOLDER);
    const rules: string[] = [];
    for (const face of FACES) {
      // The hyphen after the name matters, as the build adds its own ending: `vantle-box-x1.woff2`
      // would match `vantle-box`.
      const name = built.find((each) => each.startsWith(`${face.built}-`) && each.endsWith('.woff2'));
      const source = name === undefined ? join(this.#appFolder, face.source) : join(assets, name);
      const info = await stat(source).catch(() => undefined);
      // A face that is missing or over 2 MiB is left out together with its rule, and the others
      // are still installed.
      if (!info?.isFile() || info.size > MAX_FONT_BYTES) continue;
      const file = `${face.file}.woff2`;
      const known = await stat(join(target, file)).catch(() => undefined);
      // Compared by size alone, so neither font is read when the sizes agree.
      if (known?.size !== info.size) {
        await writeWhole(join(target, file), (temporary) => copyFile(source, temporary));
      }
      // The URL is relative to the sheet, so sheet and fonts must stay in the same folder.
      rules.push(
        `@font-face{font-family:'${face.family}';font-style:normal;font-weight:100 900;font-display:block;src:url('./${file}') format('woff2')}`,
      );
    }
    // Written after the fonts, so that its rules name files that are already there.
    const sheet = join(target, 'fonts.css');
    const text = rules.join('\n');
    if ((await readFile(sheet, 'utf8').catch(() => '')) !== text) await replaceFile(sheet, text);
  }
}
