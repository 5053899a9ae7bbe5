import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { boxIdFromPartition, browserPartitionFor, PARTITION_PATTERN } from '../../../lib/browser/partitions.ts';
import { GLOBAL_BROWSER_PROJECT_ID } from '../../../lib/types/thread.ts';
import { Logger } from '../../base/logger.ts';

const MAX_REMOVED_PER_SWEEP = 50;

/** A jar's folder. */
export interface BrowserProfile {
  readonly partition: string;
  readonly path: string;
}

export async function listBrowserProfiles(folder: string): Promise<BrowserProfile[]> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  return entries
    .filter((entry) => entry.isDirectory() && PARTITION_PATTERN.test(entry.name))
    .map(({ name }) => ({ partition: name, path: join(folder, name) }));
}

/** Answers those that are gone. */
export async function removeBrowserProfiles(profiles: readonly BrowserProfile[]): Promise<BrowserProfile[]> {
  const removed: BrowserProfile[] = [];
  for (const profile of profiles) {
    await rm(profile.path, { recursive: true, force: true, maxRetries: 5 }).then(
      () => removed.push(profile),
      (error: unknown) => Logger.error(`Browser profile "${profile.partition}" could not be removed:`, error),
    );
  }
  return removed;
}

export interface ProfileClaims {
  readonly instances: { hasOtherLiveInstance(): boolean };
  projectIds(): Promise<readonly string[]>;
  /** Null where there is no list of boxes to ask: then no box's folder goes. */
  boxIds(): Promise<ReadonlySet<string> | null>;
}

/** Removes the folders that no project and no box owns, and answers how many. */
export async function sweepUnclaimedBrowserProfiles(folder: string, claims: ProfileClaims): Promise<number> {
  // Another instance may have projects that this one has not heard of.
  if (claims.instances.hasOtherLiveInstance()) return 0;
  // Listed first, so that a jar made meanwhile is not among them.
  const profiles = await listBrowserProfiles(folder);
  if (profiles.length === 0) return 0;
  const projects = new Set(
    [GLOBAL_BROWSER_PROJECT_ID, ...(await claims.projectIds())].map((id) => browserPartitionFor(id)),
  );
  const boxes = await claims.boxIds();
  const unclaimed = profiles.filter(({ partition }) => {
    const boxId = boxIdFromPartition(partition);
    return boxId === null ? !projects.has(partition) : boxes !== null && !boxes.has(boxId);
  });
  const removed = await removeBrowserProfiles(unclaimed.slice(0, MAX_REMOVED_PER_SWEEP));
  if (removed.length > 0) Logger.info('Reclaimed browser profiles no project owns', removed);
  return removed.length;
}
