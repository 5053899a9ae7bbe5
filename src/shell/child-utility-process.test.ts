/*
 * Runs real child processes from scripts written to a temporary folder, to check the order of
 * messages, the single report of the end, and `kill`.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { childUtilityProcesses } from './child-utility-process.ts';

const folder = mkdtempSync(join(tmpdir(), 'utility-'));
afterAll(() => rmSync(folder, { recursive: true, force: true }));

test('messages cross in order, and the end of the process is told once', async () => {
  const script = join(folder, 'host.mjs');
  writeFileSync(
    script,
    `
    process.send({ args: process.argv.slice(2), mode: process.env.MODE });
    process.on('message', message => message === 'end' ? process.exit(7) : process.send(message));`,
  );
  const host = childUtilityProcesses.fork(script, ['a b'], { serviceName: 'test-host', env: { MODE: 'quiet' } });
  const messages: unknown[] = [];
  const codes: number[] = [];
  host.onMessage((message) => messages.push(message));
  const ended = new Promise<void>((resolve) =>
    host.onExit((code) => {
      codes.push(code);
      resolve();
    }),
  );
  // The arrays come back equal because messages are cloned with their types; as JSON a
  // `Uint8Array` would become a plain object with numbered keys.
  for (let index = 0; index < 50; index++) host.postMessage({ index, bytes: new Uint8Array([index]) });
  // It travels behind the fifty messages, so the child reads and returns those before it exits
  // with 7.
  host.postMessage('end');
  await ended;
  expect(host.pid).toBeGreaterThan(0);
  expect(messages).toEqual([
    { args: ['a b'], mode: 'quiet' },
    ...Array.from({ length: 50 }, (_, index) => ({ index, bytes: new Uint8Array([index]) })),
  ]);
  // Must be dropped without an error, as the channel is gone by now.
  host.postMessage('too late');
  // The child ended by itself, so no signal is sent, and its code was told once.
  expect([host.kill(), codes]).toEqual([false, [7]]);
});

test('kill ends a process that does not listen', async () => {
  const script = join(folder, 'busy.mjs');
  // The timer keeps the child alive, and without a message listener it cannot be asked to end.
  writeFileSync(script, 'setInterval(() => {}, 1000);');
  const host = childUtilityProcesses.fork(script, [], { serviceName: 'busy' });
  const ended = new Promise<number>((resolve) => host.onExit(resolve));
  expect(host.kill()).toBe(true);
  // A child ended by a signal has no exit code and is reported with 1.
  expect(await ended).not.toBe(0);
});
