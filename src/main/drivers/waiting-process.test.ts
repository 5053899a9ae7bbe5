/*
 * Runs real `cat` processes through WaitingProcess to check when a process started ahead is handed
 * to a turn and when it is ended instead. `cat -` stays alive as long as its input is open, so it
 * can stand waiting without doing anything. Each test gets its own instance and folder from
 * startAhead, with one process already begun, and the `started` list shows how many were launched.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { processExists } from '../base/process-exists.ts';
import type { HarnessProcess } from './harness-process.ts';
import { prepareHarnessInvocation } from './harness-runtime.ts';
import { type ProcessStart, WaitingProcess } from './waiting-process.ts';

const env = { PATH: process.env['PATH'] ?? '' };

async function startAhead(isReady = true) {
  const waiting = new WaitingProcess();
  const cwd = mkdtempSync(join(tmpdir(), 'waiting-'));
  // The process goes first, since the folder being removed is its working directory.
  onTestFinished(async () => {
    await waiting.end();
    rmSync(cwd, { recursive: true, force: true });
  });
  const start: ProcessStart = {
    sessionId: 'session',
    invocation: await prepareHarnessInvocation('cat', ['-'], { cwd, env }),
    readsAtStart: async () => 'settings',
  };
  const started: HarnessProcess[] = [];
  const begin = () =>
    waiting.begin({
      ...start,
      // Called once for each process that is launched, so the length of `started` counts launches.
      isReady: async (child) => {
        started.push(child);
        return isReady;
      },
      cleanUp: async () => undefined,
    });
  await begin();
  return { waiting, start, started, begin };
}

test('a process waits for its turn, and one is enough', async () => {
  const { waiting, start, started, begin } = await startAhead();
  await begin();
  // Another session gets nothing and leaves the waiting process alone.
  expect(await waiting.take({ ...start, sessionId: 'another' })).toBeUndefined();
  // Functions can't be cloned, so readsAtStart is taken out first. The cloned invocation is still
  // deeply equal; what fails is 'settings' against undefined, and that ends the first process.
  expect(await waiting.take(structuredClone({ ...start, readsAtStart: undefined }))).toBeUndefined();
  await begin();
  expect(started).toHaveLength(2);
  expect(await waiting.take(start)).toBe(started[1]);
  expect(await waiting.take(start)).toBeUndefined();
  // Once taken, the process is no longer held by `waiting`, so the cleanup at the end of the test
  // would not stop it.
  started[1]?.kill();
});

test.for<[string, (start: ProcessStart) => Partial<ProcessStart>]>([
  ['arguments', ({ invocation }) => ({ invocation: { ...invocation, args: ['-', '-'] } })],
  ['variables', ({ invocation }) => ({ invocation: { ...invocation, env: { ...invocation.env, MORE: '1' } } })],
  ['folder', ({ invocation }) => ({ invocation: { ...invocation, cwd: '/' } })],
  ['files to read', () => ({ readsAtStart: async () => 'other settings' })],
  ['unreadable files', () => ({ readsAtStart: () => Promise.reject(new Error('Gone')) })],
])('no turn with other %s gets it, and it ends', async ([, change]) => {
  const { waiting, start, started } = await startAhead();
  expect(await waiting.take({ ...start, ...change(start) })).toBeUndefined();
  // A single false says that one process was launched and that it had exited by the time take
  // returned.
  expect(started.map(({ pid = 0 }) => processExists(pid))).toEqual([false]);
});

test('one that does not come up, or dies, is none', async () => {
  const failing = await startAhead(false);
  expect(await failing.waiting.take(failing.start)).toBeUndefined();
  const { waiting, start, started } = await startAhead();
  started[0]?.kill('SIGKILL');
  // Node sets signalCode only once it has noticed the exit, so the test polls for it.
  await expect.poll(() => started[0]?.signalCode).toBe('SIGKILL');
  expect(await waiting.take(start)).toBeUndefined();

  const dying = await startAhead();
  // Dies in the middle of the comparison, which shows that the exit is checked after the files
  // were read.
  const readsAtStart = async () => {
    dying.started[0]?.kill('SIGKILL');
    await expect.poll(() => dying.started[0]?.signalCode).toBe('SIGKILL');
    return 'settings';
  };
  expect(await dying.waiting.take({ ...dying.start, readsAtStart })).toBeUndefined();
});

test('whoever ends it does not wait for it to come up', async () => {
  const { waiting, start } = await startAhead();
  // Clears the process of startAhead; otherwise the begin below would find it fitting and launch
  // nothing.
  await waiting.end();
  const isUp = Promise.withResolvers<HarnessProcess>();
  const begun = waiting.begin({
    ...start,
    // Settles only when the child exits. If end merely queued behind begin, both would wait for
    // ever.
    isReady: (child) => {
      isUp.resolve(child);
      return new Promise((resolve) => child.once('exit', () => resolve(false)));
    },
    cleanUp: async () => undefined,
  });
  const { pid = 0 } = await isUp.promise;
  await waiting.end('session');
  await begun;
  expect(processExists(pid)).toBe(false);
});
