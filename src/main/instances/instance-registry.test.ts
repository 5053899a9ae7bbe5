/*
 * Runs real registries against a fresh temporary folder for each test. Two of them live in this
 * one process, the second under the pid of the parent process, so that a check for a living
 * process succeeds for both. They meet through their files alone, and the tests call beat() where
 * they cannot wait for the timer or the watch. Covered are membership and notices, ownership, and
 * how a silent instance is told from a dead one.
 */
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir, uptime } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { InstanceRegistry } from './instance-registry.ts';

// Keeps the real functions but lets one test replace uptime.
vi.mock('node:os', { spy: true });

/** A process that lives, in the part of another instance. */
const SIBLING = process.ppid;
let directory: string;
const running: InstanceRegistry[] = [];

beforeEach(() => {
  directory = mkdtempSync(join(tmpdir(), 'instances-'));
});
afterEach(() => {
  vi.useRealTimers();
  // Emptying the list while stopping leaves none for the next test.
  for (const registry of running.splice(0)) registry.stop();
  rmSync(directory, { recursive: true, force: true });
});

function instance(pid = process.pid, instanceKey = '/opt/app'): InstanceRegistry {
  const registry = new InstanceRegistry({ directory, pid, instanceKey });
  registry.start();
  running.push(registry);
  return registry;
}

test('instances see each other come and go, and tell each other once what changed', async () => {
  const own = instance();
  const [membership, threads, checkpoints] = [vi.fn(), vi.fn(), vi.fn()];
  own.onLiveInstanceSetChanged(membership);
  // Added first, so the calls to the next listener show that a throw does not hold them up.
  own.onThreadChanged(() => {
    throw new Error('A listener of its own');
  });
  own.onThreadChanged(threads);
  own.onCheckpointUpdated(checkpoints);
  expect([own.hasOtherLiveInstance(), own.isIncumbentInstance()]).toEqual([false, true]);
  const sibling = instance(SIBLING);
  sibling.tellAskingThreads(() => ['asking']);
  // The list of asking threads is read when the entry is written; the one from the start was still
  // empty.
  sibling.beat();
  await vi.waitFor(() => expect(membership).toHaveBeenCalledOnce());
  await vi.waitFor(() => expect(['asking', 'resting'].map((id) => own.isAskedElsewhere(id))).toEqual([true, false]));
  expect([own.hasOtherLiveInstance(), own.isRunOwnerAlive(SIBLING), sibling.liveInstancePids().length]).toEqual([
    true,
    true,
    2,
  ]);

  const event = {
    type: 'checkpoint.updated',
    sessionId: 's',
    projectId: 'p',
    threadId: 't',
    checkpointId: 'c',
  } as const;
  sibling.publishCheckpointUpdated(event);
  for (let count = 0; count < 100; count += 1) sibling.publishThreadChanged('p', `thread-${count}`, 'row');
  sibling.publishThreadChanged('p', 'thread-1', 'deleted');
  // Ignored, as the deletion is still pending. That deletion also dropped the earlier row, so 99
  // rows remain: 64 go with the deletion in the first batch, 35 in the second.
  sibling.publishThreadChanged('p', 'thread-1', 'row');
  await vi.waitFor(() => expect(threads).toHaveBeenCalledTimes(2));
  // Both this beat and the direct call bring batches that were delivered before; their ids keep
  // the counts unchanged.
  own.beat();
  own.deliverThreadEvent(threads.mock.calls[0]?.[0]);
  expect(checkpoints.mock.calls).toEqual([[event]]);
  expect(threads.mock.calls.map(([batch]) => [batch.rows.length, batch.deleted.length])).toEqual([
    [64, 1],
    [35, 0],
  ]);

  sibling.stop();
  await vi.waitFor(() => expect(membership).toHaveBeenCalledTimes(2));
  expect([own.hasOtherLiveInstance(), readdirSync(directory)]).toEqual([false, [`${process.pid}.json`]]);
});

test('one instance owns what runs once, by age or by the wish of the user', () => {
  const own = instance(process.pid, '/opt/app');
  const sibling = instance(SIBLING, '/home/dev');
  const changed = vi.fn();
  own.onOwnershipChanged(changed);
  // Drops the entries cached at the start, when the sibling had not registered yet.
  own.beat();
  expect(own.effectiveOwnerPid()).toBe(sibling.effectiveOwnerPid());
  expect([own.transferOwnership(0), own.transferOwnership(1.5)]).toEqual([false, false]);
  expect(own.transferOwnership(SIBLING)).toBe(true);
  own.transferOwnership();
  sibling.beat();
  expect([own.isIncumbentInstance(), sibling.isIncumbentInstance(), changed.mock.calls.length > 0]).toEqual([
    true,
    false,
    true,
  ]);
  // Its entry goes but the designation stays, so the oldest live instance stands in.
  own.stop();
  sibling.beat();
  expect(sibling.isIncumbentInstance()).toBe(true);
  // An app that is not running keeps its place.
  expect(readdirSync(directory)).toContain('owner.json');
});

test('a number that went to another process is no instance, and one that slept is', () => {
  // The process exists, but its heartbeat is one second past the limit of 90.
  const old = { pid: SIBLING, startedAt: 1, lastHeartbeat: Date.now() - 91_000, instanceKey: 'x' };
  writeFileSync(join(directory, `${SIBLING}.json`), JSON.stringify(old));
  writeFileSync(join(directory, '12.json'), 'half a fi');
  const own = instance();
  expect([own.liveInstancePids(), readdirSync(directory)]).toEqual([[process.pid], [`${process.pid}.json`]]);

  // The machine was switched off and on again meanwhile.
  vi.mocked(uptime).mockReturnValue(20);
  writeFileSync(join(directory, `${SIBLING}.json`), JSON.stringify({ ...old, lastHeartbeat: Date.now() - 30_000 }));
  own.beat();
  expect(own.hasEarlierLiveInstance()).toBe(false);
  vi.mocked(uptime).mockRestore();

  // A folder that was not there at the start, or went since, comes with the next heartbeat.
  rmSync(directory, { recursive: true });
  own.beat();
  expect(readdirSync(directory)).toEqual([`${process.pid}.json`]);

  // Timers stay real, so moving the clocks fires no heartbeat by itself.
  vi.useFakeTimers({ toFake: ['Date', 'performance'] });
  writeFileSync(join(directory, `${SIBLING}.json`), JSON.stringify({ ...old, lastHeartbeat: Date.now() }));
  own.beat();
  expect(own.isRunOwnerAlive(SIBLING)).toBe(true);
  // Moves the date but not the performance clock, as sleep does. The silence is counted from the
  // next beat, so the sibling still has its 90 seconds.
  vi.setSystemTime(Date.now() + 3_600_000);
  own.beat();
  expect(own.isRunOwnerAlive(SIBLING)).toBe(true);
  // Moves both clocks: 91 seconds of silence while awake are too many.
  vi.advanceTimersByTime(91_000);
  own.beat();
  expect(own.isRunOwnerAlive(SIBLING)).toBe(false);

  // As on a full disk, where no new file can be written.
  const sibling = instance(SIBLING);
  // A folder in place of the temporary file makes that write fail, which leaves the renewal inside
  // the old entry.
  mkdirSync(join(directory, `.${SIBLING}.tmp`));
  // Five minutes in all, far beyond 90 seconds, so the sibling stays alive through renewed
  // heartbeats.
  for (let count = 0; count < 5; count += 1) {
    vi.advanceTimersByTime(60_000);
    sibling.beat();
    own.beat();
  }
  expect(own.isRunOwnerAlive(SIBLING)).toBe(true);
});
