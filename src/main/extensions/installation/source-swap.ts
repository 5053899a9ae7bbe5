import { mkdir, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { pathIsAccessible } from '../../base/stored-files.ts';
import { swapFolder } from '../../base/swap-folder.ts';
import { BROWSER_EXTENSION_SOURCE_DIR, extensionDirectory, PREVIOUS_SOURCE_DIR } from '../copy/store-layout.ts';

/**
 * Puts a finished copy in the place of an extension's former one, and keeps that until `commit` has settled. When
 * anything fails, the former copy is back.
 */
export async function swapExtensionSource(
  configRoot: string,
  extensionId: string,
  finished: string,
  commit: () => Promise<void>,
): Promise<void> {
  const folder = extensionDirectory(configRoot, extensionId);
  const source = join(folder, BROWSER_EXTENSION_SOURCE_DIR);
  const previous = join(folder, PREVIOUS_SOURCE_DIR);
  await restoreInterruptedSource(configRoot, extensionId);
  await mkdir(folder, { recursive: true });
  const hadOne = await swapFolder(finished, source, previous);
  try {
    await commit();
  } catch (error) {
    await rm(source, { recursive: true, force: true });
    if (hadOne) await rename(previous, source);
    throw error;
  }
  await rm(previous, { recursive: true, force: true }).catch(() => {});
}

/** Mends a swap that a stopped process left half done: the newest whole copy stays. */
export async function restoreInterruptedSource(configRoot: string, extensionId: string): Promise<void> {
  const folder = extensionDirectory(configRoot, extensionId);
  const source = join(folder, BROWSER_EXTENSION_SOURCE_DIR);
  const previous = join(folder, PREVIOUS_SOURCE_DIR);
  if (!(await pathIsAccessible(previous))) return;
  if (await pathIsAccessible(source)) await rm(previous, { recursive: true, force: true });
  else await rename(previous, source);
}
