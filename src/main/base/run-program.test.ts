/*
 * Runs small shell scripts through `runProgram` and checks the reported `end`, the collected
 * output and how long the answer took. Where a program is stopped, its script prints the process
 * id of a background helper, and `isRunning` then looks that id up in `/proc` to see that the
 * helper is gone too.
 */
import { existsSync, readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { runProgram } from './run-program.ts';

const limits = { timeoutMs: 10_000, maxBytes: 1_000_000 };
const sh = (script: string, options = {}) => runProgram('/bin/sh', ['-c', script], { ...limits, ...options });

/** A dead process stays in the table until its new parent looks after it. */
const isRunning = (pid: number): boolean =>
  existsSync(`/proc/${pid}/stat`) && !/\) [ZX] /.test(readFileSync(`/proc/${pid}/stat`, 'utf8'));

test('answers exit code, both outputs whole and what was typed in', async () => {
  // More than a pipe usually holds, so input must be written while output is read, or both sides
  // would wait for each other.
  const input = 'x'.repeat(300_000);
  const result = await sh('cat; echo oops >&2; exit 3', { input });
  expect(result).toMatchObject({ end: 'exit', code: 3, signal: null });
  expect(result.stdout.toString()).toBe(input);
  expect(result.stderr.toString()).toBe('oops\n');
});

test('a program that cannot be started is an answer, not an exception', async () => {
  expect(await runProgram('/no/such/program', [], limits)).toMatchObject({
    end: 'failed',
    code: null,
    error: { code: 'ENOENT' },
  });
  // Here `spawn` throws at once, whereas the missing program above is reported by an `error`
  // event.
  expect(await runProgram('echo', ['\0'], limits)).toMatchObject({ end: 'failed' });
  expect(await sh('true', { cwd: '/no/such/folder' })).toMatchObject({ end: 'failed' });
});

test('a helper in the background does not hold up the answer', async () => {
  const began = Date.now();
  // The `sleep` inherits the output pipes and keeps them open for 5 seconds, so an answer that
  // waited for them to close would miss the limit of 3.
  const result = await sh('sleep 5 & echo started');
  expect(result).toMatchObject({ end: 'exit', code: 0 });
  expect(result.stdout.toString()).toBe('started\n');
  expect(Date.now() - began).toBeLessThan(3_000);
});

// Options are made by functions because `AbortSignal.timeout` starts counting when it is created.
// The ignored TERM is inherited by `sleep`, so that row needs the SIGKILL that follows the grace
// time.
test.each([
  ['timeout', () => ({ timeoutMs: 1_000 }), 'sleep 30 & echo $!; wait'],
  ['limit', () => ({ maxBytes: 100 }), 'sleep 30 & echo $!; yes'],
  ['cancelled', () => ({ signal: AbortSignal.timeout(1_000) }), 'trap "" TERM; sleep 30 & echo $!; wait'],
])('a %s ends the program with all its helpers', async (end, options, script) => {
  const result = await sh(script, options());
  expect(result.end).toBe(end);
  expect(result.stdout.length).toBeLessThanOrEqual(100);
  // The id is printed first and so survives the cut at 100 bytes; parsing stops at the line break
  // before the output of `yes`.
  const helper = Number.parseInt(result.stdout.toString(), 10);
  expect(helper).toBeGreaterThan(1);
  await expect.poll(() => isRunning(helper)).toBe(false);
});

test('a program that goes on to say something may take longer than it may be silent', async () => {
  // The last number comes after about 1.5 seconds and the silence may last 1 more, so the end
  // falls near 2.5. Without renewal it would come at 1, with numbers missing.
  const script = 'for each in 1 2 3 4 5 6; do echo $each >&2; sleep 0.3; done; sleep 30';
  const began = Date.now();
  const { end, stderr } = await sh(script, { timeoutMs: 1_000, renewsTime: true });
  expect([end, stderr.toString()]).toEqual(['timeout', '1\n2\n3\n4\n5\n6\n']);
  expect(Date.now() - began).toBeGreaterThan(2_000);
});
