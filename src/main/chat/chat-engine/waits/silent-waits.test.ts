/*
 * Drives a real chat engine with a scripted agent that reports a network wait in its own vague
 * words, and checks that the shown status ends up naming the obstacle. The engine looks at the
 * provider's address or the proxy beside the running turn, so the tests poll the status with
 * `vi.waitFor`. A promise keeps each scripted turn open until the status has been seen. Port 39 of
 * the local machine plays the address where nobody answers.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, test, vi } from 'vitest';
import { harnessFailureIssue } from '../../../../lib/providers/provider-issue.ts';
import { ALONE } from '../../../instances/test-instances.ts';
import { RetrySchedulerService } from '../../../system/retry-scheduler-service.ts';
import { ScriptedDriver } from '../scripted-driver.ts';
import { TEST_PROJECT, testEngine } from '../test-engine.ts';
import { attachRetryScheduler } from './retry-scheduling.ts';

test('an agent that waits for a connection without knowing why it has none shows what its provider’s address tells', async () => {
  const driver = new ScriptedDriver();
  const end = Promise.withResolvers<void>();
  const words = 'The connection was interrupted.';
  const retry = vi.fn();
  driver.play(async (turn) => {
    turn.accept();
    const issue = { ...harnessFailureIssue('fetch failed', 'pi'), message: words };
    retry.mockImplementation(() =>
      turn.emit({ type: 'session.status', sessionId: turn.sessionId, status: { state: 'waiting', issue } }),
    );
    retry();
    await end.promise;
    turn.idle();
  });
  // `getProvider` reads this variable at each call, so assigning it later sends the next look
  // elsewhere.
  let baseURL = 'http://127.0.0.1:39/v1';
  const getProvider = async () => ({ baseURL });
  const baseUrlProviders = Object.assign(Object.create(null), { getProvider });
  await using running = await testEngine([driver], { baseUrlProviders });
  const { engine } = running;
  await running.createThread('thread');
  await engine.sendPrompt(TEST_PROJECT, 'thread', { harnessId: 'pi' }, 'Hello');
  const shown = async () => (await engine.getSessionStatus(TEST_PROJECT, 'thread'))?.issue?.message;
  const reason = expect.stringContaining('Nobody answers at 127.0.0.1:39');
  await vi.waitFor(async () => expect(await shown()).toEqual(reason), 5_000);
  // The same words reported again must not push the explanation out, not even briefly, so this
  // check doesn't poll.
  retry();
  expect(await shown()).toEqual(reason);
  // Its address answers again, and the agent has yet to try.
  const server = createServer((_request, response) => void response.end());
  await new Promise<void>((resolve) => void server.listen(0, '127.0.0.1', resolve));
  // The empty response is enough: a look that succeeds finds no obstacle, and the agent's own
  // words are shown again.
  baseURL = `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`;
  retry();
  await vi.waitFor(async () => expect(await shown()).toBe(words), 5_000);
  server.close();
  end.resolve();
});

test('an agent that gives up without a word of the proxy that its user has left is explained, also while its turn is paused', async () => {
  vi.stubEnv('https_proxy', 'http://127.0.0.1:39');
  const driver = new ScriptedDriver();
  const givesUp = Promise.withResolvers<void>();
  const words = 'Cannot connect to API: ECONNREFUSED: Unable to connect.';
  driver.play(async (turn) => {
    turn.accept();
    const issue = harnessFailureIssue(words, 'pi');
    turn.emit({ type: 'session.status', sessionId: turn.sessionId, status: { state: 'waiting', issue } });
    await givesUp.promise;
    turn.fail(words);
    turn.idle();
  });
  await using running = await testEngine([driver]);
  const { engine } = running;
  // The turn that gives up is planned anew by this scheduler, which is where the expected
  // `autoResumeAt` comes from.
  const retries = new RetrySchedulerService(engine.storage, { instances: ALONE });
  attachRetryScheduler(engine, retries);
  await running.createThread('thread');
  await engine.sendPrompt(TEST_PROJECT, 'thread', { harnessId: 'pi' }, 'Hello');
  const status = () => engine.getSessionStatus(TEST_PROJECT, 'thread');
  const reason = expect.stringMatching(/^The proxy 127\.0\.0\.1:39, .* cannot be reached/);
  await vi.waitFor(async () => expect((await status())?.issue?.message).toEqual(reason), 5_000);
  givesUp.resolve();
  // The explanation takes the place of the message, and the agent's own words stay in `rawError`.
  const issue = expect.objectContaining({ message: reason, rawError: words, autoResumeAt: expect.any(Number) });
  await vi.waitFor(async () => expect(await status()).toMatchObject({ state: 'waiting', issue }), 5_000);
  retries.dispose();
  await retries.flush();
  // The stubbed proxy holds for the whole process and would reach later tests.
  vi.unstubAllEnvs();
});
