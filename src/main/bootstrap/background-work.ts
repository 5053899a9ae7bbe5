/*
 * Decides whether a process without a window has a reason to stay, and supplies the attention flag
 * and the working count shown on the tray. The residency and upcoming-work checks read schedulers
 * and running work synchronously, while the two thread queries go through the database worker.
 * Failures are caught here, each with its own fallback: residency then answers with a reason to
 * stay, the others with false or zero.
 */
import { BUSY_THREAD_STATUSES, SETTLED_THREAD_STATUSES } from '../../lib/workspace/thread-status.ts';
import type { Database } from '../database/database.ts';
import { readRows } from '../database/read-rows.ts';
import { unarchivedThreadSql } from '../database/repositories/history-repo.ts';
import { Logger } from '../base/logger.ts';
import { outlastsWindow } from '../../lib/workspace/work-words.ts';
import type { WorkSchedulers } from '../core/work-schedulers.ts';
import type { WorkUnderWay } from '../system/work-under-way.ts';
import type { BootstrapState } from './boot-state.ts';

/**
 * A retry planned further ahead does not hold the process: one in five hours does, one in seven
 * does not.
 */
const RETRY_HORIZON_MS = 6 * 3_600_000;
const MIN_WAKE_LEAD_MS = 60_000;

/**
 * Callers stay on any value but null, `unreadable` included; the particular reason only changes
 * wording and logs.
 */
export type ResidencyReason =
  | 'update-pending'
  | 'thread-running'
  | 'work-running'
  | 'handoff-pending'
  | 'retry-pending'
  | 'run-due'
  | 'schedule-armed'
  | 'heartbeat-armed'
  | 'unreadable';

type WorkState = WorkSchedulers &
  Pick<BootstrapState, 'quitForUpdate'> & {
    backgroundLifecycle: { readonly wakeLeadMs: number } | null;
  };
type Work = Pick<WorkUnderWay, 'now'>;

/**
 * Why a process without a window must stay alive; null when it has nothing to preserve. Answered at once: it decides
 * whether a run may be cut short, so it must not lag behind one that has just begun.
 */
export function residencyReason(state: WorkState, work: Work): ResidencyReason | null {
  try {
    return findReason(state, work, Date.now());
  } catch (error) {
    Logger.error('Background residency check failed', error);
    // Null would let the process quit, and a failed check does not prove that nothing would be
    // lost.
    return 'unreadable';
  }
}

/** Whether work runs or falls due soon; it only words the tray's tooltip. */
export function hasUpcomingWork(state: WorkState, work: Work): boolean {
  const { assistantScheduler, followUpService, retryScheduler } = state;
  const now = Date.now();
  try {
    // A missing scheduler counts as nothing planned. Tasks that are merely armed are left out: a
    // run due tomorrow keeps the process alive but gives false here.
    return (
      (assistantScheduler?.listMissedRuns().length ?? 0) > 0 ||
      isWithin(assistantScheduler?.nextDueAt(now), now, wakeLead(state)) ||
      isWithin(followUpService?.nextDueAt(), now, MIN_WAKE_LEAD_MS) ||
      (retryScheduler?.hasPendingRetryBefore(now + RETRY_HORIZON_MS) ?? false) ||
      work.now().some(({ kind }) => kind === 'agent')
    );
  } catch (error) {
    Logger.error('Upcoming-work check failed', error);
    return false;
  }
}

/** Whether a thread holds a problem that the user has not answered and can open. */
export async function computeAttention(database: Database): Promise<boolean> {
  if (!database.isOpen()) return false;
  try {
    // `read` matters only for failures; a paused thread or an awaited approval counts even once
    // read. One row is enough to answer.
    const calling = `SELECT 1 FROM threads t WHERE ${unarchivedThreadSql('t')} AND ${reachableThreadSql('t')}
      AND (t.status IN ('working-paused', 'awaiting_approval') OR (t.status = 'failed' AND t.read = 0)) LIMIT 1`;
    return (await readRows(database.queryViaWorker(calling), 'Threads')).length > 0;
  } catch (error) {
    Logger.error('Background attention check failed', error);
    return false;
  }
}

