/*
 * Turns a design's folder into files: self-contained HTML pages, Markdown, or an archive of the
 * whole folder. Each format first gathers names and contents in memory, then a single page is
 * written as it is and everything else as one zip. All of the design's files are meant to be read
 * through one `BoundedFolder`, so its limits hold for the export as a whole. For an archive, links
 * to the runtime under `/__tdl/` are made relative and the runtime itself is added, so that the
 * pages work when opened from a disk.
 */
import { mkdir, readdir } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { isCanvasEntry } from '../../../lib/design/screen-entries.ts';
import type { DesignExportFormat, ScreenCanvasPlan } from '../../../lib/types/design.ts';
import { writeZip } from '../../base/zip.ts';
import { buildScreenCanvasDocument } from '../canvas/canvas-page.ts';
import { CANVAS_STYLES } from '../canvas/canvas-styles.ts';
import { designTweaksRuntimeScript, screenCanvasScript } from '../canvas/reserved-files.ts';
import { replaceFile } from '../../base/replace-file.ts';
import { decodeSegments } from '../../base/serve-files.ts';
import { servedFileUrl } from '../roots/served-folder.ts';
import { listAllDesignScreens } from '../screens.ts';
import { BoundedFolder } from './bounded-folder.ts';
import { attributeOf, SelfContainedPage } from './self-contained-page.ts';

const COMPRESSION_LEVEL = 3;
/**
 * Folders and files of these names are skipped at every depth, not just at the top.
 */
const LEFT_OUT = new Set(['node_modules', 'exports']);
const HTML_ENDING = /\.html$/i;

export interface ExportRequest {
  /** The design's folder, canonical. */
  root: string;
  output: string;
  entries: string[];
  /** One screen was asked for, and not the design. */
  isAlone: boolean;
  format: Exclude<DesignExportFormat, 'pdf'>;
  /** Null when it could not be read. */
  canvas: ScreenCanvasPlan | null;
}

/** Answers the names of what it wrote, relative to the output folder. */
export async function exportDesignFiles(request: ExportRequest): Promise<string[]> {
  const { root, output, entries, format } = request;
  const folder = new BoundedFolder(root);
  const files: [name: string, content: string | Uint8Array][] = [];
  if (format === 'zip') files.push(...(await wholeFolder(folder, request)));
  else
    for (const entry of entries)
      files.push(
        format === 'html'
          ? [entry, await new SelfContainedPage(folder, entry).render()]
          : [entry.replace(HTML_ENDING, '.md'), markdownOf(await folder.readText(join(root, entry)))],
      );
  const [first] = files;
  // One page asked for as HTML is written under its own name, while three become
  // `design-html.zip`. The zip format stays an archive even with a single file in it.
  if (format !== 'zip' && first && files.length === 1) return [await writeExport(output, ...first)];
  return [await writeExport(output, `design-${format}.zip`, writeZip(files, COMPRESSION_LEVEL))];
}

/**
 * Makes the folders on the way, as `name` may hold some, and gives the name back for the list of
 * written files.
 */
export async function writeExport(output: string, name: string, content: string | Uint8Array): Promise<string> {
  const path = join(output, name);
  await mkdir(dirname(path), { recursive: true });
  await replaceFile(path, content);
  return name;
}

