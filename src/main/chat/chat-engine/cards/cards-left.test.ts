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

test('what the user says in another instance takes the place of the answer to a question that was left here', async () => {
  const driver = new ScriptedDriver();
  await using fixture = await testEngine([driver]);
  const { engine, announced, events } = fixture;
  for (const threadId of ['spoken', 'silent']) {
    await fixture.createThread(threadId);
    await engine.threadManager.setSessionId(TEST_PROJECT, threadId, threadId, 'pi');
    registerSession(engine, {
      sessionId: threadId,
      projectId: TEST_PROJECT,
      threadId,
      projectPath: engine.storage.root,
      permissionLevel: 'auto_review',
      driverId: 'pi',
    });
    const questions = [{ prompt: 'Go on?' }];
    driver.emit({ type: 'question.asked', sessionId: threadId, requestId: threadId, questions });
  }
  await vi.waitFor(() => expect(events.filter(({ type }) => type === 'question.asked')).toHaveLength(2));
  announced.push = (thread: Thread) => {
    settleCardsLeft(engine, thread);
    return 0;
  };
  await engine.threadManager.upsertMessages(TEST_PROJECT, 'spoken', [
    { id: 'message', role: 'user', origin: 'user', parts: [], createdAt: Date.now() + 1 },
  ]);
  for (const threadId of ['spoken', 'silent'])
    await engine.threadManager.setStatus(TEST_PROJECT, threadId, 'completed');
  await vi.waitFor(() => expect(driver.replies).toEqual([{ requestId: 'spoken', reply: 'rejected' }]));
  await vi.waitFor(() => expect(engine.threadManager.findThread('silent')?.status).toBe('awaiting_approval'));
  expect(engine.threadManager.findThread('spoken')?.status).toBe('completed');

  // News from before that come late.
  const silent = await engine.threadManager.getThread(TEST_PROJECT, 'silent');
  if (silent) settleCardsLeft(engine, { ...silent, status: 'interrupted' });
  expect(engine.pendingQuestions.size).toBe(1);
});
