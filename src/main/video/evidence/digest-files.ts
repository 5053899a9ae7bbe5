import { createHash } from 'node:crypto';
import { open, opendir } from 'node:fs/promises';
import { basename, join, relative } from 'node:path';
import { toPosixPath } from '../../../lib/path-text.ts';

export interface EvidenceFile {
  path: string;
  sha256: string;
  bytes: number;
}

/** Names the very state of a composition, or of a film made from it. */
export interface VideoEvidenceSnapshot {
  sha256: string;
  files: EvidenceFile[];
  bytes: number;
}

const MAX_ENTRIES = 2_048;
const MAX_FILES = 512;
const MAX_BYTES = 512 * 1024 * 1024;
const MAX_DEPTH = 12;
const CHUNK_BYTES = 256 * 1024;

/** Names that begin with a point are left out. */
export async function digestFolder(folder: string): Promise<VideoEvidenceSnapshot> {
  const paths = await listFiles(folder);
  const files: EvidenceFile[] = [];
  let bytes = 0;
  for (const path of paths) {
    const file = await hashFile(path, MAX_BYTES - bytes, 'An asset changed while it was being hashed');
    bytes += file.bytes;
    files.push({ path: toPosixPath(relative(folder, path)), ...file });
  }
  files.sort((a, b) => a.path.localeCompare(b.path));
  return { sha256: createHash('sha256').update(JSON.stringify(files)).digest('hex'), files, bytes };
}

/** `sha256` is the file's own. */
export async function digestFile(path: string): Promise<VideoEvidenceSnapshot> {
  const file = await hashFile(path, Infinity, 'Export changed during hashing');
  return { sha256: file.sha256, files: [{ path: basename(path), ...file }], bytes: file.bytes };
}

async function listFiles(top: string): Promise<string[]> {
  const files: string[] = [];
  let entries = 0;
  const walk = async (folder: string, depth: number): Promise<void> => {
    if (depth > MAX_DEPTH) throw new Error(`Composition asset nesting exceeds ${MAX_DEPTH} levels`);
    for await (const entry of await opendir(folder)) {
      if (++entries > MAX_ENTRIES) throw new Error(`Composition evidence exceeds ${MAX_ENTRIES} entries`);
      if (entry.name.startsWith('.')) continue;
      const path = join(folder, entry.name);
      if (entry.isSymbolicLink()) throw new Error('Composition evidence cannot bind symbolic-link assets');
      if (entry.isDirectory()) await walk(path, depth + 1);
      else if (!entry.isFile()) throw new Error('Composition evidence requires ordinary files');
      else if (files.push(path) > MAX_FILES) throw new Error(`Composition evidence exceeds ${MAX_FILES} files`);
    }
  };
  await walk(top, 0);
  return files;
}

async function hashFile(path: string, limit: number, changed: string): Promise<Omit<EvidenceFile, 'path'>> {
  const file = await open(path);
  try {
    const before = await file.stat();
    if (before.size > limit) throw new Error('Composition evidence exceeds 512 MiB of assets');
    const hash = createHash('sha256');
    for await (const chunk of file.createReadStream({ highWaterMark: CHUNK_BYTES, autoClose: false }))
      hash.update(chunk as Buffer);
    const after = await file.stat();
    if (after.size !== before.size || after.mtimeMs !== before.mtimeMs) throw new Error(changed);
    return { sha256: hash.digest('hex'), bytes: before.size };
  } finally {
    await file.close();
  }
}
