/*
 * Moves a finished page download to the place picked in a save dialog, then removes the source
 * file whether the save succeeds, is cancelled or fails.
 */
import { readFile, rm } from 'node:fs/promises';
import type { AppWindow, Dialogs } from '../../shell/index.ts';
import type { BlobDownload } from '../../shell/page-contents.ts';
import { replaceFile } from '../base/replace-file.ts';

/** Asks where a file that the window made should go. */
export async function saveBlobDownload(
  dialogs: Pick<Dialogs, 'showSave'>,
  parent: AppWindow,
  { name, file }: BlobDownload,
): Promise<void> {
  if (file === null) throw new Error('The browser could not write it down. The disk may be full.');
  try {
    const target = await dialogs.showSave({ title: 'Save file', defaultPath: name, parent });
    if (target) await replaceFile(target, await readFile(file));
  } finally {
    // `force` keeps a file that is already gone from raising an error here.
    await rm(file, { force: true });
  }
}
