/*
 * Runs the lock against real folders, first between several processes and then within one, where
 * separate mutex objects on the same root compete just as processes do. The tests leave locks
 * behind, hold them too long or make the disk fail, and then look at two things: whether the lock
 * folder is there, and which messages were logged. An empty log matters as much as a full one,
 * since it shows that nobody was overtaken.
 */
import { spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import promises from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { runProgram } from './run-program.ts';
import { CrossProcessMutex, STALE_AFTER_MS } from './cross-process-mutex.ts';

let root: string;
let lines: string[];
/**
 * Keeps only the message of each entry and drops its details, so tests can compare whole logs
 * without paths or times.
 */
const log = {
  dev: () => undefined,
  info: (text: unknown) => lines.push(String(text)),
  error: (text: unknown) => lines.push(String(text)),
};
const lock = (): string => join(root, 'locks', 'test');
const mutex = (): CrossProcessMutex => new CrossProcessMutex('test', root, log);

beforeEach(() => {
  root = mkdtempSync(join(tmpdir(), 'mutex-'));
  lines = [];
});
afterEach(() => rmSync(root, { recursive: true, force: true }));

/**
 * Without an owner the folder stays empty, which is a lock that says nothing about its holder.
 */
function leaveLock(owner?: object): void {
  mkdirSync(lock(), { recursive: true });
  if (owner !== undefined) writeFileSync(join(lock(), 'owner.json'), JSON.stringify(owner));
}

test('several processes never hold the lock at once', async () => {
  // Each round reads the counter, waits 5 ms and writes it back, so two holders at once would lose
  // a count. Four processes with five rounds each must reach exactly 20.
  const source = `
    const { CrossProcessMutex } = await import(${JSON.stringify(join(import.meta.dirname, 'cross-process-mutex.ts'))});
    const { readFileSync, writeFileSync } = await import('node:fs');
    const file = ${JSON.stringify(join(root, 'counter'))};
    const mutex = new CrossProcessMutex('test', ${JSON.stringify(root)});
    for (let i = 0; i < 5; i += 1) {
      const release = await mutex.acquire();
      const count = Number(readFileSync(file, 'utf8'));
      await new Promise(resolve => setTimeout(resolve, 5));
      writeFileSync(file, String(count + 1));
      await release();
    }`;
  writeFileSync(join(root, 'counter'), '0');
  const runs = await Promise.all(
    Array.from({ length: 4 }, () =>
      runProgram(process.execPath, ['--input-type=module', '-e', source], { timeoutMs: 20_000, maxBytes: 10_000 }),
    ),
  );
  expect(runs.map(({ code, stderr }) => [code, stderr.toString()])).toEqual(runs.map(() => [0, '']));
  expect(readFileSync(join(root, 'counter'), 'utf8')).toBe('20');
  expect(existsSync(lock())).toBe(false);
});

test('the lock of a dead process and one held too long are broken at once', async () => {
  // `spawnSync` returns after the child has ended, so its number belongs to a process that is
  // gone.
  const { pid } = spawnSync('true');
  // The first owner is recent but dead; the second is this live process, one millisecond past the
  // limit. Either reason is enough alone.
  for (const owner of [
    { pid, startedAt: Date.now() },
    { pid: process.pid, startedAt: Date.now() - STALE_AFTER_MS - 1 },
  ]) {
    leaveLock(owner);
    await (
      await mutex().acquire()
    )();
  }
  expect(lines).toEqual([]);
});

test('a live holder is overtaken at the deadline, and its late release leaves the new lock alone', async () => {
  const first = await mutex().acquire();
  // The holder is this running process and its lock is fresh, so only the 150 ms deadline can end
  // the wait.
  const second = await mutex().acquire({ timeoutMs: 150 });
  expect(lines).toEqual(['Cross-process lock timed out; overtaking a held lock']);
  // Both owners have the same process number, but their start times lie at least 150 ms apart, and
  // this tells the late release that the lock is no longer its own.
  await first();
  expect(existsSync(lock())).toBe(true);
  await second();
  // A second call of the same release does nothing.
  await second();
  expect(existsSync(lock())).toBe(false);
});

test('nobody is overtaken because many wait', async () => {
  // The last of six waits about 5 × 250 = 1250 ms, longer than its timeout of 1000 ms. It
  // overtakes nobody because each new owner it sees starts the deadline afresh.
  const hold = async (): Promise<void> => {
    const release = await mutex().acquire({ timeoutMs: 1_000 });
    await new Promise((resolve) => setTimeout(resolve, 250));
    await release();
  };
  await Promise.all(Array.from({ length: 6 }, hold));
  expect(lines).toEqual([]);
});

test('the lock comes and goes whole, so that a process that dies over it holds up nobody', async () => {
  const seen = new Set<string>();
  let isOver = false;
  // Looks at the lock between the asynchronous steps of the rounds below. A folder seen without
  // its owner file would add an empty string to the set.
  const look = () => {
    try {
      seen.add(readdirSync(lock()).join());
    } catch {
      // Nobody holds it.
    }
    if (!isOver) setImmediate(look);
  };
  look();
  for (let round = 0; round < 50; round += 1) await (await mutex().acquire())();
  isOver = true;
  expect([...seen]).toEqual(['owner.json']);
});

test('a lock without an owner is only overtaken, never taken for stale', async () => {
  leaveLock();
  await mutex().acquire({ timeoutMs: 120 });
  expect(lines).toHaveLength(1);
});

test('a lock that was taken on a full disk is given back', async () => {
  // Leaves the beginning of a file before failing, as a disk may that fills up during the write.
  const write = vi.spyOn(promises, 'writeFile').mockImplementation(async (path) => {
    writeFileSync(path as string, '{"pid"');
    throw Object.assign(new Error('no space left on device'), { code: 'ENOSPC' });
  });
  // The mutex imports these functions by name, and such imports follow a change to the default
  // export only after this call.
  syncBuiltinESMExports();
  try {
    const release = await mutex().acquire();
    expect(existsSync(lock())).toBe(true);
    // The release compares the owner file with what was read back after the failed write, here
    // `{"pid"`, and so recognises its own lock.
    await release();
    expect(write).toHaveBeenCalledOnce();
    expect(existsSync(lock())).toBe(false);
  } finally {
    write.mockRestore();
    syncBuiltinESMExports();
  }
});

test('where no lock can be created the work goes on without one, on a full disk at once', async () => {
  const full = Object.assign(new Error('no space left on device'), { code: 'ENOSPC' });
  const make = vi.spyOn(promises, 'mkdir').mockRejectedValue(full);
  syncBuiltinESMExports();
  try {
    // With the default timeout this would wait two minutes; `ENOSPC` ends it at the first attempt.
    await mutex().acquire();
    // `splice` also empties the log for the second half of the test.
    expect(lines.splice(0)).toEqual([
      'Cross-process lock could not be created',
      'Going on without a cross-process lock',
    ]);
  } finally {
    make.mockRestore();
    syncBuiltinESMExports();
  }
  rmSync(join(root, 'locks'), { recursive: true });
  writeFileSync(join(root, 'locks'), 'a file in the way');
  // This failure is tried again until the deadline, yet its message is logged only once.
  const release = await mutex().acquire({ timeoutMs: 120 });
  expect(lines).toEqual(['Cross-process lock could not be created', 'Going on without a cross-process lock']);
  await release();
});
