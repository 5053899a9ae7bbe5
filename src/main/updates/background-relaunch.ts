import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { Logger } from '../base/logger.ts';

/** A plain file, because it is read before there is a store. */
const MARKER_PATH = 'updater/relaunch-in-background';

/** The next start shows no window, as there is none now. Answers what takes that back. */
export function markBackgroundRelaunch(root: string): () => void {
  const marker = join(root, MARKER_PATH);
  try {
    mkdirSync(dirname(marker), { recursive: true, mode: 0o700 });
    writeFileSync(marker, String(Date.now()), { mode: 0o600 });
  } catch (error) {
    Logger.error('Could not write the background relaunch marker', error);
  }
  return () => rmSync(marker, { force: true });
}

/** True once after each mark. */
export function consumeBackgroundRelaunchMarker(root: string): boolean {
  const marker = join(root, MARKER_PATH);
  try {
    if (!existsSync(marker)) return false;
    rmSync(marker);
    return true;
  } catch (error) {
    Logger.error('Could not read the background relaunch marker', error);
    return false;
  }
}
