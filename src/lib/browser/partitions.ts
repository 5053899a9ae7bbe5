import type { BrowserJar } from '../types/browser/browser.ts';
import { GLOBAL_BROWSER_PROJECT_ID } from '../types/thread.ts';

export const BOX_ID_PATTERN = /^box:[A-Za-z0-9][\w-]{0,63}$/;
export const GROUP_ID_PATTERN = /^group:[\w:-]{1,240}$/;
export const PARTITION_PATTERN = /^(project|box)-[A-Za-z0-9][\w.-]*$/;
/** Stands for the global browser's own jar. */
export const DEFAULT_BOX_ID = 'box:default';

/** Names a jar's session and its folder. A box is the same jar for every context that picks it. */
export function browserPartitionFor(projectId: string, boxId: string | null = null): string {
  const jar = browserJarFor(projectId, boxId);
  return jar.boxId === null ? `project-${jar.projectId}` : jar.boxId.replace(':', '-');
}

export const partitionOf = ({ projectId, boxId }: BrowserJar): string => browserPartitionFor(projectId, boxId);

/** The one owner under which a jar is listed: boxes belong to the global browser. */
export function browserJarFor(projectId: string, boxId: string | null): BrowserJar {
  if (boxId === null) return { projectId, boxId };
  return { projectId: GLOBAL_BROWSER_PROJECT_ID, boxId: boxId === DEFAULT_BOX_ID ? null : boxId };
}

export const boxIdFromPartition = (partition: string): string | null =>
  partition.startsWith('box-') ? partition.replace('-', ':') : null;

/** Names one conversation. */
export const browserContextKey = (projectId: string, threadId: string): string => `${projectId}:${threadId}`;
