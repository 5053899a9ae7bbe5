/*
 * Builds chains of threads in a test engine, lets them ask questions and wait for retries, and
 * checks in which conversation the cards turn up. The threads and their sessions have to be there
 * before the driver emits a question. Retry waits are put straight into the engine's state, and
 * the thread's status then decides whether they are listed.
 */
import { expect, test, vi } from 'vitest';
import type { AgentQuestion } from '../../lib/types/agent-message.ts';
import type { CreateThreadInput } from '../../lib/types/thread.ts';
import type { RetryScheduler } from '../system/retry-scheduler.ts';
import { ScriptedDriver } from './chat-engine/scripted-driver.ts';
import { TEST_PROJECT, testEngine } from './chat-engine/test-engine.ts';
import { listDelegatedAttention } from './delegated-attention-service.ts';
import { registerSession } from './chat-engine/sessions/session-registry.ts';

const sentBy = (initiatorThreadId: string): Partial<CreateThreadInput> => ({
  dispatchOrigin: { initiatorProjectId: TEST_PROJECT, initiatorThreadId, at: 1 },
});

test('what threads wait for is shown in the conversation at the top of their chain, and nowhere between', async () => {
  const driver = new ScriptedDriver();
  await using running = await testEngine([driver]);
  const { engine } = running;
  // `farther` is four links below `asked` and is still shown there, `farthest` is five below and
  // is not. `round` and `about` point at each other, so their chain has no top, and `lost` names a
  // thread that is never created.
  const origins: Record<string, Partial<CreateThreadInput>> = {
    asked: {},
    helper: sentBy('asked'),
    pawn: { coordinatorThreadId: 'helper' },
    round: sentBy('about'),
    about: sentBy('round'),
    lost: sentBy('deleted'),
    far: sentBy('pawn'),
    farther: sentBy('far'),
    farthest: sentBy('farther'),
  };
  for (const [id, origin] of Object.entries(origins)) {
    await engine.threadManager.createThread({
      id,
      projectId: TEST_PROJECT,
      providerId: 'test',
      title: `The ${id}`,
      ...origin,
    });
    // A question arrives with a session id alone, so the session has to be tied to its thread
    // first.
    await engine.threadManager.setSessionId(TEST_PROJECT, id, `${id}-session`, driver.id);
    registerSession(engine, {
      sessionId: `${id}-session`,
      projectId: TEST_PROJECT,
      threadId: id,
      projectPath: engine.storage.root,
      permissionLevel: 'auto_review',
      driverId: driver.id,
      activeTurnId: 'turn',
    });
  }
  const ask = (threadId: string, ...questions: AgentQuestion[]) =>
    driver.emit({ type: 'question.asked', sessionId: `${threadId}-session`, requestId: threadId, questions });
  // One secret among the questions makes the whole request a `secret` card.
  ask('pawn', { prompt: 'Which port?' }, { prompt: 'The key?', secretRequest: true, secretId: 'key' });
  for (const id of ['asked', 'helper', 'round', 'lost', 'farther', 'farthest']) ask(id, { prompt: 'Go on?' });
  // `pawn` and the six others have one request each. Listing before all seven are pending could
  // miss some.
  await vi.waitFor(() => expect(engine.pendingQuestions.size).toBe(7));
  // `asked` has a wait too, but a thread's own cards are left out of its list.
  const waits = ['helper', 'asked'].map((threadId) => ({
    sessionId: `${threadId}-session`,
    projectId: TEST_PROJECT,
    threadId,
    harnessId: driver.id,
    issueKind: 'quota' as const,
    issueMessage: 'Limit reached',
  }));
  engine.state.retryScheduler = { listRetries: async () => waits } as Partial<RetryScheduler> as RetryScheduler;
  // Without this status the wait of `helper` would be filtered out.
  await engine.threadManager.setStatus(TEST_PROJECT, 'helper', 'working-paused');

  const shownIn = (threadId: string) => listDelegatedAttention(engine, TEST_PROJECT, threadId);
  const shown = await shownIn('asked');
  // Questions keep the order in which they were asked, and retries follow them.
  expect(shown.map(({ kind, threadId }) => `${kind} ${threadId}`)).toEqual([
    'secret pawn',
    'question helper',
    'question farther',
    'retry helper',
  ]);
  expect(shown[0]).toMatchObject({ threadTitle: 'The pawn', question: { questions: [{}, { secretId: 'key' }] } });
  expect(shown.at(-1)).toMatchObject({
    requestId: 'retry-helper-session',
    retry: { issueKind: 'quota', message: 'Limit reached' },
  });
  // `helper` set `pawn` to work, yet gets no card for it, since the card goes to the top of the
  // chain.
  expect(await Promise.all(['helper', 'round', 'about'].map(shownIn))).toEqual([[], [], []]);

  // The scheduler lets go of a wait only once the next turn runs.
  await engine.threadManager.setStatus(TEST_PROJECT, 'helper', 'executing');
  // The list of waits is unchanged, so the status alone makes the card go.
  expect((await shownIn('asked')).map(({ kind }) => kind)).not.toContain('retry');
});