export async function countWorkingThreads(database: Database): Promise<number> {
  if (!database.isOpen()) return 0;
  try {
    // One placeholder per busy status keeps the list and the bound values equally long.
    const working = database.queryViaWorker<{ count: number }>(
      `SELECT count(*) AS count FROM threads WHERE archived = 0 AND status IN (${BUSY_THREAD_STATUSES.map(() => '?').join(', ')})`,
      [...BUSY_THREAD_STATUSES],
    );
    return (await readRows(working, 'Threads'))[0]?.count ?? 0;
  } catch (error) {
    Logger.error('Working-thread count failed', error);
    return 0;
  }
}

/** Leaves out what no list shows: a helper thread whose coordinator is done, or never was. */
function reachableThreadSql(alias: string): string {
  const settled = SETTLED_THREAD_STATUSES.map((status) => `'${status}'`).join(', ');
  // The first half admits threads that are not helpers, coordinators among them; the second admits
  // a helper whose unarchived coordinator is unsettled or still waits for something. `IS TRUE`
  // matters for ordinary threads: their empty role columns make the comparisons NULL, and without
  // it the whole condition would be NULL and drop them.
  return `(NOT (coalesce(${alias}.assignment_role, '') <> 'coordinator' AND coalesce(${alias}.achievement_role, '') <> 'coordinator'
      AND (${alias}.achievement_role = 'auditor' OR ${alias}.assignment_role = 'worker'
        OR ${alias}.assignment_id IS NOT NULL OR ${alias}.coordinator_thread_id IS NOT NULL) IS TRUE)
    OR EXISTS (SELECT 1 FROM threads coordinator WHERE coordinator.id = ${alias}.coordinator_thread_id
      AND coordinator.archived = 0 AND (coordinator.status NOT IN (${settled}) OR coordinator.waits_for IS NOT NULL)))`;
}

function findReason(state: WorkState, work: Work, now: number): ResidencyReason | null {
  const { assistantScheduler, followUpService } = state;
  // The first match wins, so the order decides which reason is reported when several hold.
  if (state.quitForUpdate) return 'update-pending';
  const lasting = work.now().filter(outlastsWindow);
  if (lasting.length > 0) return lasting.some(({ kind }) => kind === 'agent') ? 'thread-running' : 'work-running';
  if (state.handoffBus?.hasPendingHandoff()) return 'handoff-pending';
  if (state.retryScheduler?.hasPendingRetryBefore(now + RETRY_HORIZON_MS)) return 'retry-pending';
  if (assistantScheduler) {
    if (
      assistantScheduler.listMissedRuns().length > 0 ||
      isWithin(assistantScheduler.nextDueAt(now), now, wakeLead(state))
    )
      return 'run-due';
    // Reached only when no run is missed or due within the lead, so a distant task still keeps the
    // process.
    if (assistantScheduler.hasTaskOnTheClock()) return 'schedule-armed';
  }
  if (state.heartbeatScheduler?.hasHeartbeatOnTheClock()) return 'heartbeat-armed';
  const followUpDue = followUpService?.nextDueAt();
  // Covers both a missing service and one with nothing planned.
  if (followUpDue == null) return null;
  return isWithin(followUpDue, now, wakeLead(state)) ? 'run-due' : 'schedule-armed';
}

/** How far ahead a planned run counts as due. */
function wakeLead({ backgroundLifecycle }: WorkState): number {
  // A configured lead of 0 still gives 60_000; one of 120_000 is used as it is.
  return Math.max(backgroundLifecycle?.wakeLeadMs ?? 0, MIN_WAKE_LEAD_MS);
}

function isWithin(dueAt: number | null | undefined, now: number, leadMs: number): boolean {
  // An overdue time gives a negative difference and counts as due. With 90_000 to go, a lead of
  // 120_000 says yes and one of 60_000 no.
  return dueAt != null && dueAt - now <= leadMs;
}
