/*
 * Lets the user choose a region with the macOS selector and turns the file it writes into a
 * finished picture of the folder. The selector writes to a temporary name; the picture is then
 * measured, scaled down if too large, made private and renamed. When no file appears, the error
 * text and the permission state decide between a cancelled and a failed selection. Errors thrown
 * on the way reach the caller, after the temporary file is removed.
 */
import { randomUUID } from 'node:crypto';
import { chmod, readFile, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { fitWithin } from '../../../lib/conversation/tool-result-images.ts';
import { MAX_SCREENSHOT_DIMENSION } from '../../../lib/windows/screenshot-overlay.ts';
import type { Log } from '../../base/logger.ts';
import { runProgram } from '../../base/run-program.ts';
import { pngSize } from '../frames.ts';
import { newPicturePath } from './screenshot-files.ts';
import { allowsCapture, type ScreenPermissions } from './screen-permission.ts';
import type { RegionSelection } from './region-selection.ts';

const SCREEN_CAPTURE_BIN = '/usr/sbin/screencapture';
const SIPS_BIN = '/usr/bin/sips';
/** Nobody chooses for longer. */
const CHOICE_LIMIT_MS = 10 * 60_000;
const RESIZE_TIMEOUT_MS = 20_000;
/**
 * Only the end of the error text is kept, up to this many characters.
 */
const MAX_ERROR_LENGTH = 2_000;
/** More than either program writes; one that wrote more would be stopped. */
const MAX_OUTPUT_BYTES = 1024 * 1024;

export const PERMISSION_TITLE = 'Screenshot needs Screen Recording permission';

interface MacSelection {
  permissions: ScreenPermissions;
  log: Log;
  programs?: { capture: string; resize: string };
}

/** With the system's own selector, which writes the file and tells no failure by its exit code. */
export async function selectRegionOnMac(
  folder: string,
  { permissions, log, programs = { capture: SCREEN_CAPTURE_BIN, resize: SIPS_BIN } }: MacSelection,
): Promise<RegionSelection> {
  // The name lacks the prefix that pruning looks for, so an unfinished capture is not counted or
  // removed as an old picture.
  const raw = join(folder, `capture-${randomUUID()}.png`);
  log.dev('Opening the region screenshot selector', raw);
  try {
    // Interactive, without sound and without a window's shadow, written as PNG to the temporary
    // path.
    const { code, stderr, error } = await runProgram(programs.capture, ['-i', '-x', '-o', '-t', 'png', raw], {
      timeoutMs: CHOICE_LIMIT_MS,
      maxBytes: MAX_OUTPUT_BYTES,
    });
    if (error) return { status: 'failed', reason: `The macOS screenshot selector could not start: ${error.message}` };
    const picture = await readFile(raw).catch(() => undefined);
    // Covers a missing file and one of zero bytes alike.
    if (!picture?.length) {
      const said = stderr.toString('utf8').slice(-MAX_ERROR_LENGTH).trim();
      log.dev('The region screenshot selector wrote no file', { code, said });
      return await explainMissing(said, permissions);
    }
    const source = pngSize(picture);
    if (!source)
      return {
        status: 'failed',
        reason:
          'The screenshot file was empty. Allow Screen Recording for this app, quit and reopen the app, then take the screenshot again.',
      };
    // The original size is kept for the result, which reports both. A picture that already fits
    // skips the resize program.
    const { width, height } = fitWithin(source.width, source.height, MAX_SCREENSHOT_DIMENSION);
    if (width !== source.width || height !== source.height) {
      // sips takes the height before the width, and without another output path it overwrites the
      // file in place.
      const resized = await runProgram(programs.resize, ['-z', String(height), String(width), raw], {
        timeoutMs: RESIZE_TIMEOUT_MS,
        maxBytes: MAX_OUTPUT_BYTES,
      });
      if (resized.code !== 0) throw new Error('The screenshot could not be scaled down');
    }
    await chmod(raw, 0o600);
    const path = newPicturePath(folder);
    // Both names are in the same folder, so the picture appears under its final name only when it
    // is complete.
    await rename(raw, path);
    return { status: 'selected', path, width, height, sourceWidth: source.width, sourceHeight: source.height };
  } finally {
    // After a successful rename nothing is left under this name, and force keeps that from being
    // an error.
    await rm(raw, { force: true });
  }
}

/** No picture: the user dismissed the selector, unless something else shows. */
async function explainMissing(said: string, permissions: ScreenPermissions): Promise<RegionSelection> {
  if (said.includes('cannot write file')) return { status: 'failed', reason: said };
  // The system allows captures, so a missing file means that the user pressed Escape or otherwise
  // gave up.
  if (allowsCapture(await permissions.state())) return { status: 'cancelled' };
  const { message } = await permissions.ensure();
  return {
    status: 'failed',
    title: PERMISSION_TITLE,
    reason: message || 'Screen Recording is not allowed for this app.',
  };
}
