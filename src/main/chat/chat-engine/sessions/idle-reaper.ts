/*
 * Releases what harnesses hold for projects that have gone quiet, on a timer that runs only while
 * there is something to watch. A pass first notes which sessions are in use, then releases what is
 * due, applies deferred restarts, sweeps orphaned processes and finally decides whether the timer
 * stays. The timer and the idle bookkeeping live in the engine's shared state.
 */
import { openCards } from '../cards/card-thread.ts';
import type { ChatEngine } from '../chat-engine.ts';
import { IDLE_PROJECT_GRACE_MS, IDLE_REAP_INTERVAL_MS } from '../engine-limits.ts';
import type { HarnessIdle } from '../engine-services.ts';
import { forget } from '../engine-state.ts';

type HarnessRelease = ReturnType<HarnessIdle['releaseDue']>[number];

/** Looks for idle harnesses once a minute, for as long as there is anything to look for. */
export function syncIdleReaper(host: ChatEngine): void {
  const { state } = host;
  if (!shouldReap(host)) return clearIdleReaper(host);
  // A running timer is kept, so frequent calls do not push the next pass back. With unref it does
  // not keep the process alive on its own.
  state.idleReaperTimer ??= setInterval(() => {
    reapIdleResources(host).catch((error: unknown) =>
      host.log.error('Releasing idle harness resources failed:', error),
    );
  }, IDLE_REAP_INTERVAL_MS).unref();
}

export function clearIdleReaper({ state }: ChatEngine): void {
  if (state.idleReaperTimer) clearInterval(state.idleReaperTimer);
  // Has to be null again, or the ??= above would never start another timer.
  state.idleReaperTimer = null;
}

function shouldReap({ sessionRegistry, state }: ChatEngine): boolean {
  if (sessionRegistry.size > 0 || state.harnessIdle.pending() > 0 || state.deferredHarnessRestarts.size > 0)
    return true;
  try {
    // Another instance that dies leaves its harnesses to this one.
    return state.instances.hasOtherLiveInstance();
  } catch {
    // When it cannot be told whether another instance lives, looking goes on.
    return true;
  }
}

/** Frees what harnesses hold for projects where they have been idle. Conversations stay in the harnesses' own stores. */
export async function reapIdleResources(host: ChatEngine): Promise<void> {
  const { state, units } = host;
  // Must come before releaseDue, or a project that is at work right now could be judged by old
  // activity and released.
  noteActivity(host);
  for (const release of state.harnessIdle.releaseDue(Date.now(), IDLE_PROJECT_GRACE_MS))
    await releaseHarness(host, release);
  units['providers-harness'].applyDeferredHarnessRestarts();
  await units.processes.sweepOrphanedProcesses();
  // Once the pass has left nothing to look for, this stops the timer.
  syncIdleReaper(host);
}

function noteActivity(host: ChatEngine): void {
  const { sessionRegistry, state, units } = host;
  const { harnessIdle: idle } = state;
  // Gathered once for the whole pass rather than for each session.
  const awaited = sessionsSomebodyWaitsFor(host);
  const isAtWork = (sessionId: string) =>
    ['working', 'waiting'].includes(host.sessionStatuses.get(sessionId)?.state ?? '');
  for (const { sessionId, projectId, driverId, projectPath } of sessionRegistry.values()) {
    // Noted for idle sessions too, since a release needs the paths it has to free.
    idle.notePath(projectId, driverId, projectPath);
    if (isAtWork(sessionId) || awaited.has(sessionId) || units.utilities?.turnGatewayId(sessionId) !== undefined)
      idle.markActive(projectId, driverId);
  }
  for (const [sessionId, { projectId, parentSessionId }] of state.childSessions) {
    // A working child session keeps its parent's harness active, even if the parent itself is
    // quiet.
    if (isAtWork(sessionId)) idle.markActive(projectId, sessionRegistry.get(parentSessionId)?.driverId);
  }
}

function sessionsSomebodyWaitsFor(host: ChatEngine): Set<string> {
  // A card counts for both the session it belongs to and the one that asked, so neither loses its
  // harness while the user thinks.
  return new Set([
    ...openCards(host).flatMap(({ sessionId, askedBy }) => [sessionId, askedBy]),
    ...host.state.completionWaiters.keys(),
  ]);
}

async function releaseHarness(host: ChatEngine, { projectId, driverId, paths }: HarnessRelease): Promise<void> {
  const { sessionRegistry, sessionStatuses, handledIdleSessions, state, units, log } = host;
  log.info('Releasing idle harness resources to free memory', { projectId, driverId, projectPaths: paths });
  for (const path of paths) {
    for (const driver of units['providers-harness'].harnessDrivers(driverId)) {
      // Inside both loops, so a driver that fails does not keep the others or the remaining paths
      // from being released.
      try {
        await driver.releaseProjectResources?.(path);
      } catch (error) {
        log.error('Idle harness resource release failed:', error);
      }
    }
  }
  for (const record of sessionRegistry.values()) {
    // Both must match: another harness in the same project may still be busy.
    if (record.projectId !== projectId || record.driverId !== driverId) continue;
    for (const kept of [sessionStatuses, handledIdleSessions]) kept.delete(record.sessionId);
    // Only the status, the idle mark and the messages go; the record stays registered, so the
    // session can still be found.
    forget(state, record.sessionId, 'messages');
  }
}
