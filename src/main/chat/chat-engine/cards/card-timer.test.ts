import { expect, test, vi } from 'vitest';
import { TEST_PROJECT, testEngine } from '../test-engine.ts';
import { startRequestCountdown } from './card-timer.ts';

test('a card that ran out is told of as answered only once its answer got there', async () => {
  await using running = await testEngine([]);
  const { engine } = running;
  const config = await engine.storage.getConfig();
  vi.spyOn(engine.storage, 'getConfig').mockResolvedValue({ ...config, questionTimeoutMs: 20 });
  const told = vi.fn();
  Object.assign(engine.state, { lastUserActivityAt: 1, autoAnswerRecorder: told });
  const request = { id: 'card', sessionId: 'session', permission: 'bash', patterns: ['rm -r maps'], metadata: {} };
  const runOut = async (answer: () => Promise<void>): Promise<void> => {
    const answered = vi.fn(answer);
    const place = { projectId: TEST_PROJECT, threadId: 'thread' };
    await startRequestCountdown(engine, place, request, () => true, answered);
    await vi.waitFor(() => expect(answered).toHaveBeenCalled());
  };
  await runOut(() => Promise.reject(new Error('The machine is out of reach.')));
  expect(told).not.toHaveBeenCalled();
  await runOut(() => Promise.resolve());
  expect(told).toHaveBeenCalledOnce();
});
