/*
 * Recognizes GGUF files by name and by their first bytes, finds the one in a model folder, and
 * adds up what a folder takes on the disk.
 */
import { constants } from 'node:fs';
import { access, open, readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';

const GGUF_MAGIC = 'GGUF';

export function isGgufName(name: string): boolean {
  return name.toLowerCase().endsWith('.gguf');
}

/** The model inside a model's folder. */
export async function locateGgufModel(folder: string, kind = 'embedding'): Promise<string> {
  const entries = await readdir(folder, { withFileTypes: true });
  // Only the folder's own entries count, and a subfolder whose name ends in .gguf is passed over.
  const model = entries.find((entry) => (entry.isFile() || entry.isSymbolicLink()) && isGgufName(entry.name));
  if (!model) throw new Error(`The ${kind} model folder does not contain a GGUF file.`);
  const path = join(folder, model.name);
  // An unreadable model fails here, before a server is started for it.
  await access(path, constants.R_OK);
  return path;
}

export async function hasGgufMagic(path: string): Promise<boolean> {
  const file = await open(path);
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(GGUF_MAGIC.length), 0, GGUF_MAGIC.length, 0);
    // A file of two bytes gives two characters, so it compares as unequal and needs no case of its
    // own.
    return buffer.toString('latin1', 0, bytesRead) === GGUF_MAGIC;
  } finally {
    await file.close();
  }
}

/** Of all regular files in it. */
export async function directoryByteSize(folder: string): Promise<number> {
  const entries = await readdir(folder, { withFileTypes: true, recursive: true });
  let total = 0;
  // Links are not followed or counted; an imported model has none, as the importer copies their
  // targets.
  for (const entry of entries) if (entry.isFile()) total += (await stat(join(entry.parentPath, entry.name))).size;
  return total;
}
