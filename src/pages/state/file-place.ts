import { DEFAULT_SCOPE_BUCKET_ID } from '../../lib/types/scope.ts';
import type { Thread } from '../../lib/types/thread.ts';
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
  const checkout = resolveThreadBoundScope(thread);
  if (!checkout) return { projectId: thread.projectId, threadId: thread.id };
  const { projectId, scopeBucketId } = checkout;
  return { projectId, ...(scopeBucketId !== DEFAULT_SCOPE_BUCKET_ID && { scopeBucketId }) };
}

export const keyOfPlace = ({ projectId, scopeBucketId = DEFAULT_SCOPE_BUCKET_ID, threadId = '' }: FilePlace): string =>
  [projectId, scopeBucketId, threadId].join(' ');
