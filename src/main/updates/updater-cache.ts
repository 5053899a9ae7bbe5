/*
 * Keeps the folder in which a downloaded update waits for its install. A download first clears
 * other releases' files, then accepts, resumes or discards what lies there, and tries its sources
 * in order until one delivers. A marker file is written last and is what later tells a whole
 * download from a partial one. Cleanup and readiness checks swallow their errors, whereas a
 * download passes its last failure on.
 */
import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { mkdir, opendir, readFile, rm, stat, unlink, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { errorCode } from '../../lib/error-code.ts';
import { isRecord } from '../../lib/validation.ts';
import { Logger } from '../base/logger.ts';
import { assertDiskSpace } from '../base/disk-space.ts';
import {
  type DownloadRequest,
  DownloadSourceError,
  downloadFileResumable,
  PermanentDownloadError,
} from '../base/resumable-download.ts';
import { readUpdateBuildSettings, userCacheFolder } from './build-settings.ts';
import type { DownloadSource } from './download-sources.ts';
import type { UpdateArtifact } from './update-files.ts';
import { artifactVersion, compareVersions } from './versions.ts';

export interface UpdaterCacheLocation {
  cacheDir: string;
  /** Holds the update that is being downloaded, or waits for its install. */
  pendingDir: string;
}

interface SeedArtifact extends UpdateArtifact {
  /** Asked only when there are bytes to load. */
  sources(): Promise<DownloadSource[]>;
}

const MARKER = 'update-info.json';
const MAX_INSPECTED_FILES = 1_000;
const MAX_REMOVED_FILES = 100;
const SOURCE_RESPONSE_TIMEOUT_MS = 30_000;
const HASH_READ_BYTES = 1024 * 1024;

/** Null in a source tree. */
export function resolveUpdaterCacheLocation(
  resourcesPath: string | undefined,
  platform: NodeJS.Platform = process.platform,
  homedir?: string,
): UpdaterCacheLocation | null {
  const name = resourcesPath === undefined ? undefined : readUpdateBuildSettings(resourcesPath).updaterCacheDirName;
  if (name === undefined) return null;
  const cacheDir = join(userCacheFolder(platform, homedir), name);
  return { cacheDir, pendingDir: join(cacheDir, 'pending') };
}

/** Removes files of releases that nobody will install any more; whatever else lies there stays. */
export async function cleanUpdaterCache(
  cacheDir: string,
  options: { installedVersion: string } | { downloadingFileName: string },
): Promise<void> {
  // A name without a version, such as the marker's, is never obsolete. With 0.5.71 installed,
  // 0.5.71 goes and 0.5.72 stays; during a download any other version goes, even a newer one.
  const isObsolete = (name: string): boolean => {
    const version = artifactVersion(name);
    if (version === null) return false;
    if ('installedVersion' in options) return compareVersions(version, options.installedVersion) <= 0;
    return name !== options.downloadingFileName && name !== `${options.downloadingFileName}.blockmap`;
  };
  let removed = 0;
  for (const folder of [cacheDir, join(cacheDir, 'pending')]) {
    let inspected = 0;
    try {
      for await (const entry of await opendir(folder)) {
        inspected += 1;
        // The count of inspected entries starts anew in each folder, while the count of removals
        // spans both.
        if (inspected > MAX_INSPECTED_FILES || removed >= MAX_REMOVED_FILES) break;
        if (!entry.isFile() || !isObsolete(entry.name)) continue;
        // Handled per file, so that one that can't be deleted doesn't end the loop.
        await unlink(join(folder, entry.name)).then(
          () => (removed += 1),
          (error: unknown) => Logger.dev('Updater: cached artifact is still in use', error),
        );
      }
    } catch (error) {
      Logger.dev('Updater: cache cleanup skipped', error);
    }
  }
  if (removed > 0) Logger.dev(`Updater: removed ${removed} obsolete cached update files`);
}

/** Null when the file can't be read. */
export async function hashExistingFile(
  file: string,
  { algorithm, encoding }: Pick<DownloadRequest['checksum'], 'algorithm' | 'encoding'>,
): Promise<string | null> {
  try {
    const hash = createHash(algorithm);
    // Read in pieces of 1 MiB, so a large installer never lies in memory whole.
    for await (const piece of createReadStream(file, { highWaterMark: HASH_READ_BYTES })) hash.update(piece);
    return hash.digest(encoding);
  } catch {
    return null;
  }
}

/** Whether the file was downloaded whole. Its bytes are checked again before they are installed. */
export async function cachedArtifactReady(pendingDir: string, artifact: UpdateArtifact): Promise<boolean> {
  try {
    const marker: unknown = JSON.parse(await readFile(join(pendingDir, MARKER), 'utf8'));
    const { size } = await stat(join(pendingDir, artifact.fileName));
    // The marker must name this very file and digest, as one from an earlier release may still lie
    // there. A size of 0 means that the feed gave none, so the length is not compared.
    return (
      isRecord(marker) &&
      marker.fileName === artifact.fileName &&
      marker.sha512 === artifact.sha512 &&
      (artifact.size === 0 || artifact.size === size)
    );
  } catch {
    return false;
  }
}

/** Loads the release's file, from where the last attempt ended. Fails only when every source did. */
export async function seedUpdaterCache(
  artifact: SeedArtifact,
  pendingDir: string,
  signal: AbortSignal,
  onProgress: (receivedBytes: number, totalBytes: number) => void = () => {},
  download: typeof downloadFileResumable = downloadFileResumable,
): Promise<void> {
  const { fileName, sha512, size } = artifact;
  const checksum = { algorithm: 'sha512', encoding: 'base64', digest: sha512 } as const;
  const file = join(pendingDir, fileName);
  await mkdir(pendingDir, { recursive: true });
  // Runs before the space check, so that room freed here already counts.
  await cleanUpdaterCache(dirname(pendingDir), { downloadingFileName: fileName });
  const finish = async (received: number): Promise<void> => {
    const { isAdminRightsRequired } = artifact;
    // Written only after the bytes are complete; an interrupted download therefore leaves no
    // marker that matches it.
    await writeFile(join(pendingDir, MARKER), JSON.stringify({ fileName, sha512, isAdminRightsRequired }));
    // With an unknown size the received bytes serve as the total, so progress still ends at the
    // full amount.
    onProgress(received, size || received);
  };

  let kept = await sizeOf(file);
  if (size > 0 && kept === size && (await hashExistingFile(file, checksum)) === sha512) return finish(size);
  // A file this long with the wrong digest can't be continued. Of 100,000 bytes, 40,000 on disk
  // are resumed, but 100,000 wrong ones are deleted. An unknown size of 0 always lands here, so
  // such a download starts afresh.
  if (kept >= size) {
    await rm(file, { force: true });
    kept = 0;
  }
  // Only the missing part needs room: 60,000 bytes when 40,000 of 100,000 are there.
  await assertDiskSpace(pendingDir, size - kept, 'download the update');
  const sources = await artifact.sources();
  // Thrown as it stands when the list of sources is empty; otherwise the latest failure replaces
  // it.
  let failure: unknown = new Error('The update artifact has no download source.');
  for (const [index, { label, url }] of sources.entries()) {
    try {
      const received = await download({
        url,
        destination: file,
        expectedBytes: size,
        checksum,
        signal,
        resumeFromBytes: kept,
        responseTimeoutMs: SOURCE_RESPONSE_TIMEOUT_MS,
        onProgress: (bytes) => onProgress(bytes, size),
      });
      // The `await` keeps a failed marker write inside this `try`, so a full disk at that point is
      // handled below as well.
      return await finish(received);
    } catch (error) {
      if (errorCode(error) === 'ENOSPC') {
        // Nothing else could be saved until the next attempt.
        await rm(file, { force: true });
        throw new Error('There is no disk space left for the update. Free up space and try again.', { cause: error });
      }
      failure = error;
      // These bytes can't be the release's; another kind of failure says nothing against them.
      if (error instanceof PermanentDownloadError && !(error instanceof DownloadSourceError))
        await rm(file, { force: true }).catch(() => undefined);
      // Measured again, because the failed attempt may have added bytes or the file may just have
      // been deleted. The next source continues from this length.
      kept = await sizeOf(file);
      if (index < sources.length - 1)
        Logger.dev(`Updater: update download from ${label} failed; trying the next source`, error);
    }
  }
  throw failure;
}

const sizeOf = (file: string): Promise<number> =>
  stat(file).then(
    ({ size }) => size,
    () => 0,
  );
