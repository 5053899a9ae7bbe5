/*
 * Fills file inputs and takes pictures of a page for an agent. An upload checks the field, settles
 * on paths from the input or the file chooser, and sets them only if the page is still the one
 * remembered at the start. A screenshot is of an element, the whole page or the viewport, and the
 * first two fall back to the viewport when they fail. Its digest is compared with the last one
 * kept on the `AgentPage`, and an equal picture is answered by its size and a note instead of its
 * data.
 */
import { createHash } from 'node:crypto';
import { realpath, stat } from 'node:fs/promises';
import { basename, isAbsolute } from 'node:path';
import { webOrigin } from '../../../lib/browser/addresses.ts';
import type { UnknownRecord } from '../../../lib/validation.ts';
import type { Rectangle } from '../../../lib/windows/view-layers.ts';
import { numberOf, textOf } from '../../../lib/wire-readers.ts';
import type { OpenDialogOptions } from '../../../shell/dialogs.ts';
import type { View } from '../../../shell/index.ts';
import { fitScreenshot } from '../../base/agent-screenshot.ts';
import { Logger } from '../../base/logger.ts';
import { AgentDocument, agentTarget, askPage } from './agent-document.ts';
import type { AgentPage } from './agent-page.ts';
import { refSelector } from './page-requests.ts';
import { pageRectFor } from './pointer-targeting.ts';
import { agentSelector, frameNumber, isGiven, namesElement } from './tool-input.ts';

const MAX_UPLOAD_FILES = 10;
const MAX_PATH_LENGTH = 8_192;
const MAX_CAPTURE_SIDE = 16_384;

export type ChooseFiles = (options: OpenDialogOptions) => Promise<readonly string[] | null>;

/** Fills a file input and submits nothing. Unless the agent is `trusted` with paths, the user chooses the files. */
export async function uploadFiles(
  page: AgentPage,
  input: UnknownRecord,
  { trusted, choose }: { trusted: boolean; choose: ChooseFiles },
): Promise<UnknownRecord> {
  const { view } = page;
  const { document, selector } = agentTarget(
    view,
    namesElement(input) ? input : { ...input, selector: 'input[type="file"]' },
  );
  // Taken before the first wait, so a navigation at any later moment, such as while the chooser is
  // open, is noticed below.
  const isSamePage = page.remember();
  // No answer becomes an empty record, which then fails the test for `available`.
  const field = (await document.run('fileInput', { selector })) ?? {};
  if (field['available'] !== true || field['disabled'] === true)
    throw new Error('The selected browser element is not an enabled file input');
  const multiple = field['multiple'] === true;
  // Read even for an agent that is not trusted: malformed `paths` throw in either case, while
  // well-formed ones are passed over and the user is asked.
  const named = uploadPathInputs(input);
  const chosen =
    trusted && named.length > 0
      ? named
      : await choose({
          title: `Choose files for upload to ${webOrigin(document.frame.url) ?? webOrigin(view.navigation.url)}`,
          buttonLabel: 'Upload',
          choose: 'file',
          multiple,
          filters: fileChooserFilters(textOf(field, 'accept') ?? ''),
        });
  if (!chosen?.length) return { uploaded: false, cancelled: true };
  // One bad path rejects the whole upload before the field is touched.
  const paths = await Promise.all(chosen.map(resolveUploadPath));
  // `uploadPathInputs` limits only the paths that the agent names, so both counts are checked
  // again here for what the chooser returned.
  if (paths.length > 1 && !multiple) throw new Error('This file input accepts one file at a time');
  if (paths.length > MAX_UPLOAD_FILES)
    throw new Error(`A browser upload can include at most ${MAX_UPLOAD_FILES} files`);
  // Comes after the paths are resolved, since that takes time in which the page may move on.
  if (!isSamePage())
    throw new Error('The page changed while the file upload was being approved; retry on the current page');
  // By its reference: a frame that went elsewhere meanwhile may have a field of the same selector.
  await document.setInputFiles(refSelector(textOf(field, 'ref') ?? ''), paths);
  return { uploaded: true, files: paths.map((path) => basename(path)), submitted: false, ...document.mention };
}

function uploadPathInputs({ paths }: UnknownRecord): string[] {
  // Absent paths mean that the user chooses, but an empty array is an error, as are eleven paths.
  if (!isGiven(paths)) return [];
  const isPath = (path: unknown): path is string =>
    typeof path === 'string' && path !== '' && path.length <= MAX_PATH_LENGTH;
  if (Array.isArray(paths) && paths.length > 0 && paths.length <= MAX_UPLOAD_FILES && paths.every(isPath)) return paths;
  throw new TypeError(`paths must contain between 1 and ${MAX_UPLOAD_FILES} absolute file paths`);
}

