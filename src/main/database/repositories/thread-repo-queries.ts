import { DONE_THREAD_STATUSES, NOTIFIABLE_STATUSES, UNDER_WAY_STATUSES } from '../../../lib/workspace/thread-status.ts';
import type { SqlValue, Statement } from '../../../lib/types/database.ts';
import { DEFAULT_SCOPE_BUCKET_ID } from '../../../lib/types/scope.ts';
import { GLOBAL_BROWSER_PROJECT_ID, HIDDEN_CONTAINER_PROJECT_IDS } from '../../../lib/types/thread.ts';
import type { ThreadStatus } from '../../../lib/types/thread.ts';
import { unarchivedSubtreeSql, unarchivedThreadSql } from './history-repo.ts';

export interface ThreadListOptions {
  /** Archived threads are left out unless this is exactly true. */
  includeArchived?: boolean;
  limit?: number;
  /** Counts only together with `limit`. */
  offset?: number;
  /** Leaves out every thread to which this does not apply. */
  among?: Query | undefined;
  /** Newest activity first; absent, pinned threads lead and a dragged thread keeps its place. */
  order?: 'activity';
}

type Query = Required<Statement>;

const ACTIVITY_ORDER = 'last_activity DESC, id';
const LIST_ORDER = 'pinned DESC, pinned_at DESC, coalesce(sort_order, last_activity) DESC, id';
const RECENT_ORDER = 'pinned DESC, pinned_at DESC, last_activity DESC, id';

/** Threads a person sees as their own: no worker, no auditor, nothing another thread drives. */
const USER_FACING =
  "assignment_role IS NOT 'worker' AND achievement_role IS NOT 'auditor' AND coordinator_thread_id IS NULL";

const placeholders = (values: readonly unknown[]) => values.map(() => '?').join(', ');

/** Filters that the plain lists are made of. */
export const ONE_PROJECT = (projectId: string): Query => ({
  sql: 'project_id = ? AND project_id <> ?',
  params: [projectId, GLOBAL_BROWSER_PROJECT_ID],
});
export const ALL_LISTED: Query = { sql: 'project_id <> ?', params: [GLOBAL_BROWSER_PROJECT_ID] };
export const REAL_PROJECTS: Query = {
  sql: `project_id NOT IN (${placeholders(HIDDEN_CONTAINER_PROJECT_IDS)})`,
  params: [...HIDDEN_CONTAINER_PROJECT_IDS],
};

/**
 * Narrow lists, for whoever looks for a few threads among all: the whole of a long history is too much to read for that.
 * Where only the record tells for sure, these let a few threads too many pass.
 */
export const HAS_STATUS = (status: ThreadStatus): Query => ({ sql: 'status = ?', params: [status] });
export const IS_UNREAD_NEWS: Query = {
  sql: `read = 0 AND status IN (${placeholders([...NOTIFIABLE_STATUSES])})`,
  params: [...NOTIFIABLE_STATUSES],
};
export const HAS_WAITING_MESSAGES: Query = {
  sql: "id IN (SELECT thread_id FROM agent_messages WHERE unread IS NOT NULL AND unread <> 'stopped')",
  params: [],
};
export const HAS_CHOSEN_STAGES: Query = {
  sql: "id IN (SELECT thread_id FROM engineering_lifecycle WHERE selection <> 'none')",
  params: [],
};
export const DRIVES_WORKFLOW: Query = {
  sql: `audit_state = 'running' OR instr(settings, '"loopMode":true') > 0
    OR id IN (SELECT coordinator_thread_id FROM assignment_workflow)`,
  params: [],
};
/** Its work may go on while it rests. */
export const HAS_WORK_LEFT: Query = {
  sql: `waits_for IS NOT NULL OR id IN (SELECT coordinator_thread_id FROM threads WHERE status IN (${placeholders(UNDER_WAY_STATUSES)}))`,
  params: [...UNDER_WAY_STATUSES],
};
export const USES_ACCOUNT = (accountId: string): Query => ({
  sql: 'session_account_id = ? OR instr(settings, ?) > 0',
  params: [accountId, JSON.stringify(accountId)],
});

export function threadListQuery(
  filter: Query,
  { includeArchived, among, limit, offset, order }: ThreadListOptions,
): Query {
  const params = [...filter.params, ...(among?.params ?? [])];
  const where = [filter.sql, among && `(${among.sql})`, includeArchived !== true && unarchivedThreadSql()]
    .filter(Boolean)
    .join(' AND ');
  const sql = `SELECT * FROM threads WHERE ${where} ORDER BY ${order === 'activity' ? ACTIVITY_ORDER : LIST_ORDER}`;
  if (limit === undefined) return { sql, params };
  return { sql: `${sql} LIMIT ? OFFSET ?`, params: [...params, wholeCount(limit), wholeCount(offset ?? 0)] };
}

