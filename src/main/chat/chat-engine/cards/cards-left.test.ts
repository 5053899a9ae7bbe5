import { expect, test, vi } from 'vitest';
import type { Thread } from '../../../../lib/types/thread.ts';
import { ScriptedDriver } from '../scripted-driver.ts';
import { registerSession } from '../sessions/session-registry.ts';
import { TEST_PROJECT, testEngine } from '../test-engine.ts';
import { settleCardsLeft } from './cards-left.ts';

test('a stop refuses what an earlier turn asked in another instance, and here only ends the turn', async () => {
  const driver = new ScriptedDriver();
  driver.abort = async (_path, sessionId) => driver.emit({ type: 'session.idle', sessionId });
  await using fixture = await testEngine([driver]);
  const { engine, announced, events } = fixture;
  const session = {
    projectId: TEST_PROJECT,
    projectPath: engine.storage.root,
    permissionLevel: 'auto_review',
  } as const;
  for (const [threadId, activeTurnId] of [
    ['here', 'turn'],
    ['elsewhere', undefined],
  ] as const) {
    await fixture.createThread(threadId);
    await engine.threadManager.setSessionId(TEST_PROJECT, threadId, threadId, 'pi');
    await engine.threadManager.setStatus(TEST_PROJECT, threadId, 'executing');
    registerSession(engine, {
      ...session,
      sessionId: threadId,
      threadId,
      driverId: 'pi',
      ...(activeTurnId && { activeTurnId }),
    });
    driver.emit({
      type: 'question.asked',
      sessionId: threadId,
      requestId: threadId,
      questions: [{ prompt: 'Go on?' }],
    });
  }
  await vi.waitFor(() => expect(events.filter(({ type }) => type === 'question.asked')).toHaveLength(2));
  announced.push = (thread: Thread) => {
    settleCardsLeft(engine, thread);
    return 0;
  };
  await engine.abort(TEST_PROJECT, 'here');
  expect(driver.replies).toEqual([]);
  await engine.threadManager.setStatus(TEST_PROJECT, 'elsewhere', 'interrupted');
  await vi.waitFor(() => expect(driver.replies).toEqual([{ requestId: 'elsewhere', reply: 'rejected' }]));
});