async function wholeFolder(
  folder: BoundedFolder,
  { entries: [only = ''], isAlone, canvas }: ExportRequest,
): Promise<Map<string, string | Uint8Array>> {
  const files = new Map<string, string | Uint8Array>();
  // Filled only when one ordinary screen was asked for. Styles, images and other files still go
  // in, since only screens are held back.
  const leftOut = isAlone && !isCanvasEntry(only) ? await screensApartFrom(folder, only) : new Set<string>();
  const walk = async (below: string): Promise<void> => {
    for (const entry of await readdir(join(folder.root, below), { withFileTypes: true })) {
      // Names with a leading dot are skipped, which also keeps earlier exports under `.tdl` out of
      // the archive.
      if (entry.name.startsWith('.') || LEFT_OUT.has(entry.name)) continue;
      const path = below + entry.name;
      // A link is neither a directory nor a file to `readdir`, so links are passed over and the
      // walk cannot run in circles.
      if (entry.isDirectory()) await walk(`${path}/`);
      else if (entry.isFile() && !leftOut.has(path)) {
        const content = await folder.read(join(folder.root, path));
        // Byte by byte, whatever its encoding.
        const page = HTML_ENDING.test(path) && withRelativeRuntime(content.toString('latin1'), path);
        files.set(path, page ? Buffer.from(page, 'latin1') : content);
      }
    }
  };
  await walk('');
  // Frames of screens that are not in the archive are dropped, so the canvas shows no empty ones.
  const frames = canvas?.frames.filter(({ entry }) => files.has(entry)) ?? [];
  if (canvas && frames.length + canvas.sketches.length > 0) {
    const title = `Screen Canvas · ${basename(folder.root)}`;
    const page = buildScreenCanvasDocument({ plan: { ...canvas, frames }, title });
    files.set('canvas.html', withRelativeRuntime(page));
  }
  // Set after the walk, so these replace any files of the same names from the design's folder.
  files.set('__tdl/canvas.js', withRelativeRuntime(await screenCanvasScript()));
  files.set('__tdl/canvas.css', CANVAS_STYLES);
  files.set('__tdl/tweaks.js', await designTweaksRuntimeScript());
  return files;
}

/** The design's other screens, without those that the screen shows in frames. */
async function screensApartFrom(folder: BoundedFolder, only: string): Promise<Set<string>> {
  const others = new Set((await listAllDesignScreens(folder.root)).map(({ entry }) => entry));
  const shown = new Set([only]);
  // A set also visits what is added during the loop, so frames within frames are followed. Each
  // page is in it once, so two pages that show each other still come to an end.
  for (const page of shown) {
    others.delete(page);
    const path = join(folder.root, page);
    // Anything but an HTML page inside the folder is not searched for further frames; it has
    // already been taken off `others`.
    if (!HTML_ENDING.test(page) || !(await folder.holds(path))) continue;
    const base = servedFileUrl('file:///', { segments: page.split('/'), requested: page });
    // A source is resolved against the page's own address: `../c.html` in `a/b.html` gives
    // `c.html`, the form in which entries are named.
    for (const [tag] of (await folder.readText(path)).matchAll(/<iframe\b[^>]*>/gi))
      shown.add(decodeSegments(URL.parse(attributeOf(tag, 'src') ?? '', base)?.pathname ?? '')?.join('/') ?? '');
  }
  return others;
}

/** Unpacked, pages are opened from a disk, where no server stands behind `/`. */
function withRelativeRuntime(text: string, path = ''): string {
  // One step up for each folder in the path: `a/b.html` gives `../`, while a page at the top gives
  // `./`.
  const top = '../'.repeat(path.split('/').length - 1) || './';
  // Matches only after a quote, a backtick or `=`, where an address begins. `"/__tdl/tweaks.js"`
  // in `a/b.html` becomes `"../__tdl/tweaks.js"`, while the same path further inside a longer
  // address stays as it is.
  return text.replaceAll(/(["'`=])\/(?=__tdl\/)/g, `$1${top}`);
}

/** The words of a page, with its headings. */
export function markdownOf(html: string): string {
  // The order matters. Scripts and styles go first with their content, which would otherwise stay
  // behind as words, and headings are turned before all tags are dropped: `<h2
  // class="x">Plans</h2>` becomes `## Plans` on its own line. Last, three or more line breaks
  // shrink to two.
  return html
    .replaceAll(/<(script|style)\b.*?<\/\1\s*>/gis, '')
    .replaceAll(
      /<h([1-6])\b[^>]*>(.*?)<\/h\1\s*>/gis,
      (_, level: string, text: string) => `\n${'#'.repeat(Number(level))} ${text}\n`,
    )
    .replaceAll(/<\/(?:p|div|section|li)\s*>/gi, '\n\n')
    .replaceAll(/<[^>]*>/g, '')
    .replaceAll(/\n{3,}/g, '\n\n')
    .trim();
}
