/*
 * Runs several instances of the transfer service inside one process and lets them hand threads to
 * each other. They share a database for the locks and a temporary directory for the messages,
 * while each has its own process number and a mocked engine. The tests follow a transfer that
 * succeeds, one that comes too late, the release of idle sessions, and messages that must be
 * ignored. Which instances count as alive is decided by the shared set `live`, not by the
 * operating system.
 */
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { TransferPreflight } from '../../../lib/types/thread-transfer.ts';
import type { Database } from '../../database/database.ts';
import { testDatabase } from '../../database/test-database.ts';
import { InstanceHandoffBus } from '../../instances/instance-handoff-bus.ts';
import type { Log } from '../../base/logger.ts';
import { ThreadTransferLock } from '../../instances/thread-transfer-lock.ts';
import { ThreadTransferService } from './thread-transfer-service.ts';

const SILENT: Log = { dev: () => {}, info: () => {}, error: () => {} };
const [ASKING, OWNING, IDLE] = [100, 200, 300];
let directory: string;
let database: Database & Disposable;
/**
 * Taking a number out of this set plays the end of that process: its locks and runs then no longer
 * count as held.
 */
const live = new Set<number>();
const running: ThreadTransferService[] = [];

beforeEach(async () => {
  directory = mkdtempSync(join(tmpdir(), 'handoff-'));
  database = await testDatabase();
});
afterEach(() => {
  // The services stop before the database and the directory go away, as they still use both.
  // `splice` empties the list for the next test.
  for (const service of running.splice(0)) service.dispose();
  live.clear();
  database[Symbol.dispose]();
  rmSync(directory, { recursive: true, force: true });
});

/** One instance, whose engine answers as its test says. */
function instance(pid: number, timeoutMs = 5_000) {
  live.add(pid);
  // By default thread `t` belongs to a run whose root is `root` and which `OWNING` executes, and
  // nobody holds an idle session. Tests override single answers.
  const engine = {
    resolveTransferTarget: vi.fn().mockResolvedValue({ rootThreadId: 'root', ownerPid: OWNING }),
    releaseThreadForTransfer: vi.fn().mockResolvedValue({ released: true, pawnThreadIds: ['pawn'] }),
    releaseIdleCodexThreadForTransfer: vi.fn().mockResolvedValue({ owner: false, released: false }),
    adoptTransferredThread: vi.fn().mockResolvedValue({ ok: true }),
    // The preflight is not kept; the tests call that method on the service directly.
    attachThreadTransferPreflight: (_preflight: TransferPreflight) => () => {},
  };
  const isRunOwnerAlive = (each: number) => live.has(each);
  const locks = new ThreadTransferLock(database, { isRunOwnerAlive, localPid: pid, log: SILENT });
  // A short timeout makes the asking side give up early, which the test of the late stop relies
  // on.
  const service = new ThreadTransferService(engine, {
    bus: new InstanceHandoffBus({ directory, pid, log: SILENT, timeoutMs, pollMs: 50 }),
    locks,
    log: SILENT,
    instances: {
      isRunOwnerAlive,
      liveInstancePids: () => [...live],
      hasOtherLiveInstance: () => live.size > 1,
      onLiveInstanceSetChanged: () => () => {},
    },
  });
  service.start();
  running.push(service);
  return { engine, locks, service };
}

test('a run moves with what belongs to it, and a lock keeps others away meanwhile', async () => {
  const [asking, owning] = [instance(ASKING), instance(OWNING)];
  // This runs while the owner is stopping its run. The asking instance holds the `adopt` lock at
  // that moment, so nobody else can get it.
  owning.engine.releaseThreadForTransfer.mockImplementation(async () => {
    expect(await owning.locks.acquire('p', 'root', 'adopt')).toBeNull();
    return { released: true, pawnThreadIds: ['pawn'] };
  });
  expect(await asking.service.transferToThisInstance('p', 't')).toEqual({ ok: true });
  // The thread adopted is the root, not the `t` that was asked for, and lists the owner didn't
  // send arrive empty.
  expect(asking.engine.adoptTransferredThread).toHaveBeenCalledExactlyOnceWith('p', 'root', {
    workers: [],
    pawnThreadIds: ['pawn'],
    questions: [],
  });
  await vi.waitFor(() => expect(readdirSync(directory)).toEqual([]));
  // The lock is free again after the transfer. Now that the owner keeps it, the next transfer is
  // refused.
  expect(await owning.locks.acquire('p', 'root', 'adopt')).toEqual(expect.any(String));
  expect(await asking.service.transferToThisInstance('p', 't')).toEqual({
    ok: false,
    reason: 'Another transfer of this thread is already in progress.',
  });

  // Its holder has ended.
  live.delete(OWNING);
  expect(await asking.locks.acquire('p', 'root', 'adopt')).toEqual(expect.any(String));
  // The run's owner is dead too, so nobody is asked and no lock is needed.
  expect(await asking.service.transferToThisInstance('p', 't')).toEqual({ ok: true, noLongerForeign: true });
  // The id fails validation, which becomes a plain answer instead of a rejection.
  expect(await asking.service.transferToThisInstance('../p', 't')).toEqual({
    ok: false,
    reason: 'The transfer could not be completed.',
  });
});

