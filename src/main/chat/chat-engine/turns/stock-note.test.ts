/*
 * Checks the note that is shown while a turn's checkpoint opens. The test holds beginTurn back
 * with one promise, learns from another that it was called, lets a second pass, and then releases
 * it to see the note go.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { ScriptedDriver } from '../scripted-driver.ts';
import { TEST_PROJECT, testEngine } from '../test-engine.ts';

afterEach(() => void vi.useRealTimers());

test('who waits for the files of a large project reads that, until the agent is asked', async () => {
  const driver = new ScriptedDriver();
  await using running = await testEngine([driver]);
  const { engine, checkpoints, events } = running;
  await running.createThread('thread');
  driver.play((turn) => turn.accept());
  // Only intervals are faked, so the note's repeating timer follows the test's clock while
  // timeouts keep real time.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] });
  const [asked, read] = [Promise.withResolvers<void>(), Promise.withResolvers<void>()];
  const beginTurn = checkpoints.beginTurn.bind(checkpoints);
  checkpoints.beginTurn = async (turn) => {
    asked.resolve();
    await read.promise;
    return beginTurn(turn);
  };
  checkpoints.takingStock = async () => ({ files: 200_000, largest: { folder: 'usr/lib', files: 120_000 } });
  const statuses = () => events.flatMap((event) => (event.type === 'session.status' ? [event.status] : []));
  const sent = engine.sendPrompt(TEST_PROJECT, 'thread', { harnessId: driver.id }, 'Build it.');
  await asked.promise;
  // Matches the note's interval of 1,000 ms; 200,000 files are well above the 100 below which
  // nothing is told.
  await vi.advanceTimersByTimeAsync(1_000);
  await vi.waitFor(() =>
    expect(statuses().map(({ note }) => note)).toEqual(['Taking stock of 200,000 files, 120,000 of them in usr/lib']),
  );
  read.resolve();
  await sent;
  await vi.waitFor(() => expect(statuses().at(-1)?.note).toBeUndefined());
});
