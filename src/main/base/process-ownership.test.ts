/*
 * Checks how processes and folders are tied to the app instance that made them, and what may be
 * cleaned up once that instance is gone. Pure rules on ids, command lines and start times come
 * first; the journal and the folder sweep then work on real files below a temporary root that is
 * new for each test. The last test stops a real worker thread.
 */
import { spawnSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { Worker } from 'node:worker_threads';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { StorageEngine } from '../storage/storage-engine.ts';
import { findOwnedProcessJournals, OwnedProcessJournal } from './owned-process-journal.ts';
import { sweepOrphanProjectArtifacts } from '../system/owned-path-sweep.ts';
import {
  dropInheritedOwnership,
  INSTANCE_OWNER_ID,
  isOwnerId,
  isOwnerRunning,
  isRecycledPid,
  isSharedDaemon,
  startedAtFromElapsed,
} from './process-ownership.ts';
import { terminateQuitWorkers, trackQuitWorker } from './quit-workers.ts';

const log = { dev: () => undefined, info: () => undefined, error: () => undefined };
let root: string;
beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'ownership-'));
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

describe('ownership', () => {
  test('owner ids name a running instance', () => {
    // The second part must be decimal digits and the third exactly eight lowercase hex digits,
    // with nothing around them. Upper case, seven digits or a leading space are each enough for a
    // refusal.
    expect(
      ['i-4242-3fa85f64', '1', 'i-4242-3FA85F64', 'i-4242-3fa85f6', 'i-x-3fa85f64', ' i-1-3fa85f64'].map(isOwnerId),
    ).toEqual([true, false, false, false, false, false]);
    const alive = new Set([process.pid, 4242]);
    // The second id has this process's pid but another random part, so it belongs to an earlier
    // process that had the same pid and is gone. The pid being alive is no proof in that case.
    expect(
      [INSTANCE_OWNER_ID, `i-${process.pid}-00000000`, 'i-4242-3fa85f64', 'i-4243-3fa85f64', '1'].map((owner) =>
        isOwnerRunning(owner, alive),
      ),
    ).toEqual([true, false, true, false, false]);
    const environment = { RERORUV_OWNED: 'x', RERORUV_SESSION: 'y', PATH: '/bin' };
    dropInheritedOwnership(environment);
    expect(environment).toEqual({ PATH: '/bin' });
  });

  // Only the adb server is shared, not a client call such as `adb devices`. The emulator counts
  // when it is told which device to run, by `-avd` or `@`, so listing the devices doesn't.
  test.each([
    ['adb -P 5037 fork-server server', true],
    ['"C:\\Android SDK\\adb.exe" -P 5037 fork-server server', true],
    ['adb devices', false],
    ['/sdk/emulator/qemu/linux/qemu-system-x86_64 -avd x', true],
    ['emulator -avd Pixel_7', true],
    ['emulator @Pixel_7', true],
    ['emulator -list-avds', false],
    ['node server.js', false],
  ])('%s is a shared daemon: %s', (command, shared) => {
    expect(isSharedDaemon(command)).toBe(shared);
  });

  test('start times tell a reused pid', () => {
    const at = 1_000_000_000;
    // `1-02:03:04` is 86,400 + 7,200 + 180 + 4 = 93,784 seconds. Days are accepted only together
    // with hours, minutes and seconds, so `1-02:03` gives no time.
    expect(
      ['01:02', '1-02:03:04', ' 3:4', 'abc', '1-02:03'].map((elapsed) => startedAtFromElapsed(elapsed, at)),
    ).toEqual([at - 62_000, at - 93_784_000, at - 184_000, undefined, undefined]);
    // A start up to five seconds after the record still passes for the same process, and an
    // unknown start never proves reuse.
    expect([isRecycledPid(at + 4_999, at), isRecycledPid(at + 5_001, at), isRecycledPid(undefined, at)]).toEqual([
      false,
      true,
      false,
    ]);
  });
});

