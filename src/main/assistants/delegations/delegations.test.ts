import { expect, test } from 'vitest';
import { ASSISTANT_SPACE_ID } from '../../../lib/types/thread.ts';
import type { ThreadCorpusListener } from '../../system/thread-broadcast.ts';
import { answer, ScriptedDriver, type TurnScript } from '../../chat/chat-engine/scripted-driver.ts';
import { testAssistants } from '../test-assistants.ts';
import { delegationAuthor } from './orvo-delegations.ts';
import { startDelegations } from './start-delegations.ts';

const SETTINGS = { harnessId: 'pi', providerId: 'test', modelId: 'model' };
const fails: TurnScript = (turn) => {
  turn.accept();
  turn.fail('Invalid tool schema');
  turn.idle();
};

test('the conversation that handed work on reads its answer once, and how it ended without one', async () => {
  const driver = new ScriptedDriver();
  await using it = await testAssistants([driver]);
  const { engine } = it.chat;
  const listeners: ThreadCorpusListener[] = [];
  const delegations = startDelegations(
    engine,
    {
      subscribeThreadCorpus: (listener) => (listeners.push(listener), () => undefined),
      broadcastThreadUpdate: () => {},
    },
    it.manager,
  );
  const orvo = await it.addTask(it.addAssistant({ name: 'Orvo' }));
  const assistantId = it.addAssistant({ color: '#aabbcc' });
  const run = await it.addTask(assistantId);
  const handOn = () =>
    delegations.remember({
      runThreadId: run.id,
      orvoThreadId: orvo.id,
      assistantName: 'Kim',
      author: delegationAuthor(it.manager.getAssistant(assistantId)!),
    });
  const lines = async () =>
    (await engine.threadManager.loadMessages(ASSISTANT_SPACE_ID, orvo.id)).map(({ parts, author }) => [
      author?.name,
      author?.threadId,
      ...parts.map((part) => part.type === 'text' && part.text),
    ]);
  const go = (script: TurnScript) => {
    driver.play(script);
    return engine.sendPrompt(ASSISTANT_SPACE_ID, run.id, SETTINGS, 'Go');
  };

  handOn();
  await it.manager.updateAssistant(assistantId, { name: 'Kimberly' });
  const [followed] = listeners;
  for (const message of ['Used up', 'Still used up']) {
    const issue = { kind: 'quota', message, harnessId: 'pi', retryable: true } as const;
    engine.sessionStatuses.set('paused', { state: 'waiting', issue });
    followed?.updated({ ...run, status: 'working-paused', sessionId: 'paused' });
  }
  await expect.poll(lines).toEqual([['Kimberly', run.id, `Waiting to retry: Still used up\n\n@thread:${run.id}`]]);
  await go(answer('Notes. <assistant_result>Two letters.</assistant_result>'));
  await expect.poll(lines).toEqual([['Kimberly', run.id, 'Two letters.']]);

  handOn();
  delegations.markDirectReply(run.id);
  await go(answer('Only for you.'));
  await expect.poll(() => delegations.has(run.id)).toBe(false);
  handOn();
  await go(fails);
  await expect
    .poll(lines)
    .toEqual([['Kimberly', run.id, expect.stringMatching(/^Kim could not finish the work: .+\n\n@thread:/)]]);
});
