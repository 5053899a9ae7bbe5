import { expect, test } from 'vitest';
import { testDatabase } from '../database/test-database.ts';
import { computeAttention, countWorkingThreads, hasUpcomingWork, residencyReason } from './background-work.ts';
import { createBootstrapState } from './boot-state.ts';

const MINUTE = 60_000;
const HOUR = 60 * MINUTE;

async function database(threads: Record<string, string | number>[] = []) {
  const opened = await testDatabase();
  opened.run(
    "INSERT INTO projects (id, name, path, created_at, updated_at) VALUES ('p', 'P', '/p', 1, 1), ('away', 'A', '/a', 1, 1)",
  );
  // Archives the project and not its threads, so a case can tell the two apart.
  opened.run("INSERT INTO archives (kind, entity_id, archived_at) VALUES ('project', 'away', 1)");
  for (const thread of threads) {
    // The case's own values are spread last and override these defaults. Keys go into the SQL as
    // column names, so each must be a real column.
    const columns = {
      project_id: 'p',
      title: 'T',
      provider_id: 'x',
      created_at: 1,
      updated_at: 1,
      last_activity: 1,
      ...thread,
    };
    opened.run(
      `INSERT INTO threads (${Object.keys(columns).join(', ')}) VALUES (${Object.keys(columns)
        .map(() => '?')
        .join(', ')})`,
      ...Object.values(columns),
    );
  }
  return opened;
}

const NOTHING = { now: () => [] };
/**
 * The due time is computed when asked, slightly after the code under test took its own `now`. A
 * delay equal to the lead could therefore land just outside it, which is why the two-minute case
 * uses 119_000.
 */
const inMs = (ms: number) => ({ nextDueAt: () => Date.now() + ms, cancelThread: async () => {} });
const assistant = (ms: number, missed: unknown[] = [], armed = false) => ({
  ...inMs(ms),
  listMissedRuns: () => missed,
  hasTaskOnTheClock: () => armed,
});

// The last two values are the reason to stay and whether work is upcoming. They part for the
// follow-up in 90 seconds: residency measures it against the two-minute lead, the tooltip against
// a fixed minute.
test.each([
  ['nothing', {}, null, false],
  ['an update', { quitForUpdate: true }, 'update-pending', false],
  [
    'a retry in five hours',
    { retryScheduler: { hasPendingRetryBefore: (deadline: number) => Date.now() + 5 * HOUR < deadline } },
    'retry-pending',
    true,
  ],
  [
    'a retry in seven hours',
    { retryScheduler: { hasPendingRetryBefore: (deadline: number) => Date.now() + 7 * HOUR < deadline } },
    null,
    false,
  ],
  ['a missed run', { assistantScheduler: assistant(9 * HOUR, [1]) }, 'run-due', true],
  ['a run in two minutes', { assistantScheduler: assistant(119_000) }, 'run-due', true],
  ['a run tomorrow', { assistantScheduler: assistant(24 * HOUR, [], true) }, 'schedule-armed', false],
  ['a heartbeat', { heartbeatScheduler: { hasHeartbeatOnTheClock: () => true } }, 'heartbeat-armed', false],
  ['a follow-up in 90 seconds', { followUpService: inMs(90_000) }, 'run-due', false],
  ['a follow-up tomorrow', { followUpService: inMs(24 * HOUR) }, 'schedule-armed', false],
  [
    'a scheduler that fails',
    {
      heartbeatScheduler: {
        // Only the residency check asks for heartbeats, so only its answer changes; the other
        // stays false because nothing is planned.
        hasHeartbeatOnTheClock: () => {
          throw new Error('closed');
        },
      },
    },
    'unreadable',
    false,
  ],
])('%s', (_name, services, reason, upcoming) => {
  const state = Object.assign(createBootstrapState(), { backgroundLifecycle: { wakeLeadMs: 2 * MINUTE } }, services);
  expect([residencyReason(state, NOTHING), hasUpcomingWork(state, NOTHING)]).toEqual([reason, upcoming]);
});

test('threads at work are counted', async () => {
  using opened = await database([
    { id: 'a', status: 'executing' },
    { id: 'b', status: 'planning' },
    { id: 'c', status: 'executing', archived: 1 },
    { id: 'd', status: 'completed' },
  ]);
  // Counts `a` and `b`; `c` is busy but archived, `d` is finished.
  expect(await countWorkingThreads(opened)).toBe(2);
  await opened.close();
  expect([await countWorkingThreads(opened), await computeAttention(opened)]).toEqual([0, false]);
});

/**
 * Its status alone would call for attention, so the coordinator's row `c` decides the outcome of
 * each case using it.
 */
const helper = { id: 'w', status: 'working-paused', assignment_role: 'worker', coordinator_thread_id: 'c' };
test.each([
  ['an answer is awaited', [{ id: 'a', status: 'awaiting_approval', read: 1 }], true],
  ['a failure nobody has seen', [{ id: 'a', status: 'failed', read: 0 }], true],
  ['a failure that was read', [{ id: 'a', status: 'failed', read: 1 }], false],
  ['a failure in an archived project', [{ id: 'a', status: 'failed', read: 0, project_id: 'away' }], false],
  ['an archived problem', [{ id: 'a', status: 'working-paused', archived: 1 }], false],
  [
    'a paused helper of a run that goes on',
    [{ id: 'c', status: 'executing', assignment_role: 'coordinator' }, helper],
    true,
  ],
  [
    'a paused helper of a run that waits for it',
    [{ id: 'c', status: 'completed', waits_for: 'agents', assignment_role: 'coordinator' }, helper],
    true,
  ],
  [
    'a paused helper of a run that is over',
    [{ id: 'c', status: 'completed', assignment_role: 'coordinator' }, helper],
    false,
  ],
  ['a helper without a coordinator', [{ id: 'a', status: 'working-paused', assignment_id: 'x' }], false],
])('attention: %s', async (_name, threads, attention) => {
  using opened = await database(threads);
  expect(await computeAttention(opened)).toBe(attention);
});
