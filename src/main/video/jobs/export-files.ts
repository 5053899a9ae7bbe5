import { createHash } from 'node:crypto';
import { readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { slugOf } from '../../../lib/slug.ts';
import { processExists } from '../../base/process-exists.ts';
import type { AuthoredWorkPlacement } from '../../design/roots/work-places.ts';

const EXPORTS_FOLDER = '.tdl/work/video-exports';
/** Holds what an export is put together from. Behind it stands the process that makes the export. */
const WORK_PREFIX = '.export-';

/** Outside the composition, whose history and preview would else take every export in. Relative to its checkout. */
export function exportFolderOf({ relative }: AuthoredWorkPlacement): string {
  const digest = createHash('sha256').update(relative).digest('hex').slice(0, 8);
  return `${EXPORTS_FOLDER}/${exportNameOf(relative)}-${digest}`;
}

export function videoExportFile(placement: AuthoredWorkPlacement): string {
  return `${exportFolderOf(placement)}/${exportNameOf(placement.relative)}.mp4`;
}

export function workFolderName(jobId: string): string {
  return `${WORK_PREFIX}${process.pid}.${jobId}`;
}

/** When the export that is there was made. */
export async function exportMadeAt(placement: AuthoredWorkPlacement): Promise<number | null> {
  const info = await stat(join(placement.root.path, videoExportFile(placement))).catch(() => undefined);
  return info?.isFile() ? info.mtimeMs : null;
}

/** An app that was killed has left them. Each instance makes one export at a time, and this one may make none now. */
export async function removeAbandonedExports(folder: string, isIdle: () => boolean = () => true): Promise<void> {
  const names = await readdir(folder).catch(() => []);
  if (!isIdle()) return;
  const abandoned = names.filter((name) => name.startsWith(WORK_PREFIX) && !isMadeElsewhere(name));
  await Promise.all(abandoned.map((name) => rm(join(folder, name), { recursive: true, force: true })));
}

function isMadeElsewhere(name: string): boolean {
  const pid = Number(name.slice(WORK_PREFIX.length).split('.')[0]);
  return pid !== process.pid && processExists(pid);
}

function exportNameOf(directory: string): string {
  return slugOf(directory.split('/').at(-1) ?? '') || 'film';
}
