import { expect, test, vi } from 'vitest';
import { VantleConnectionError } from '../ssh/connection-failure.ts';
import { AttachedService } from './attached-service.ts';
import { decodeAnswer } from './service-answers.ts';

/** Does what each line asks for, one after the other. */
const PROGRAM = `
(async () => {
  for await (const line of require('readline').createInterface({ input: process.stdin })) {
    const [word, text] = line.split(' ');
    if (word === 'say') process.stdout.write(text.replaceAll('|', '\\n'));
    if (word === 'wait') {
      await new Promise((resolve) => setTimeout(resolve, Number(text)));
      process.stdout.write('late\\n');
    }
    if (word === 'fail') { process.stderr.write('No room\\n'); process.exit(3); }
    if (word === 'lose') { process.stderr.write('Timeout, server far not responding.\\n'); process.exit(255); }
    if (word === 'warn') { process.stderr.write('bash: warning: setlocale: cannot change locale\\n'); process.stdout.write('ok\\n'); }
    if (word === 'drop') process.exit(255);
    if (word === 'flood') for (let at = 0; at < 17; at += 1) process.stdout.write('x'.repeat(1024 ** 2));
  }
})();`;

async function start(signal = new AbortController().signal) {
  const dispose = vi.fn(async () => undefined);
  const launch = { executable: process.execPath, args: ['-e', PROGRAM], env: {}, dispose };
  return { service: await AttachedService.start(launch, signal), dispose };
}

test('Each request gets its own answer, however the answers arrive', async () => {
  const { service, dispose } = await start();
  // The first answer comes in two pieces, and the second together with its end and an empty line.
  const answers = ['say fir', 'say st||second|', 'say third|'].map((line) => service.request(line, 9_000));
  expect(await Promise.all(answers.slice(0, 2))).toEqual(['first', 'second']);
  expect(await answers[2]).toBe('third');
  const last = service.request('say last|', 9_000);
  service.retire();
  expect(await last).toBe('last');
  await service.ended;
  expect(dispose).toHaveBeenCalledOnce();
  await expect(service.request('say no|', 9_000)).rejects.toThrow('The Vantle channel closed.');
});

test('A request has its time from when its turn comes, and one that takes longer ends all', async () => {
  const { service } = await start();
  const long = service.request('wait 700', 9_000);
  expect(await Promise.all([long, service.request('say short|', 600)])).toEqual(['late', 'short']);
  const waiting = [service.request('wait 2000', 100), service.request('say next|', 9_000)];
  // A turn waits for a lost connection.
  const late = { reason: { message: 'The Vantle did not answer in time.', kind: 'network' } };
  expect(await Promise.allSettled(waiting)).toMatchObject([late, late]);
});

test('Whoever waits learns why it ended', async () => {
  for (const [line, reason] of [
    ['fail', 'No room'],
    ['lose', 'The connection to the Vantle was lost.'],
    ['flood', 'The Vantle answer exceeded the size limit.'],
  ] as const) {
    const { service } = await start();
    const waiting = service.request(line, 9_000);
    await expect(waiting).rejects.toThrow(reason);
    // A turn that was to begin waits for the line.
    expect(await waiting.catch((error: unknown) => error instanceof VantleConnectionError)).toBe(line === 'lose');
  }
  // A client that shares its connection says nothing of the loss, whatever the shell had to say before.
  const { service: shared } = await start();
  for (const line of ['warn', 'say ok|']) expect(await shared.request(line, 9_000)).toBe('ok');
  await expect(shared.request('drop', 9_000)).rejects.toThrow('The connection to the Vantle was lost.');
  const { service: cut } = await start();
  const unheard = [cut.request('lose', 9_000), cut.request('x'.repeat(1024 ** 2), 9_000)];
  const lost = { reason: { message: expect.stringContaining('was lost'), kind: 'network' } };
  expect(await Promise.allSettled(unheard)).toMatchObject([lost, lost]);

  const closing = new AbortController();
  const { service, dispose } = await start(closing.signal);
  const waiting = service.request('wait 5000', 9_000);
  closing.abort(new Error('The app is closing.'));
  await expect(waiting).rejects.toThrow('The app is closing.');
  await service.ended;
  expect(dispose).toHaveBeenCalledOnce();
});

test('A full disk says what to do', () => {
  const refusal = JSON.stringify({ ok: false, error: 'ENOSPC: no space left on device, write' });
  expect(() => decodeAnswer(refusal)).toThrow('The disk of the Vantle is full. Free some space there');
});
