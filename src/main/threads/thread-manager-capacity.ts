import { taskIsRegular } from '../../lib/assistants/assistant.ts';
import { SETTLED_THREAD_STATUSES, UNDER_WAY_STATUSES } from '../../lib/workspace/thread-status.ts';
import { DEFAULT_SCOPE_BUCKET_ID, isManagedScopeRoot } from '../../lib/types/scope.ts';
import type { ScopeBoard, ThreadCapacity } from '../../lib/types/scope.ts';
import type { Statement } from '../../lib/types/database.ts';
import type { Thread } from '../../lib/types/thread.ts';
import type { ThreadCapacityCandidate } from '../database/repositories/thread-repo.ts';

export type { ThreadCapacityCandidate } from '../database/repositories/thread-repo.ts';

/** Every scope without a bucket of its own, the Default scope included, shares this one. */
export const REGULAR_BUCKET = '__regular_bucket__';

type Protectable = Pick<
  ThreadCapacityCandidate,
  'pinned' | 'status' | 'waitsFor' | 'assistantId' | 'assistantTaskId' | 'scheduled' | 'drafting'
> & {
  assignmentRole?: string;
  achievementRole?: string;
};

export class AllThreadsProtectedError extends Error {
  override readonly name = 'AllThreadsProtectedError';
  readonly projectId: string;
  readonly limit: number;
  readonly activeCount: number;

  constructor(projectId: string, limit: number, activeCount: number) {
    super(
      'The project has no room for one more thread: all that it has are pinned, at work, wait for something or hold a draft. Unpin, archive or delete one first, or allow more in its settings.',
    );
    this.projectId = projectId;
    this.limit = limit;
    this.activeCount = activeCount;
  }
}

/** The scopes whose threads have a bucket of their own: pinned ones and those in a worktree of the app's. */
export function scopedBucketIdsFromBoard(board: Pick<ScopeBoard, 'buckets'>): Set<string> {
  return new Set(
    board.buckets.filter((bucket) => bucket.pinned || isManagedScopeRoot(bucket.root)).map(({ id }) => id),
  );
}

export function bucketForThread(thread: { scopeBucketId?: string }, scoped: ReadonlySet<string>): string {
  const scopeId = thread.scopeBucketId ?? DEFAULT_SCOPE_BUCKET_ID;
  return scoped.has(scopeId) ? scopeId : REGULAR_BUCKET;
}

/** Nothing runs in such a thread, waits for its user or is tried again. Others may still work for it, which it waits for. */
const AT_REST: readonly string[] = ['created', ...SETTLED_THREAD_STATUSES];

/**
 * What is not at rest stays, and so does what the user pinned or is writing, and what an assistant does again and again:
 * its runs are threads of their own, so it may look idle for weeks.
 */
export function isProtectedFromAutomaticCleanup(thread: Protectable): boolean {
  return (
    thread.pinned ||
    thread.drafting === true ||
    !AT_REST.includes(thread.status) ||
    thread.waitsFor !== undefined ||
    thread.assignmentRole === 'coordinator' ||
    thread.achievementRole === 'coordinator' ||
    (Boolean(thread.assistantId) && !thread.assistantTaskId && taskIsRegular(thread))
  );
}

/** Archives a thread to make room, unless somebody works for it, or has begun to write or to work in it since it was chosen. */
export function putAwayStatements(id: string): Statement[] {
  return [
    {
      sql: `UPDATE threads SET archived = 1 WHERE id = ? AND pinned IS NOT 1 AND drafting IS NOT 1
        AND waits_for IS NULL AND status IN (SELECT value FROM json_each(?))
        AND NOT EXISTS (SELECT 1 FROM threads AS helper WHERE helper.coordinator_thread_id = threads.id
          AND helper.status IN (SELECT value FROM json_each(?)))`,
      params: [id, JSON.stringify(AT_REST), JSON.stringify(UNDER_WAY_STATUSES)],
    },
    {
      sql: `INSERT INTO archives (kind, entity_id, archived_at) SELECT 'thread', id, ? FROM threads
        WHERE id = ? AND archived = 1 ON CONFLICT (kind, entity_id) DO NOTHING`,
      params: [Date.now(), id],
    },
  ];
}

export function buildThreadCapacity(
  limit: number,
  active: readonly Thread[],
  scoped: ReadonlySet<string>,
): ThreadCapacity {
  const regular = active.filter((thread) => bucketForThread(thread, scoped) === REGULAR_BUCKET);
  const protectedCount = regular.filter(isProtectedFromAutomaticCleanup).length;
  return {
    limit,
    activeCount: regular.length,
    pinnedCount: regular.filter((thread) => thread.pinned).length,
    protectedCount,
    deletableCount: regular.length - protectedCount,
    pinnedScopeCount: active.length - regular.length,
  };
}
