import { mkdir, readdir, rm, stat } from 'node:fs/promises';
import { dirname, join, relative, sep } from 'node:path';
import { downloadFileResumable } from './resumable-download.ts';

export interface StagedFile {
  /** Below the model's folder, with forward slashes. */
  path: string;
  sourceUrl: string;
  byteSize: number;
  /** In lower case. */
  sha256: string;
}

interface StagedDownload {
  directory: string;
  files: readonly StagedFile[];
  signal: AbortSignal;
  /** Of all files together. */
  onProgress: (receivedBytes: number) => void;
}

/** Fetches every file of an artifact into a folder, each from where an earlier try has left it. */
export async function downloadStagedArtifact({
  directory,
  files,
  signal,
  onProgress,
}: StagedDownload): Promise<number> {
  await mkdir(directory, { recursive: true });
  await removeUnlisted(directory, files);
  let finished = 0;
  for (const file of files) {
    const destination = join(directory, file.path);
    await mkdir(dirname(destination), { recursive: true });
    const before = finished;
    finished += await downloadFileResumable({
      url: file.sourceUrl,
      destination,
      expectedBytes: file.byteSize,
      checksum: { algorithm: 'sha256', encoding: 'hex', digest: file.sha256 },
      signal,
      resumeFromBytes: await stagedBytes(directory, file),
      onProgress: (received) => onProgress(before + received),
    });
  }
  return finished;
}

export async function stagedArtifactBytes(directory: string, files: readonly StagedFile[]): Promise<number> {
  let total = 0;
  for (const file of files) total += await stagedBytes(directory, file);
  return total;
}

/** A file that is longer than it can be is of no use. */
async function stagedBytes(directory: string, { path, byteSize }: StagedFile): Promise<number> {
  const staged = join(directory, path);
  const size = await stat(staged).then(
    (found) => found.size,
    () => 0,
  );
  if (size <= byteSize) return size;
  await rm(staged, { force: true });
  return 0;
}

async function removeUnlisted(directory: string, files: readonly StagedFile[]): Promise<void> {
  const listed = new Set(files.map(({ path }) => path));
  for (const entry of await readdir(directory, { withFileTypes: true, recursive: true })) {
    const path = join(entry.parentPath, entry.name);
    if (!entry.isDirectory() && !listed.has(relative(directory, path).split(sep).join('/')))
      await rm(path, { force: true });
  }
}
