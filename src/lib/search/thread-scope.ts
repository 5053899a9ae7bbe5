/*
 * Decides whether a thread passes the filters of a search. A filter left out excludes nothing,
 * except that without a family the global browser's threads stay out, even when their project is
 * named.
 */
import { DEFAULT_SCOPE_BUCKET_ID } from '../types/scope.ts';
import type { ThreadFamily, ThreadSearchOptions } from '../types/thread-search.ts';
import { ASSISTANT_SPACE_ID, GLOBAL_BROWSER_PROJECT_ID, INBOX_PROJECT_ID, type Thread } from '../types/thread.ts';

/** What the threads of a project count as; the global browser's belong to no family. */
export function projectGroupKind(projectId: string): ThreadFamily | 'browser' {
  if (projectId === INBOX_PROJECT_ID) return 'chats';
  if (projectId === ASSISTANT_SPACE_ID) return 'assistant';
  return projectId === GLOBAL_BROWSER_PROJECT_ID ? 'browser' : 'projects';
}

export function threadMatchesSearchScope(
  thread: Pick<Thread, 'projectId' | 'assistantId' | 'scopeBucketId'>,
  { family, projectId, assistantId, scopeBucketId }: ThreadSearchOptions,
): boolean {
  // A thread without a bucket counts as being in the default one.
  if (scopeBucketId && scopeBucketId !== (thread.scopeBucketId ?? DEFAULT_SCOPE_BUCKET_ID)) return false;
  if (assistantId && assistantId !== thread.assistantId) return false;
  const kind = projectGroupKind(thread.projectId);
  // Each of these families is a single project, so the kind settles it and projectId is not
  // consulted.
  if (family === 'chats' || family === 'assistant') return kind === family;
  return (family ? kind === family : kind !== 'browser') && (!projectId || projectId === thread.projectId);
}
