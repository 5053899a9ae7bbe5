/*
 * One long scenario drives `send` of the `direct-reply` unit on an engine with a scripted driver
 * and two threads, `speaker` and `group`. It goes from refused input to a reply written in the
 * speaker's own thread, a replacement of it, replies sent from the other thread, a driver that
 * fails and a target that is leaving or archived. The steps share one engine, so their order
 * matters: the later counts of prompts and records include what the earlier steps left.
 */
import { expect, test, vi } from 'vitest';
import { leavingStatement } from '../../../database/repositories/history-repo.ts';
import { answer, ScriptedDriver } from '../scripted-driver.ts';
import { TEST_PROJECT, testEngine } from '../test-engine.ts';

/**
 * The excerpt has 600 characters, 100 more than a stored quote keeps, so a cut quote can be told
 * from the full one.
 */
const target = {
  projectId: TEST_PROJECT,
  threadId: 'speaker',
  title: 'Totals',
  speakerName: 'Ada',
  messageId: 'm:1',
  excerpt: 'x'.repeat(600),
};

test('an answer to a message reaches the thread that spoke, with a quote where the user wrote it', async () => {
  const driver = new ScriptedDriver();
  const delegations = { open: async () => [], markDirectReply: vi.fn(), takeDirectReply: vi.fn(() => true) };
  await using running = await testEngine([driver], { delegations });
  const { engine } = running;
  await running.createThread('speaker');
  await running.createThread('group');
  const send = (fromThreadId: string, text: string, rest = {}) =>
    engine.units['direct-reply'].send({
      fromProjectId: TEST_PROJECT,
      fromThreadId,
      target,
      text,
      attachments: [],
      ...rest,
    });
  await expect(send('group', '  ')).rejects.toThrow('A reply needs something to say.');
  await expect(send('group', 'Hi', { target: { ...target, projectId: 'other' } })).rejects.toThrow(
    'That conversation no longer exists.',
  );

  // The stored quote ends after 500 characters, while the prompt below must still carry all 600.
  const quote = {
    type: 'reply',
    threadId: 'speaker',
    speakerName: 'Ada',
    repliedMessageId: 'm:1',
    excerpt: 'x'.repeat(500),
  };
  const own = await send('speaker', 'Are they right?');
  expect(own.parts).toMatchObject([
    { ...quote, id: `direct-reply-${own.id}-reply` },
    { type: 'text', text: 'Are they right?' },
  ]);
  expect(driver.prompts[0]?.text).toMatch(/^[^]*> x{600}[^]*Are they right\?$/);
  expect(delegations.markDirectReply).not.toHaveBeenCalled();
  await expect
    .poll(async () => (await engine.threadManager.getThread(TEST_PROJECT, 'speaker'))?.status)
    .toBe('completed');
  const [kept] = await engine.threadManager.loadMessageRecords(TEST_PROJECT, 'speaker');
  expect(kept?.parts, 'the quote stays when the turn is written down').toMatchObject([
    quote,
    { type: 'text', text: 'Are they right?' },
  ]);

  // With `replaces`, the first question and its answer go: only the new id and one assistant
  // message are left.
  const again = await send('speaker', 'Are they really right?', { replaces: own.id });
  await expect
    .poll(async () => (await engine.threadManager.getThread(TEST_PROJECT, 'speaker'))?.status)
    .toBe('completed');
  const now = await engine.threadManager.loadMessageRecords(TEST_PROJECT, 'speaker');
  expect(now.map(({ id, role }) => (role === 'user' ? id : role))).toEqual([again.id, 'assistant']);

  driver.play(answer('Yes.'));
  await send('group', '', { attachments: [{ mime: 'image/png', url: 'file:///a.png', filename: 'a.png' }] });
  // Two prompts came from `speaker` and this is the third. Its empty text passes because there is
  // an attachment, unlike the blank text refused above.
  expect(driver.prompts).toHaveLength(3);
  const [shown] = await engine.threadManager.loadMessageRecords(TEST_PROJECT, 'group');
  expect(shown?.parts).toMatchObject([quote, { type: 'text', text: '' }, { type: 'file', filename: 'a.png' }]);
  expect(delegations.takeDirectReply).not.toHaveBeenCalled();
  // The driver fails once, yet `send` resolves; the failure shows in the status of the target
  // thread.
  vi.spyOn(driver, 'sendPrompt').mockRejectedValueOnce(new Error('Not signed in'));
  await send('group', 'And now?');
  const status = async () => (await engine.threadManager.getThread(TEST_PROJECT, 'speaker'))?.status;
  expect(await status(), 'the words are there, and so is the failure').toBe('failed');
  // Cleared so that the assertion at the end sees only calls made by the refused sends.
  delegations.takeDirectReply.mockClear();

  await engine.database.transactionViaWorker([leavingStatement('speaker', true)]);
  await expect(send('group', 'Still there?')).rejects.toThrow('This thread was deleted');
  await engine.database.transactionViaWorker([leavingStatement('speaker', false)]);
  engine.database.run('UPDATE threads SET archived = 1 WHERE id = ?', 'speaker');
  await expect(send('group', 'Still there?')).rejects.toThrow('Unarchive this thread');
  expect(delegations.takeDirectReply, 'the next report is brought back again').toHaveBeenCalledWith('speaker');
  // The two are the attachment and "And now?"; the refused replies left no record.
  expect(await engine.threadManager.loadMessageRecords(TEST_PROJECT, 'group')).toHaveLength(2);
});
