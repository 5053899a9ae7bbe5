import { DEFAULT_SCOPE_BUCKET_ID } from '../../lib/types/scope.ts';
import type { Thread } from '../../lib/types/thread.ts';
import { parseRemoteScopeKey, remoteScopeKey } from '../../lib/vantles/remote-scope-key.ts';
import { isRemoteVantleId } from '../../lib/vantles/vantle.ts';
import { resolveThreadBoundScope } from '../../lib/workspace/bound-scope.ts';

/** A folder that threads work in, as the channels of files name it. */
export interface FilePlace {
  projectId: string;
  scopeBucketId?: string;
  /** Only for a thread with a folder of its own. */
  threadId?: string;
}

/** The arguments that close most calls about files. */
export const restOf = ({ scopeBucketId, threadId }: FilePlace): [scopeBucketId?: string, threadId?: string] => [
  scopeBucketId,
  threadId,
];

export function placeOfThread(thread: Thread): FilePlace {
  const vantleId = thread.settings?.vantleId;
  if (isRemoteVantleId(vantleId))
    return { projectId: thread.projectId, scopeBucketId: remoteScopeKey(vantleId, thread.id) };
  const checkout = resolveThreadBoundScope(thread);
  if (!checkout) return { projectId: thread.projectId, threadId: thread.id };
  const { projectId, scopeBucketId } = checkout;
  return { projectId, ...(scopeBucketId !== DEFAULT_SCOPE_BUCKET_ID && { scopeBucketId }) };
}

/** As the addresses of files name it: they know a checkout on another machine by its thread. */
export function addressedPlace(place: FilePlace): FilePlace {
  const remote = parseRemoteScopeKey(place.scopeBucketId);
  return remote ? { projectId: place.projectId, threadId: remote.threadId } : place;
}

export const keyOfPlace = ({ projectId, scopeBucketId = DEFAULT_SCOPE_BUCKET_ID, threadId = '' }: FilePlace): string =>
  [projectId, scopeBucketId, threadId].join(' ');