async function resolveUploadPath(path: string): Promise<string> {
  if (!isAbsolute(path)) throw new TypeError('Every upload path must be absolute');
  // Links are followed, so the real location is what gets uploaded. A path that does not resolve
  // and one that is a directory get the same message, which names only the last part of the path.
  const real = await realpath(path).catch(() => undefined);
  if (real && (await stat(real)).isFile()) return real;
  throw new Error(`Upload path is not a file: ${basename(path)}`);
}

function fileChooserFilters(accept: string): OpenDialogOptions['filters'] {
  const extensions = accept
    .split(',')
    .flatMap((entry) => /^\.([a-z\d.+_-]+)$/.exec(entry.trim().toLowerCase())?.[1] ?? []);
  return extensions.length > 0 ? [{ name: 'Accepted file types', extensions: [...new Set(extensions)] }] : undefined;
}

/** A conversation does not pay twice for the same picture. */
export async function captureScreenshot(
  { view, lastScreenshots }: AgentPage,
  input: UnknownRecord,
  contextKey: string,
): Promise<UnknownRecord> {
  const whole = input['fullPage'] === true ? 'page' : 'viewport';
  // A named element wins over `fullPage`. The frame number is part of the key, so the same
  // selector in two frames keeps two digests.
  const target = namesElement(input) ? `${agentSelector(input)}|${frameNumber(input)}` : whole;
  let png: Uint8Array | undefined;
  try {
    if (target !== 'viewport') png = await (namesElement(input) ? captureElement(view, input) : capturePage(view));
  } catch (error) {
    Logger.dev('A full-page browser capture fell back to the viewport:', error);
  }
  // Where no fallback happened this is `false`, and spreading that into the answer adds nothing.
  const fallback = target !== 'viewport' && !png && { captured: 'viewport' };
  const picture = await fitScreenshot(png ?? (await capture(view)));
  const digest = createHash('sha256').update(picture.dataUrl).digest('hex');
  const key = `${contextKey}:${target}`;
  // `force` skips only the comparison. The digest is stored either way, so the next call is
  // compared with the latest picture.
  const isUnchanged = input['force'] !== true && lastScreenshots.get(key) === digest;
  lastScreenshots.set(key, digest);
  if (!isUnchanged) return { ...picture, ...fallback };
  return {
    unchanged: true,
    width: picture.width,
    height: picture.height,
    detail:
      'The page has not changed since the previous screenshot, so it was not captured again. Pass {"force":true} to capture it anyway.',
  };
}

const capture = (view: View, clip?: Rectangle): Promise<Uint8Array> => askPage(view, () => view.capture({ clip }));

function captureArea(view: View, area: Rectangle): Promise<Uint8Array> {
  // An area 40,000 high is cut to its first 16,384; its starting point stays as it was.
  const [width, height] = [Math.min(area.width, MAX_CAPTURE_SIDE), Math.min(area.height, MAX_CAPTURE_SIDE)];
  return capture(view, { ...area, width, height });
}

async function measurePage(view: View): Promise<(name: string) => number> {
  const figures = (await new AgentDocument(view).run('viewport', {})) ?? {};
  // A figure that is missing counts as 0, which `capturePage` takes for an unknown size.
  return (name) => numberOf(figures, name) ?? 0;
}

async function capturePage(view: View): Promise<Uint8Array> {
  const page = await measurePage(view);
  if (!page('scrollWidth') || !page('scrollHeight')) throw new Error('the page size is unavailable');
  return captureArea(view, { x: 0, y: 0, width: page('scrollWidth'), height: page('scrollHeight') });
}

/** Cut from the viewport where it fits in: painting beyond that lays the page out anew, and its frames follow late. */
async function captureElement(view: View, input: UnknownRecord): Promise<Uint8Array> {
  const rect = await pageRectFor(agentTarget(view, input));
  if (!rect) throw new Error('the element could not be measured');
  const page = await measurePage(view);
  const { x, y, width, height } = rect;
  // In a viewport 800 wide, an element at x 700 with width 200 ends at 900 and does not fit. The
  // clip is measured from the page's origin, so the page's own offset is added to the element's
  // position.
  if (x < 0 || y < 0 || x + width > page('width') || y + height > page('height'))
    return captureArea(view, { ...rect, x: x + page('x'), y: y + page('y') });
  // Loaded only when an element is cut from the viewport; the other captures here do not need it.
  const { default: sharp } = await import('sharp');
  const picture = sharp(await capture(view));
  // A picture 1,600 pixels wide of a viewport 800 wide has density 2, so x 10.4 becomes pixel 20.
  const density = (await picture.metadata()).width / page('width');
  const pixels = (length: number): number => Math.floor(length * density);
  // A width of 0.3 at density 2 is floored to 0; `|| 1` keeps the part at least one pixel wide and
  // high.
  const part = { left: pixels(x), top: pixels(y), width: pixels(width) || 1, height: pixels(height) || 1 };
  return picture.extract(part).png().toBuffer();
}
