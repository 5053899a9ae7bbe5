/*
 * Checks that stopping a child also ends its helpers when a member of the group ignores SIGTERM.
 * Each script prints the helper's pid, so the test can follow it separately.
 */
import { spawn } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { stopChild } from './process-group-stop.ts';

/**
 * A killed helper may stay listed until its parent collects it, so the states Z and X count as
 * ended.
 */
const isRunning = (pid: number): boolean =>
  existsSync(`/proc/${pid}/stat`) && !/\) [ZX] /.test(readFileSync(`/proc/${pid}/stat`, 'utf8'));

test.each([
  ['a helper that ignores the request', '(trap "" TERM; echo $BASHPID; exec sleep 60) & wait'],
  ['a program that ignores it itself', 'trap "" TERM; sleep 60 & echo $!; while :; do wait; done'],
])('%s is killed after the grace', async (_, script) => {
  const child = spawn('bash', ['-c', script], { detached: true, stdio: ['ignore', 'pipe', 'ignore'] });
  const helper = await new Promise<number>((resolve) => {
    child.stdout.once('data', (bytes: Buffer) => resolve(Number.parseInt(bytes.toString(), 10)));
  });
  expect(isRunning(helper)).toBe(true);
  await stopChild(child, 200);
  expect(child.exitCode !== null || child.signalCode !== null).toBe(true);
  await expect.poll(() => isRunning(helper)).toBe(false);
  // Stopping a child that has already ended must settle too.
  await stopChild(child, 200);
});
