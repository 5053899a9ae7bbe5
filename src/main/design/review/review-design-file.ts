/*
 * Reads one screen file and returns the hash of its text with the craft findings and motion
 * warnings for that same text.
 */
import { createHash } from 'node:crypto';
import { stat } from 'node:fs/promises';
import { readPlainText } from '../../base/read-plain-file.ts';
import { lintDesignCraft, lintMotion, type CraftFinding, type MotionWarning } from './craft-lint.ts';

const MAX_SCREEN_BYTES = 512 * 1024;

export interface DesignFileReview {
  /** Of the text that was read. */
  hash: string;
  findings: CraftFinding[];
  motionWarnings: MotionWarning[];
}

export async function reviewDesignFile(file: string): Promise<DesignFileReview> {
  // The size is taken from the file's metadata, so a file over the limit is refused before its
  // content is loaded. Exactly 512 KiB still passes.
  if ((await stat(file)).size > MAX_SCREEN_BYTES) throw new Error('Craft review accepts screens up to 512 KiB');
  const html = await readPlainText(file);
  return {
    hash: createHash('sha256').update(html).digest('hex'),
    findings: lintDesignCraft(html),
    motionWarnings: lintMotion(html),
  };
}
