/*
 * Runs real worker threads from scripts held in data URLs, so no worker file is needed. The first
 * test sends one lane through an answer, a failure, a full queue, a lost worker and a hang, in
 * that order, and so shows that the same lane recovers. The second starts a fresh thread for each
 * way a single job can end.
 */
import { expect, test } from 'vitest';
import { runWorker, WorkerLane } from './worker-lane.ts';

const script = (source: string): URL =>
  new URL(
    `data:text/javascript,${encodeURIComponent(`import { parentPort, workerData } from 'node:worker_threads';\n${source}`)}`,
  );
const answering = script(`parentPort.on('message', text => {
  if (text === 'hang') for (;;);
  if (text === 'crash') process.exit(1);
  parentPort.postMessage(text === 'fail' ? { error: 'no such file' } : { value: text + '!' });
});`);

test('a lane answers in order, and a lost worker fails what waits on it but not what comes later', async () => {
  const lane = new WorkerLane<string, string>(answering, { name: 'Sizing', deadlineMs: 1_000, maxQueued: 2 });
  // With `maxQueued` 2, `a` goes straight to the worker and leaves the queue, `fail` and `c` fill
  // it, and `d` is refused at once.
  expect(await Promise.allSettled([lane.run('a'), lane.run('fail'), lane.run('c'), lane.run('d')])).toMatchObject([
    { value: 'a!' },
    { reason: { message: 'no such file' } },
    { value: 'c!' },
    { reason: { message: 'Sizing is busy' } },
  ]);
  expect(await Promise.allSettled([lane.run('crash'), lane.run('b')])).toMatchObject([
    { reason: { message: 'Sizing worker exited' } },
    { reason: { message: 'Sizing worker exited' } },
  ]);
  // The crash cleared the lane's worker, so this request starts a new one.
  expect(await lane.run('e')).toBe('e!');
  await expect(lane.run('hang')).rejects.toThrow('Sizing timed out');
});

test("a single job ends with its answer, its limit or its caller's patience", async () => {
  const options = { deadlineMs: 5_000 };
  // The interval keeps the thread alive, so the promise must settle on the message, not on the
  // exit.
  expect(
    await runWorker(
      script('parentPort.postMessage({ value: workerData * 2 }); setInterval(() => {}, 1000);'),
      21,
      options,
    ),
  ).toBe(42);
  await expect(runWorker(script('parentPort.postMessage({ error: "bad input" });'), 0, options)).rejects.toThrow(
    'bad input',
  );
  await expect(runWorker(script('throw new Error("broken");'), 0, options)).rejects.toThrow('broken');
  await expect(runWorker(script(''), 0, options)).rejects.toThrow('ended without an answer');
  await expect(runWorker(script('for (;;);'), 0, { deadlineMs: 200 })).rejects.toThrow('took too long');
  await expect(runWorker(script('for (;;);'), 0, { ...options, signal: AbortSignal.timeout(200) })).rejects.toThrow(
    'timeout',
  );
});