/** Whatever a threads view sorts above the finished rows, however far back it lies. */
export function alwaysVisibleQuery(scopedBucketIds: Iterable<string>): Query {
  const scopeIds = [...scopedBucketIds];
  const inScope =
    scopeIds.length > 0
      ? ` OR coalesce(scope_bucket_id, '${DEFAULT_SCOPE_BUCKET_ID}') IN (${placeholders(scopeIds)})`
      : '';
  return {
    sql: `SELECT * FROM threads WHERE ${unarchivedThreadSql()} AND ${REAL_PROJECTS.sql}
      AND (pinned = 1 OR status NOT IN (${placeholders(DONE_THREAD_STATUSES)})${inScope})
      ORDER BY ${ACTIVITY_ORDER}`,
    params: [...REAL_PROJECTS.params, ...DONE_THREAD_STATUSES, ...scopeIds],
  };
}

/** What may call for the user or is at work, besides what its status tells. */
const HAS_NEWS = "(read = 0 OR drafting = 1 OR pinned = 1 OR status = 'awaiting_approval' OR waits_for IS NOT NULL)";

/**
 * So many of the newest threads of each project, the newest of all, and what waits for the user whatever its age.
 * Threads are numbered by narrow rows, and only those of the projects named: a window waits for this with its first picture.
 */
export function recentPerProjectQuery(quotas: Record<string, number>, newest: number): Query {
  const listed = `${unarchivedThreadSql()} AND project_id <> '${GLOBAL_BROWSER_PROJECT_ID}' AND (pinned = 1 OR (${USER_FACING}))`;
  return {
    sql: `WITH quotas AS MATERIALIZED (SELECT key, value FROM json_each(?)),
      placed AS (
        SELECT id, project_id, row_number() OVER (PARTITION BY project_id ORDER BY ${RECENT_ORDER}) AS place
        FROM threads WHERE project_id IN (SELECT key FROM quotas) AND ${listed}
      ),
      newest AS (SELECT id FROM threads WHERE ${listed} ORDER BY ${ACTIVITY_ORDER} LIMIT ?)
      SELECT * FROM threads WHERE id IN (
        SELECT id FROM placed WHERE place <= (SELECT value FROM quotas WHERE key = project_id)
        UNION SELECT id FROM newest
        UNION SELECT id FROM threads WHERE ${HAS_NEWS} AND ${listed}
      )
      ORDER BY ${RECENT_ORDER}`,
    params: [JSON.stringify(quotas), newest],
  };
}

export const DRAFTING_THREADS_SQL = `SELECT * FROM threads
  WHERE drafting = 1 AND ${unarchivedThreadSql()} AND ${USER_FACING} ORDER BY ${ACTIVITY_ORDER}`;

export const CAPACITY_CANDIDATES_SQL = `SELECT id, pinned, status, waits_for, last_activity, scope_bucket_id, assignment_role, achievement_role,
    assistant_id, assistant_task_id, scheduled, drafting
  FROM threads
  WHERE project_id = ? AND ${unarchivedThreadSql()} AND ${USER_FACING}
  ORDER BY last_activity, id`;

/** A run of an assistant's task, in which nobody said more than the task itself. Deleting a thread deletes what is archived below it. */
export const UNTOUCHED_RUN_SQL = `SELECT 1 FROM threads
  WHERE id = ? AND assistant_task_id IS NOT NULL AND ${unarchivedSubtreeSql()}
    AND (SELECT count(*) FROM agent_messages WHERE thread_id = threads.id AND role = 'user' AND visibility = 'conversation') < 2`;

/** Takes the thread ids as one JSON list, which no bound on parameters can cut. */
export const USED_HARNESSES_SQL = `SELECT thread_id, harness_id FROM harness_usage
  WHERE thread_id IN (SELECT value FROM json_each(?))
  GROUP BY thread_id, harness_id ORDER BY max(last_used_at) DESC`;

export function uniqueIds(ids: readonly string[]): SqlValue {
  return JSON.stringify([...new Set(ids.filter((id) => id.trim() !== ''))]);
}

function wholeCount(value: number): number {
  return Math.max(0, Math.floor(value) || 0);
}
