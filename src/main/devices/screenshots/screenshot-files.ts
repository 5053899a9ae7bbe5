/*
 * Names, writes, prunes and copies the PNG files of a screenshot folder. New pictures get the
 * prefix that pruning looks for, so files with other names stay when old pictures are removed. A
 * conversation gets its own copy in another directory, which keeps the picture there after the
 * original is pruned.
 */
import { randomUUID } from 'node:crypto';
import { copyFile, mkdir, readdir, rm, stat } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { isInside } from '../../base/contained-path.ts';
import { replaceFile } from '../../base/replace-file.ts';
import { writeWhole } from '../../base/stored-files.ts';

const MAX_RETAINED_SCREENSHOTS = 50;
const MAX_SCREENSHOT_AGE_MS = 7 * 24 * 3600 * 1000;
const PREFIX = 'shot-';
const PRIVATE = 0o600;

/** What a new picture in the folder is called. */
export function newPicturePath(folder: string): string {
  return join(folder, `${PREFIX}${timeInName()}-${randomUUID().slice(0, 8)}.png`);
}

export async function writePicture(png: Uint8Array, folder: string): Promise<string> {
  const path = newPicturePath(folder);
  await replaceFile(path, png, { mode: PRIVATE, exclusive: true });
  return path;
}

/** Conversations have their own copies, so old pictures go. */
export async function pruneScreenshots(folder: string, now = Date.now()): Promise<void> {
  const names = (await readdir(folder)).filter((name) => name.startsWith(PREFIX));
  const files = await Promise.all(
    names.map(async (name) => {
      const path = join(folder, name);
      // A file that vanished after the listing gives undefined here and is left out, as is a
      // directory.
      const entry = await stat(path).catch(() => undefined);
      return entry?.isFile() ? [{ path, changedAt: entry.mtimeMs }] : [];
    }),
  );
  // Sorted newest first, so the index is a picture's rank. With 52 fresh pictures, ranks 50 and 51
  // go; one that is eight days old goes whatever its rank.
  const old = files
    .flat()
    .toSorted((a, b) => b.changedAt - a.changedAt)
    .filter(({ changedAt }, index) => index >= MAX_RETAINED_SCREENSHOTS || now - changedAt > MAX_SCREENSHOT_AGE_MS);
  await Promise.all(old.map(({ path }) => rm(path, { force: true }).catch(() => undefined)));
}

/** Copies a picture of the folder to where a conversation keeps its files; null for anything else. */
export async function retainScreenshot(folder: string, source: string, destination: string): Promise<string | null> {
  const path = resolve(source);
  // The source is made absolute first, so that ".." parts are gone before it is compared with the
  // folder.
  if (path === resolve(folder) || !isInside(folder, path)) return null;
  const entry = await stat(path).catch(() => undefined);
  if (!entry?.isFile() || entry.size === 0) return null;
  await mkdir(destination, { recursive: true });
  const kept = join(destination, `screenshot-${timeInName()}-${randomUUID().slice(0, 8)}.png`);
  await writeWhole(kept, (temporary) => copyFile(path, temporary));
  return kept;
}

/**
 * Colons and dots become dashes, so 10:20:30.123Z turns into 10-20-30-123Z.
 */
const timeInName = (): string => new Date().toISOString().replaceAll(/[:.]/g, '-');
