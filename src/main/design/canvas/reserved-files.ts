/*
 * Answers four fixed paths under `/__tdl/` with a generated page, bundled scripts and styles,
 * instead of files from the previewed folder. The canvas page is planned from the folder at each
 * request, while the other three answers do not depend on the folder. The preview server sends
 * what it gets here, and goes on to the folder's own files when it gets undefined.
 */
import { basename } from 'node:path';
import { designScreenName } from '../../../lib/design/screen-entries.ts';
import { pageBundle } from '../../base/page-bundles.ts';
import { buildScreenCanvasDocument } from './canvas-page.ts';
import { CANVAS_STYLES } from './canvas-styles.ts';
import { readScreenCanvas } from './screen-canvas.ts';

const SCRIPT = 'text/javascript; charset=utf-8';

export const screenCanvasScript = pageBundle('screen-canvas');
/** For pages that declare parameters to try. */
export const designTweaksRuntimeScript = pageBundle('design-tweaks');

export interface ReservedFile {
  type: string;
  body: string;
}

/** What a preview server answers in place of any file of the folder; undefined for every other path. */
export async function reservedPreviewFile(path: string, folder: string): Promise<ReservedFile | undefined> {
  // Compared exactly, with letter case and without decoding.
  switch (path) {
    case '/__tdl/canvas.html': {
      const { plan } = await readScreenCanvas({ folderAbsolute: folder });
      const body = buildScreenCanvasDocument({ plan, title: designScreenName(basename(folder)), base: '/' });
      return { type: 'text/html; charset=utf-8', body };
    }
    case '/__tdl/canvas.js':
      return { type: SCRIPT, body: await screenCanvasScript() };
    case '/__tdl/canvas.css':
      return { type: 'text/css; charset=utf-8', body: CANVAS_STYLES };
    case '/__tdl/tweaks.js':
      return { type: SCRIPT, body: await designTweaksRuntimeScript() };
    default:
      return undefined;
  }
}
