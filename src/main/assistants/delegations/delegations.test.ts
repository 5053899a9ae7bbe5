/*
 * Plays scripted turns in an assistant's thread and checks what the conversation that handed over
 * the work shows of them. The work is handed over several times on the same run thread, and a
 * later outcome takes the place of the earlier line, so one line is expected throughout. The steps
 * build on each other and cannot be reordered.
 */
import { expect, test } from 'vitest';
import { ASSISTANT_SPACE_ID } from '../../../lib/types/thread.ts';
import { answer, ScriptedDriver, type TurnScript } from '../../chat/chat-engine/scripted-driver.ts';
import { owedReports, testAssistants } from '../test-assistants.ts';
import { delegationAuthor } from './orvo-delegations.ts';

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
  const owed = owedReports(it);
  engine.workDone.add(({ id, status }) => owed.settle(id, status));
  const orvo = await it.addTask(it.addAssistant({ name: 'Orvo' }));
  const assistantId = it.addAssistant({ color: '#aabbcc' });
  const run = await it.addTask(assistantId);
  const handOn = () =>
    owed.add({
      runThreadId: run.id,
      at: 1,
      requestingProjectId: ASSISTANT_SPACE_ID,
      requestingThreadId: orvo.id,
      title: 'Letters',
      vantleName: 'this computer',
      teammate: delegationAuthor(it.manager.getAssistant(assistantId)!),
    });
  // A part that is not text would show up as false here, so the comparisons also catch unexpected
  // parts.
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

  await handOn();
  // The rename comes after the handover copied the author, yet the lines below are expected under
  // the new name.
  await it.manager.updateAssistant(assistantId, { name: 'Kimberly' });
  for (const reason of ['Used up', 'Still used up']) await owed.tellWait(run.id, reason);
  await expect.poll(lines).toEqual([['Kimberly', run.id, `Waiting to retry: Still used up\n\n@thread:${run.id}`]]);
  // The text inside the result tags is what reaches the other conversation; 'Notes.' stays in the
  // run's thread, and the waiting line is gone.
  await go(answer('Notes. <assistant_result>Two letters.</assistant_result>'));
  await expect.poll(lines).toEqual([['Kimberly', run.id, 'Two letters.']]);

  await handOn();
  // The answer to a direct reply is not told in the other conversation. A line that does not come
  // cannot be waited for, so the test polls the file of owed reports until it is empty.
  owed.markDirectReply(run.id);
  await go(answer('Only for you.'));
  await expect.poll(() => engine.storage.read('orchestration/owed-reports.json')).toMatchObject({ reports: [] });
  await handOn();
  await go(fails);
  await expect
    .poll(lines)
    .toEqual([['Kimberly', run.id, expect.stringMatching(/^Kimberly could not finish the work: .+\n\n@thread:/)]]);

  // The app was closed meanwhile, and a follow-up that nobody took changes nothing.
  await handOn();
  // The second handover returns a function that takes it back; calling it must leave the first one
  // owed.
  await (
    await handOn()
  )();
  await engine.threadManager.setStatus(ASSISTANT_SPACE_ID, run.id, 'interrupted', { error: 'The app was closed.' });
  // A fresh instance has to find the owed report in storage, as it would after a restart.
  await owedReports(it).settleLeftBehind();
  expect(await lines()).toEqual([['Kimberly', run.id, 'Kimberly stopped before finishing (interrupted).']]);
  // Nothing is handed over again here: the answer after the interruption still replaces the line
  // about it.
  await go(answer('Three letters.'));
  await expect.poll(lines).toEqual([['Kimberly', run.id, 'Three letters.']]);
});