describe('journal', () => {
  // A function, because `root` is only set once a test begins.
  const path = (): string => join(root, 'electron', 'owned-processes.json');
  const pids = async (journal: OwnedProcessJournal): Promise<number[]> => (await journal.load()).map(({ pid }) => pid);

  test('instances change only their own part of the file', async () => {
    const [first, second] = [new OwnedProcessJournal(path(), { log }), new OwnedProcessJournal(path(), { log })];
    first.register(101, 'codex', '/work');
    second.register(202);
    // Both instances write to one file at the same time. Either may be first, so the pids are
    // compared as a set.
    await Promise.all([first.flush(), second.flush()]);
    expect(new Set(await pids(first))).toEqual(new Set([101, 202]));
    first.unregister(101);
    await first.flush();
    second.register(303);
    // Nothing flushes 303, so the journal has to write it by itself within this wait. A new
    // journal then reads it, which shows what is in the file and not what an instance remembers.
    await sleep(650);
    expect(await pids(new OwnedProcessJournal(path(), { log }))).toEqual([202, 303]);
    expect(readdirSync(join(root, 'electron')).toSorted()).toEqual(['locks', 'owned-processes.json']);
    expect(await findOwnedProcessJournals(root)).toEqual([path()]);
  });

  test('what could not be written is written once that can be, also when nothing else starts', async () => {
    // A plain file where the folder belongs makes the first write fail.
    writeFileSync(join(root, 'electron'), 'in the way');
    const journal = new OwnedProcessJournal(path(), { log });
    // Only the timeouts are faked, so file access goes on as usual while the clock jumps five
    // seconds to the retry. The retry's write finishes later, hence the polling at the end.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    try {
      journal.register(101);
      await journal.flush();
      rmSync(join(root, 'electron'));
      vi.advanceTimersByTime(5_000);
    } finally {
      vi.useRealTimers();
    }
    await vi.waitFor(async () => expect(await pids(new OwnedProcessJournal(path(), { log }))).toEqual([101]));
  });

  test('a damaged journal is read as far as it makes sense, and clearing spares running siblings', async () => {
    // `spawnSync` returns after the program has ended, so this pid stands for an owner that no
    // longer runs.
    const { pid: dead } = spawnSync('true');
    mkdirSync(join(root, 'electron'));
    writeFileSync(
      path(),
      JSON.stringify({
        roots: [
          { pid: 12, owner: 'nobody' },
          { pid: -1 },
          { pid: 7, adopted: 'yes' },
          null,
          { pid: 8, owner: `i-${process.ppid}-3fa85f64` },
          { pid: 9, owner: `i-${dead}-3fa85f64` },
        ],
      }),
    );
    const journal = new OwnedProcessJournal(path(), { log });
    // An unusable owner or `adopted` value is dropped and its entry kept, whereas an entry without
    // a usable pid is dropped whole.
    expect((await journal.load()).slice(0, 2)).toEqual([
      { pid: 12, command: '', cwd: '' },
      { pid: 7, command: '', cwd: '' },
    ]);
    journal.clear();
    await journal.flush();
    // Pid 8 stays because its owner is the parent of this test process and alive. The entries with
    // a dead owner or none are cleared.
    expect(await pids(journal)).toEqual([8]);
    writeFileSync(path(), 'not json');
    expect(await journal.load()).toEqual([]);
    journal.register(1);
    await journal.flush();
    expect(readFileSync(path(), 'utf8')).toMatch(/^\{"version":1,"roots":\[\{"pid":1,.*\}\]\}\n$/);
  });
});

describe('orphaned folders', () => {
  const rows: Record<string, string[]> = {};
  const database = {
    queryViaWorker: async <T extends { id: string }>(sql: string, params: unknown[] = []) => ({
      ok: true,
      truncated: false,
      rows: (rows[sql.includes('threads') ? String(params[0]) : ''] ?? []).map((id) => ({ id }) as T),
    }),
  };
  const folder = (path: string): unknown => mkdirSync(join(root, 'projects', path), { recursive: true });

  test('only what a cut-short deletion left is removed', async () => {
    const storage = new StorageEngine({ root, log });
    folder('from-a-lost-database/threads/t');
    folder('kept/threads/from-a-lost-database');
    // The folders made before the database file are older than it and must survive without a row.
    // The pauses keep the timestamps apart.
    await sleep(20);
    writeFileSync(join(root, 'reroruv.db'), '');
    await sleep(20);
    for (const path of [
      'kept/threads/live',
      'kept/threads/draft',
      'kept/threads/gone',
      'gone/threads/a',
      '.hidden',
      'uncommitted/scope/feature',
      'inbox/threads/gone',
    ])
      folder(path);
    Object.assign(rows, { '': ['kept'], kept: ['live'] });

    // A truncated answer doesn't show which rows are missing, so nothing may be removed on the
    // strength of it.
    expect(
      await sweepOrphanProjectArtifacts(
        storage,
        { queryViaWorker: async () => ({ ok: true, truncated: true, rows: [] }) },
        log,
        0,
      ),
    ).toEqual({ removedProjects: 0, removedThreads: 0 });
    expect(await sweepOrphanProjectArtifacts(storage, database, log, 0)).toEqual({
      removedProjects: 1,
      removedThreads: 2,
    });
    expect(readdirSync(join(root, 'projects')).toSorted()).toEqual([
      '.hidden',
      'from-a-lost-database',
      'inbox',
      'kept',
      'uncommitted',
    ]);
    expect(readdirSync(join(root, 'projects/kept/threads')).toSorted()).toEqual([
      'draft',
      'from-a-lost-database',
      'live',
    ]);

    for (let at = 0; at < 250; at += 1) folder(`kept/threads/t${at}`);
    // One sweep removes at most 200 threads, so 250 take two.
    expect((await sweepOrphanProjectArtifacts(storage, database, log, 0)).removedThreads).toBe(200);
    expect((await sweepOrphanProjectArtifacts(storage, database, log, 0)).removedThreads).toBe(50);
  });
});

test('a job worker still busy at quit is stopped', async () => {
  const worker = trackQuitWorker(new Worker('for (;;);', { eval: true }));
  // Listening starts before the worker is stopped, or its `exit` event could be missed. The
  // endless loop never returns to its event loop, so a message asking it to finish would go
  // unread.
  const ended = new Promise((resolve) => {
    worker.once('exit', resolve);
  });
  await terminateQuitWorkers(log);
  await ended;
  await terminateQuitWorkers(log);
});
