import { randomUUID } from 'node:crypto';
import { constants } from 'node:fs';
import { copyFile, realpath, rename, rm, stat } from 'node:fs/promises';
import { basename, extname, isAbsolute, join } from 'node:path';
import { errorCode } from '../../../lib/error-code.ts';
import type { VideoAssetKind, VideoEditAsset } from '../../../lib/types/video.ts';
import { createContainedDirectory, videoFile } from '../files/video-paths.ts';
import { probeVideo } from '../media/probe-video.ts';

export const VIDEO_ASSETS_FOLDER = 'assets';
const MAX_FILES = 16;
const MAX_NAME = 100;
const IMAGE_SECONDS = 5;

const KINDS = new Map<string, VideoAssetKind>([
  ...['.png', '.jpg', '.jpeg', '.webp', '.svg', '.avif'].map((ending) => [ending, 'image'] as const),
  ...['.mp3', '.wav', '.m4a', '.aac', '.flac', '.ogg', '.opus'].map((ending) => [ending, 'audio'] as const),
  ...['.mp4', '.mov', '.mkv', '.webm', '.m4v'].map((ending) => [ending, 'video'] as const),
]);

export function importedPaths(value: unknown): string[] {
  const isList = Array.isArray(value) && value.length >= 1 && value.length <= MAX_FILES;
  if (!isList || !value.every((path) => typeof path === 'string'))
    throw new TypeError('Import between one and sixteen files at a time');
  return value;
}

/** Copies a file into the composition's folder. `resolve` answers an absolute path that the user has chosen. */
export async function importAsset(
  folder: string,
  path: string,
  resolve: (path: string) => Promise<string | undefined>,
): Promise<VideoEditAsset> {
  const assets = await createContainedDirectory(folder, VIDEO_ASSETS_FOLDER);
  const chosen = await (isAbsolute(path) ? resolve(path) : videoFile(folder, path).catch(() => undefined));
  if (chosen === undefined) throw new Error('Choose or drop the file before importing it');
  const source = await realpath(chosen);
  const info = await stat(source);
  if (!info.isFile() || info.size === 0) throw new Error('Choose a nonempty media file');
  const name = basename(path);
  const kind = KINDS.get(extname(name).toLowerCase());
  if (!kind) throw new Error(`Unsupported media file: ${name}`);

  const id = randomUUID();
  const stored = `${id}-${name.replace(/[^A-Za-z0-9_. -]/g, '_').slice(-MAX_NAME)}`;
  const incoming = join(assets, `.${id}.importing`);
  try {
    await copyFile(source, incoming, constants.COPYFILE_FICLONE);
    await rename(incoming, join(assets, stored));
    const asset = { id, name, source: `${VIDEO_ASSETS_FOLDER}/${stored}`, kind };
    if (kind === 'image') return { ...asset, duration: IMAGE_SECONDS, width: 0, height: 0, hasAudio: false };
    const probe = await probeVideo(folder, asset.source, new AbortController().signal);
    if (kind === 'audio' && !probe.hasAudio) throw new Error('This file has no readable audio stream');
    if (kind === 'video' && !probe.width) throw new Error('This file has no readable picture');
    return {
      ...asset,
      duration: probe.duration ?? IMAGE_SECONDS,
      width: probe.width ?? 0,
      height: probe.height ?? 0,
      hasAudio: probe.hasAudio,
    };
  } catch (error) {
    await Promise.all([rm(incoming, { force: true }), rm(join(assets, stored), { force: true })]);
    if (errorCode(error) === 'ENOSPC')
      throw new Error(`The disk is full, so ${name} was not imported.`, { cause: error });
    throw error;
  }
}