test('a run that was stopped too late for its taker goes on where it was', async () => {
  const [asking, owning] = [instance(ASKING, 200), instance(OWNING)];
  // The owner's stop hangs until the test resolves it, well after the 200 ms that the asking side
  // waits.
  const stopped = Promise.withResolvers<{ released: boolean }>();
  owning.engine.releaseThreadForTransfer.mockReturnValue(stopped.promise);
  expect(await asking.service.transferToThisInstance('p', 't')).toEqual({
    ok: false,
    reason: 'The instance running this thread did not respond in time.',
  });
  stopped.resolve({ released: true });
  // The asking side has given its lock back by then. The owner notices this after stopping and
  // adopts its own thread again, so the run isn't lost.
  await vi.waitFor(() => expect(owning.engine.adoptTransferredThread).toHaveBeenCalledOnce());
  expect(asking.engine.adoptTransferredThread).not.toHaveBeenCalled();
});

test('before a prompt, whoever holds the Codex session idle lets go of it', async () => {
  const [asking, holding] = [instance(ASKING), instance(IDLE)];
  instance(OWNING);
  // The thread is kept for the turn that the prompt begins.
  asking.engine.resolveTransferTarget.mockResolvedValue({ rootThreadId: 't', ownerPid: ASKING });
  // Both peers answer that they don't hold the session, which counts as free.
  expect(await asking.service.prepareIdleCodexThreadForPrompt('p', 't')).toEqual({ ok: true });
  // A single holder that refuses decides the result, although the other peer still says it isn't
  // the owner.
  holding.engine.releaseIdleCodexThreadForTransfer.mockResolvedValue({
    owner: true,
    released: false,
    reason: 'It is being read.',
  });
  expect(await asking.service.prepareIdleCodexThreadForPrompt('p', 't')).toEqual({
    ok: false,
    reason: 'It is being read.',
  });
  holding.engine.releaseIdleCodexThreadForTransfer.mockResolvedValue({ owner: true, released: true });
  expect(await asking.service.prepareIdleCodexThreadForPrompt('p', 't')).toEqual({ ok: true });
});

test('files that are no requests lead nowhere, and a stop answers everybody who waits', async () => {
  const { engine } = instance(OWNING);
  const bus = new InstanceHandoffBus({ directory, pid: ASKING, log: SILENT });
  bus.start();
  const request = {
    requestId: '../../100-1-1',
    requesterPid: ASKING,
    targetPid: OWNING,
    projectId: 'p',
    threadId: 't',
    createdAt: 1,
  };
  // One file has an id made of path parts, the other an operation that doesn't exist. Neither may
  // reach the engine.
  writeFileSync(join(directory, 'a.req.json'), JSON.stringify(request));
  writeFileSync(
    join(directory, 'b.req.json'),
    JSON.stringify({ ...request, requestId: '100-1-1', operation: 'delete' }),
  );
  // No instance runs under `IDLE` here, so this request stays open until the bus stops. Its file
  // is the third in the directory.
  const answer = bus.request(IDLE, 'p', 't');
  await vi.waitFor(() => expect(readdirSync(directory)).toHaveLength(3));
  expect(bus.hasPendingHandoff()).toBe(true);
  bus.stop();
  expect(await answer).toMatchObject({ status: 'refused', reason: 'This instance is shutting down.', targetPid: 0 });
  expect(engine.releaseThreadForTransfer).not.toHaveBeenCalled();
});
