import { DEFAULT_SCOPE_BUCKET_ID } from '../types/scope.ts';
import { ASSISTANT_SPACE_ID, type Thread } from '../types/thread.ts';
import { usesThreadWorkspaceMount } from './thread-roles.ts';

type Placed = Pick<Thread, 'projectId' | 'scopeBucketId' | 'boundScope'>;

/** The checkout a thread works in; null for one that works in a folder of the app's own. */
export function resolveThreadBoundScope(
  thread: Placed | null | undefined,
): { projectId: string; scopeBucketId: string } | null {
  if (!thread) return null;
  const { projectId, scopeBucketId = DEFAULT_SCOPE_BUCKET_ID, boundScope } = thread;
  if (!usesThreadWorkspaceMount(projectId)) return { projectId, scopeBucketId };
  return boundScope && isBoundAssistantTask(thread)
    ? { projectId: boundScope.projectId, scopeBucketId: boundScope.scopeBucketId }
    : null;
}

/** An assistant's task that works in a project's checkout. */
function isBoundAssistantTask({ projectId, boundScope }: Placed): boolean {
  return projectId === ASSISTANT_SPACE_ID && boundScope !== undefined;
}
