/*
 * Warns, before a project or a scope is deleted, which assistant tasks are bound to it, and
 * renders nothing when there are none.
 */
import type { ScopeTarget } from '../../lib/types/scope.ts';
import { someOf } from '../scopes/scope-facts.ts';
import { useStore } from '../state/store.ts';
import { useWorkspace } from '../state/workspace.ts';
import { isTask } from './assistants.ts';

/** Names what assistants can't do any more once the project, or this scope of it, is deleted. */
export function TasksLosingPlace({ projectId, scopeBucketId }: Pick<ScopeTarget, 'projectId'> & Partial<ScopeTarget>) {
  const threads = useStore(useWorkspace().threads.all);
  // Without a scopeBucketId the thread's own id is compared with itself, so tasks in each scope of
  // the project match. With one, only tasks bound to that scope do.
  const tasks = [...threads.values()].filter(
    (thread) =>
      thread.boundScope?.projectId === projectId &&
      (scopeBucketId ?? thread.boundScope.scopeBucketId) === thread.boundScope.scopeBucketId &&
      isTask(thread),
  );
  if (tasks.length === 0) return null;
  return (
    <p className="why">
      <b>
        Assistants do this in it, and can’t until you choose another place: {someOf(tasks.map(({ title }) => title))}.
      </b>
    </p>
  );
}
