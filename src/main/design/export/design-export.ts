/*
 * Exports a design into a new folder inside the project and answers with the names of the files
 * written. `#export` first settles the folder, the screens and the output place, and checks that
 * each lies where it should. Then the path splits: a PDF is printed page by page in a hidden
 * browser view that loads the design from its preview server, while the other formats go to the
 * `export` job. One flag on the instance lets a single export run at a time.
 */
import { randomUUID } from 'node:crypto';
import { mkdir, realpath, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { withTimeout } from '../../../lib/async/timing.ts';
import { isCanvasEntry, MAX_DESIGN_SCREENS } from '../../../lib/design/screen-entries.ts';
import type { DesignExport, DesignExportFormat, ScreenCanvasPlan } from '../../../lib/types/design.ts';
import type { Web } from '../../../shell/index.ts';
import { canonicalPath, isInside } from '../../base/contained-path.ts';
import { withHiddenPage } from '../../browser/views/hidden-page.ts';
import type { DirectoryPreviews } from '../../core/directory-previews.ts';
import { readScreenCanvas } from '../canvas/screen-canvas.ts';
import { runDesignJob } from '../design-jobs.ts';
import { resolveServedEntry, resolveServedFolder, servedFileUrl } from '../roots/served-folder.ts';
import { listAllDesignScreens } from '../screens.ts';
import { writeExport } from './export-files.ts';
import { printScreen } from './screen-paper.ts';

const EXPORTS_FOLDER = '.tdl/work/design-exports';
const PDF_PAGE_TIMEOUT_MS = 30_000;
const MAX_PDF_BYTES = 64 * 1024 * 1024;
/**
 * Used for a screen that has no frame on the canvas, and for the hidden view when it is made.
 */
const PAGE_SIZE = { width: 1_440, height: 900 };

export interface DesignExportRequest {
  /** Holds the design's folder. */
  projectRoot: string;
  /** Relative to it. */
  directory: string;
  /** All screens when null. */
  entry: string | null;
  format: DesignExportFormat;
  /** The folder meant when none is named. */
  defaultRoot: string;
}

interface DesignExporterOptions {
  previews: Pick<DirectoryPreviews, 'open'>;
  /** Draws the pages of a PDF. */
  web(): Promise<Pick<Web, 'session' | 'forget'>>;
  pageTimeoutMs?: number;
}

/** Writes designs as files that other programs open, one export at a time. */
export class DesignExporter {
  readonly #options: DesignExporterOptions;
  #isRunning = false;

  constructor(options: DesignExporterOptions) {
    this.#options = options;
  }

  async exportDesign(request: DesignExportRequest): Promise<DesignExport> {
    // A second call is refused, not queued. The flag is set before anything is awaited, so two
    // calls cannot both get past this test.
    if (this.#isRunning) throw new Error('Another design export is running. Try again when it finishes.');
    this.#isRunning = true;
    try {
      return await this.#export(request);
    } finally {
      this.#isRunning = false;
    }
  }

  async #export({ projectRoot, directory, entry, format, defaultRoot }: DesignExportRequest): Promise<DesignExport> {
    const named = resolveServedFolder(projectRoot, directory, defaultRoot);
    // Both are resolved through their links before they are compared, as a folder that looks to be
    // inside the project may be a link to somewhere else.
    const [project, folder] = await Promise.all([realpath(projectRoot), realpath(named.absolute)]);
    if (!isInside(project, folder)) throw new Error('Design folder escapes the project');
    const chosen = resolveServedEntry(folder, entry);
    const wanted = chosen
      ? [chosen.segments.join('/')]
      : (await listAllDesignScreens(folder)).map((screen) => screen.entry);
    // Screens beyond the limit are dropped from the end of the list; `leftOut` counts them further
    // down. With 26 screens and a limit of 24 that makes 2.
    const entries = wanted.slice(0, MAX_DESIGN_SCREENS);
    if (entries.length === 0) throw new Error('This design has no screens to export');
    // Else a page that says so would be printed, or an archive written without any.
    if (chosen) await requireScreen(folder, entries[0] ?? '');
    // A colon is not allowed in file names on Windows.
    const stamp = new Date().toISOString().replaceAll(':', '-');
    // The random part keeps two exports apart that begin within the same millisecond.
    const target = `${EXPORTS_FOLDER}/${stamp}-${randomUUID().slice(0, 8)}`;
    // The output folder does not exist yet, but a part of its path may be a link. This is checked
    // before `mkdir`, so that no folder is made outside the project.
    const output = await canonicalPath(join(project, target));
    if (!isInside(project, output)) throw new Error(`${EXPORTS_FOLDER} leads out of the project`);
    await mkdir(output, { recursive: true });
    // A canvas that cannot be read becomes null and does not stop the export; pages are then
    // printed at the default size.
    const canvas = await readScreenCanvas({ folderAbsolute: folder }).then(
      ({ plan }) => plan,
      () => null,
    );
    const files =
      format === 'pdf'
        ? await this.#printPages(folder, output, entries, canvas)
        : await runDesignJob('export', { root: folder, output, entries, isAlone: chosen !== null, format, canvas });
    // An archive holds the whole folder.
    const leftOut = format === 'zip' ? 0 : wanted.length - entries.length;
    return { directory: target, files, root: projectRoot, leftOut };
  }

  async #printPages(
    folder: string,
    output: string,
    entries: readonly string[],
    canvas: ScreenCanvasPlan | null,
  ): Promise<string[]> {
    const { previews, web, pageTimeoutMs = PDF_PAGE_TIMEOUT_MS } = this.#options;
    const { url } = await previews.open(folder);
    return withHiddenPage(await web(), 'design-export', PAGE_SIZE, async (view) => {
      // Stops the navigation requests of the main frame and lets those of inner frames pass, so a
      // page cannot swap itself for another before it is printed.
      view.navigation.onRequest((request) => {
        if (request.frame === view.mainFrame) request.preventDefault();
      });
      const files: string[] = [];
      // One after the other, as all pages share the one view. The first page that fails ends the
      // whole export.
      for (const entry of entries) {
        const frame = canvas?.frames.find((each) => each.entry === entry);
        // Sized before the page loads, so that it is laid out at the width of its frame.
        view.surface.park({ width: frame?.width ?? PAGE_SIZE.width, height: frame?.height ?? PAGE_SIZE.height });
        // Loading, fonts and printing are one promise, so the timeout covers them together, and
        // each page gets the full time anew.
        const print = async (): Promise<Uint8Array> => {
          await view.navigation.load(servedFileUrl(url, resolveServedEntry(folder, entry)));
          // Waits for the page's fonts, which could otherwise be missing from the print. It ends
          // in null so that no font object has to be handed back.
          await view.mainFrame.evaluate('document.fonts.ready.then(() => null)');
          return printScreen(view);
        };
        const pdf = await withTimeout(print(), pageTimeoutMs, `PDF rendering timed out for ${entry}`);
        if (pdf.length > MAX_PDF_BYTES) throw new Error('PDF exceeds 64 MiB');
        // A screen in a subfolder keeps its path: `parts/Card.HTML` becomes `parts/Card.pdf`.
        files.push(await writeExport(output, entry.replace(/\.html$/i, '.pdf'), pdf));
      }
      return files;
    });
  }
}

async function requireScreen(folder: string, entry: string): Promise<void> {
  // Passed without a look at the disk, as a canvas need not be a file in the folder.
  if (isCanvasEntry(entry)) return;
  // A missing file, a link out of the folder and a directory all end in the same error below.
  const path = await realpath(join(folder, entry)).catch(() => undefined);
  const info = path !== undefined && isInside(folder, path) ? await stat(path) : undefined;
  if (!info?.isFile()) throw new Error(`This design has no screen ${entry}`);
}
