/*
 * Writes the files of a zip archive into a folder. Each entry's name is first turned into a
 * relative path or refused, links are passed over, and the joined target is checked against the
 * folder before anything is written. Entries are handled one after the other, and the running
 * count is reported after each file.
 */
import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { isInside } from '../../base/contained-path.ts';
import { readZip, ZipError } from '../../base/zip.ts';
import { GENERATED_DIRECTORY_NAME } from './store-layout.ts';

/** What packers add for themselves. */
const ARCHIVE_METADATA_PREFIXES = ['__MACOSX/', 'META-INF/'];
const MAX_FILE_BYTES = 512 * 1024 * 1024;
const MAX_UNPACKED_BYTES = 1024 * 1024 * 1024;
const MAX_FILES = 50_000;

/** Where an archive's entry may lie below the extension's folder; null when it must not be written. */
export function safeRelativeEntryPath(name: string): string | null {
  // Backslashes go first, so that the later steps meet one separator only: '.\a\b.js' becomes
  // './a/b.js' and then 'a/b.js'.
  const path = name
    .replaceAll('\\', '/')
    .replace(/^\.\/+/, '')
    .replace(/^\/+/, '');
  if (path === '' || path.includes('\0') || /^[A-Za-z]:/.test(path)) return null;
  if (ARCHIVE_METADATA_PREFIXES.some((prefix) => path.startsWith(prefix))) return null;
  const segments = path.split('/');
  // A trailing slash leaves an empty last segment, so folder entries such as 'img/' are refused
  // here. Folders come into being with the files in them.
  const isRefused = segments.some((segment) => segment === '' || segment === '.' || segment === '..');
  return isRefused || segments[0] === GENERATED_DIRECTORY_NAME ? null : path;
}

/** Into an empty folder. Answers how many files it wrote. */
export async function extractZipToDirectory(
  bytes: Buffer,
  folder: string,
  onProgress: (count: number) => void = () => {},
): Promise<number> {
  const archive = openArchive(bytes);
  let count = 0;
  for (const name of archive.names) {
    const path = safeRelativeEntryPath(name);
    // Passed over without an error, and not counted.
    if (path === null || archive.isLink(name)) continue;
    const target = join(folder, path);
    if (!isInside(folder, target)) throw new Error(`The package tried to write outside its own folder (${name})`);
    await mkdir(dirname(target), { recursive: true });
    await writeFile(target, archive.read(name) ?? '');
    count += 1;
    onProgress(count);
  }
  return count;
}

function openArchive(bytes: Buffer): ReturnType<typeof readZip> {
  try {
    return readZip(bytes, { maxEntryBytes: MAX_FILE_BYTES, maxBytes: MAX_UNPACKED_BYTES, maxEntries: MAX_FILES });
  } catch (error) {
    throw error instanceof ZipError ? new Error(`The package could not be unpacked: ${error.message}`) : error;
  }
}
