import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, test, vi } from 'vitest';
import { harnessFailureIssue } from '../../../../lib/providers/provider-issue.ts';
import { ScriptedDriver } from '../scripted-driver.ts';
import { TEST_PROJECT, testEngine } from '../test-engine.ts';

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
  retry();
  expect(await shown()).toEqual(reason);
  // Its address answers again, and the agent has yet to try.
  const server = createServer((_request, response) => void response.end());
  await new Promise<void>((resolve) => void server.listen(0, '127.0.0.1', resolve));
  baseURL = `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`;
  retry();
  await vi.waitFor(async () => expect(await shown()).toBe(words), 5_000);
  server.close();
  end.resolve();
});
