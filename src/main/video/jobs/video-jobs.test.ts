/*
 * Takes one VideoJobs through its whole life in a single test: success, cancelling, the deadline,
 * the limit on records and forgetting. The steps build on each other, and the count at the end
 * covers all of them.
 */
import { expect, it, vi } from 'vitest';
import { VideoJobs } from './video-jobs.ts';

const services = { register: () => 'id', unregister: vi.fn() };
/**
 * Ends in no other way than by an abort.
 */
const untilAborted = ({ signal }: { signal: AbortSignal }) =>
  new Promise<never>((_, reject) => signal.addEventListener('abort', () => reject(new Error('stopped'))));

it('runs one job at a time, tells how each ended, and keeps the last ones', async () => {
  const jobs = new VideoJobs(services);
  const last = () => jobs.list('p', 't').at(-1);
  const draw: Parameters<VideoJobs['start']>[4] = async ({ update }) => {
    // Beyond the range on purpose; progress is held to 1.
    update(1.7, 'Drawing');
    return { files: ['a.mp4'] };
  };
  const first = jobs.start('p', 't', 'export', '/root', draw, 'films/a');
  expect(first).toMatchObject({ film: 'films/a', state: 'running', stage: 'Starting', progress: 0, files: [] });
  // Another project and thread have to wait as well.
  expect(() => jobs.start('p2', 't2', 'export', '/', untilAborted)).toThrow('Another video job is running.');
  await vi.waitFor(() => expect(last()).toMatchObject({ state: 'completed', progress: 1, files: ['a.mp4'] }));

  const { id } = jobs.start('p', 't', 'export', '/', untilAborted);
  expect(() => jobs.cancel('p', 'other', id)).toThrow('Video job does not belong to this thread');
  expect(jobs.cancel('p', 't', id)).toBe(true);
  await vi.waitFor(() => expect(last()).toMatchObject({ state: 'cancelled', error: 'Video job cancelled' }));
  // Cancelling a job that has ended answers false and leaves its state alone.
  expect([jobs.cancel('p', 't', first.id), jobs.list('p', 't')[0]?.state]).toEqual([false, 'completed']);

  vi.useFakeTimers();
  jobs.start('p', 't', 'track', '/', (context) => {
    // Progress at minute 29 moves the deadline from minute 30 to 59, so the job still runs at 58.
    setTimeout(() => context.update(0.5, 'Half of it'), 29 * 60_000);
    return untilAborted(context);
  });
  await vi.advanceTimersByTimeAsync(58 * 60_000);
  expect(last()?.state).toBe('running');
  await vi.advanceTimersByTimeAsync(60_000);
  vi.useRealTimers();
  await vi.waitFor(() =>
    expect(last()).toMatchObject({ state: 'failed', error: expect.stringContaining('for 30 minutes') }),
  );

  for (let index = 0; index < 33; index++) {
    jobs.start('p', 't', `job ${index}`, '/', async () => ({}));
    await vi.waitFor(() => expect(last()?.state).toBe('completed'));
  }
  expect(jobs.list('p', 't').map(({ operation }) => operation)).toHaveLength(32);
  // 33 jobs were started and 32 records are kept, so `job 0` is gone along with the earlier ones.
  expect(jobs.list('p', 't')[0]?.operation).toBe('job 1');
  jobs.start('p', 't', 'export', '/', untilAborted);
  await jobs.forget('p', 't');
  expect([jobs.isBusy(), jobs.list('p', 't')]).toEqual([false, []]);
  // Three jobs before the loop, 33 in it and one after it.
  expect(services.unregister).toHaveBeenCalledTimes(37);
});
