/*
 * Checks the path that a user gives for an unpacked extension. It has to be absolute and readable,
 * a folder with a manifest file in it, and neither inside the extension store nor around it. The
 * answer is the resolved path, not the canonical one.
 */
import { mkdir, stat } from 'node:fs/promises';
import { isAbsolute, join, resolve } from 'node:path';
import { canonicalPath, isInside } from '../../base/contained-path.ts';
import { MANIFEST_FILE } from '../copy/manifest.ts';
import { extensionStoreRoot } from '../copy/store-layout.ts';

/** The folder that the user names for an unpacked extension. Throws a sentence for one that holds none. */
export async function resolveExtensionFolder(configRoot: string, rawPath: string): Promise<string> {
  const text = rawPath.trim();
  if (!isAbsolute(text)) throw new Error('An extension folder has to be given as an absolute path');
  const path = resolve(text);
  const found = await stat(path).catch((cause: unknown) => {
    throw new Error('That folder could not be read', { cause });
  });
  if (!found.isDirectory()) throw new Error('That is not a folder');
  const store = extensionStoreRoot(configRoot);
  // Before the first install there may be no store yet, and the next line asks for its canonical
  // path.
  await mkdir(store, { recursive: true });
  // Canonical paths are compared, so that a symbolic link cannot hide that both places are the
  // same.
  const [real, realStore] = await Promise.all([canonicalPath(path), canonicalPath(store)]);
  // Copied into itself, it would never end.
  if (isInside(realStore, real)) throw new Error("That folder is inside the app's own extension store");
  if (isInside(real, realStore)) throw new Error("That folder holds the app's own extension store");
  const manifest = await stat(join(path, MANIFEST_FILE)).catch(() => undefined);
  if (!manifest?.isFile()) throw new Error('That folder is not an extension: it has no manifest.json');
  return path;
}
