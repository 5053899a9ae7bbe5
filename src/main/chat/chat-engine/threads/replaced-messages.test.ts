/*
 * Runs a test engine against scripted agent drivers to pin down what deleting or replacing
 * messages does to a thread. A test scripts the coming turns with play, sends prompts, polls the
 * stored thread status until the turn has settled, and then calls replaceFrom or deleteMessages.
 * What came of it is read from three sides: the stored message records, the prompts the driver
 * received, and spies or overridden driver methods that show which sessions, names and file
 * changes were touched. Turns run on after sendPrompt returns, so the polling between steps is
 * what keeps their order.
 */
import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { expect, onTestFinished, test, vi } from 'vitest';
import { messageId } from '../../../../lib/ids.ts';
import type { AgentMessage } from '../../../../lib/types/agent-message.ts';
import { APP_CLOSED_QUESTION_MESSAGE } from '../../../../lib/types/checkpoint.ts';
import type { ParkedSession } from '../../../../lib/types/driver.ts';
import { needOf } from '../../../../lib/workspace/thread-needs.ts';
import { writeConversationFile } from '../prompts/conversation-file.ts';
import { persistStreamedTurnWork } from '../events/streamed-work.ts';
import { answer, ScriptedDriver } from '../scripted-driver.ts';
import { TEST_PROJECT, testEngine } from '../test-engine.ts';
import { sendContinuation } from '../turns/continuation-turn.ts';
import type { PromptOptions } from '../turns/turn-preparation.ts';
import { ensureSession } from './thread-session.ts';
import { tearDownThread } from './thread-teardown.ts';

// Goes through the refused replacement first and the accepted one second, on the same thread, so
// that the second half also shows that the refusal left the thread fit for use.
test('a message takes the place of another once it is taken; refused, it leaves question, answer and what the agent knows', async () => {
  const driver = new ScriptedDriver();
  await using running = await testEngine([driver]);
  const { engine } = running;
  const thread = await running.createThread('thread');
  const ids = [TEST_PROJECT, 'thread'] as const;
  // The callback of replaceFrom gets options that must reach sendPrompt for the prompt to count as
  // a replacement. They are spread before userMessageId, so the id given here wins.
  const send = (text: string, userMessageId: string, instead: PromptOptions = {}) =>
    engine.sendPrompt(...ids, thread.settings ?? {}, text, { ...instead, userMessageId });
  // Either end will do here, as this only waits until the turn no longer runs. What came of it is
  // checked by the texts afterwards.
  const rests = () =>
    expect.poll(async () => (await engine.threadManager.getThread(...ids))?.status).toMatch(/completed|failed/);
  // Reads the first part of each record only and gives an empty string for anything but text, so a
  // record without text still shows up in the list instead of vanishing from it.
  const said = async () =>
    (await engine.threadManager.loadMessageRecords(...ids)).map(({ parts: [part] }) =>
      part?.type === 'text' ? part.text : '',
    );

  // The first script answers 'How?', the second throws as the replacement is handed to the agent.
  // Prompts after these two find no script left and are answered with 'Done.', which the lists
  // below count on.
  driver.play(answer('Use a queue.'), () => {
    throw new Error('Claude Code is not signed in.');
  });
  await send('How?', 'question');
  await rests();
  const again = (text: string, id: string) =>
    engine.units['threads-delete'].replaceFrom(...ids, 'question', id, (instead) => send(text, id, instead));
  // The error of the driver must come through replaceFrom to the caller, and the question must be
  // back together with its answer by the time the promise rejects.
  await expect(again('How, in short?', 'again')).rejects.toThrow('not signed in');
  expect(await said()).toEqual(['How?', 'Use a queue.']);

  // A further prompt shows what the agent is told after the refusal: its recap has to carry the
  // old answer, or the agent would go on without knowing what the thread still displays.
  await send('Why?', 'why');
  await rests();
  expect(driver.prompts.at(-1)?.historyRecap).toContain('Use a queue.');
  // What a kill would find on the way.
  const seen: string[][] = [];
  const { transcripts } = engine.threadManager;
  // Both writing methods are wrapped so that the stored texts are noted after each write. An order
  // of writes that leaves the thread without the old and the new message for a moment would show
  // up in the list.
  for (const write of ['upsertMessages', 'deleteMessages'] as const) {
    // Bound to its object, since it is called on its own below and would otherwise lose its this.
    const original = transcripts[write].bind(transcripts) as (...args: unknown[]) => Promise<never>;
    transcripts[write] = async (...args: unknown[]) => {
      // The write has to be finished before the texts are read, or the list would show the state
      // before it.
      const written = await original(...args);
      seen.push(await said());
      return written;
    };
  }
  // Set up after the refused attempt, so the calls counted are those of the replacement that
  // succeeds.
  const forgetNames = vi.spyOn(engine.checkpointManager, 'forgetNames');
  await again('How, in short?', 'again');
  await rests();
  // Polled, because the names may be forgotten after the turn has come to rest. 'How?' and 'Why?'
  // both went with the replacement, so both texts are handed over in one call.
  await expect.poll(() => forgetNames.mock.calls).toEqual([['thread', ['How?', 'Why?']]]);
  // The first write adds the new message beside the four old texts, the second removes those four
  // at once. In between the thread holds too much rather than too little. Later writes belong to
  // the new answer, hence the slice.
  expect(seen.slice(0, 2)).toEqual([['How?', 'Use a queue.', 'Why?', 'Done.', 'How, in short?'], ['How, in short?']]);
  expect(await said()).toEqual(['How, in short?', 'Done.']);
});

// The callback itself sends another message before it fails, which puts a foreign message into the
// thread between the start of the replacement and its refusal.
test('a refused message takes nothing along that was sent meanwhile', async () => {
  const driver = new ScriptedDriver({ holdsTurns: true });
  await using running = await testEngine([driver]);
  const { engine } = running;
  const { settings = {} } = await running.createThread('thread');
  const ids = [TEST_PROJECT, 'thread'] as const;
  const send = (text: string, userMessageId: string) => engine.sendPrompt(...ids, settings, text, { userMessageId });
  const status = async () => (await engine.threadManager.getThread(...ids))?.status;
  // The second turn is accepted and never brought to an end, so 'other' gets no answer and the
  // thread ends with three records.
  driver.play(answer('Use a queue.'), (turn) => turn.accept());
  await send('How?', 'question');
  await expect.poll(status).toBe('completed');
  const again = engine.units['threads-delete'].replaceFrom(...ids, 'question', 'again', async () => {
    await send('And test it.', 'other');
    throw new Error('Claude Code is not signed in.');
  });
  await expect(again).rejects.toThrow('not signed in');
  const left = await engine.threadManager.loadMessageRecords(...ids);
  // Ids of answers are not known beforehand, so their role is listed in place of the id. The
  // restored pair comes before 'other', which was sent later and must survive the restoring.
  expect(left.map(({ id, role }) => (role === 'user' ? id : role))).toEqual(['question', 'assistant', 'other']);
});

// Two failures meet here: the driver refuses the new message, and the first attempt to save what
// was there before fails as well. The saving has to be tried again until it works.
test('what a message was to take the place of is back as soon as a full disk has room for it', async () => {
  const driver = new ScriptedDriver();
  await using running = await testEngine([driver]);
  const { engine } = running;
  const { settings = {} } = await running.createThread('thread');
  const ids = [TEST_PROJECT, 'thread'] as const;
  driver.play(answer('Use a queue.'), () => {
    throw new Error('No space left on device');
  });
  await engine.sendPrompt(...ids, settings, 'How?', { userMessageId: 'question' });
  await expect.poll(async () => (await engine.threadManager.getThread(...ids))?.status).toBe('completed');
  const said = await engine.threadManager.loadMessageRecords(...ids);
  // A few words still find room.
  const note: AgentMessage = { id: 'note', role: 'assistant', parts: [], createdAt: Date.now() + 60_000 };
  // Registered before the clock is replaced, so that the real timers return even if an expectation
  // fails halfway and the later call is not reached.
  onTestFinished(() => void vi.useRealTimers());
  // Only the first save is replaced; the spy passes the next one on to the real method. The note
  // is written in between, so a retry that simply stored the old list would lose it.
  const save = vi.spyOn(engine.threadManager, 'saveMessages').mockImplementationOnce(async () => {
    await engine.threadManager.upsertMessages(...ids, [note]);
    // The clock is replaced at the moment of the failure, not earlier, so that the turns before it
    // run in real time and only the wait for the next attempt is skipped.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    throw Object.assign(new Error('database or disk is full'), { errcode: 13 });
  });
  const again = engine.units['threads-delete'].replaceFrom(...ids, 'question', 'again', (instead) =>
    engine.sendPrompt(...ids, settings, 'How, in short?', { ...instead, userMessageId: 'again' }),
  );
  // The expectation is attached before anything is awaited; otherwise the rejection could arrive
  // with nobody listening and count as unhandled. It asks for the error of the driver, not for
  // that of the failed save.
  const refused = expect(again).rejects.toThrow('No space left');
  // With fake timers in place waitFor moves the clock on by its interval at each check, here half
  // a second, which lets the second attempt come due without a real wait.
  await vi.waitFor(() => expect(save).toHaveBeenCalledTimes(2), { interval: 500 });
  vi.useRealTimers();
  await refused;
  const left = await engine.threadManager.loadMessageRecords(...ids);
  // All earlier records are back in their order, and the note written between the two attempts
  // stands behind them.
  expect(left.map(({ id }) => id)).toEqual([...said.map(({ id }) => id), 'note']);
});

// The status of a thread comes from its last turn, so deleting a failed turn has to bring back the
// status of the turn before it, both as stored and as the session reports it.
test('with a failed turn its failure is deleted, and the answer before it counts as whole', async () => {
  const driver = new ScriptedDriver();
  await using running = await testEngine([driver]);
  const { engine } = running;
  const { settings = {} } = await running.createThread('thread');
  const ids = [TEST_PROJECT, 'thread'] as const;
  const status = async () => (await engine.threadManager.getThread(...ids))?.status;
  const send = (text: string, userMessageId: string) => engine.sendPrompt(...ids, settings, text, { userMessageId });
  // The first turn answers, the second is accepted and then fails. The idle at the end closes the
  // failed turn.
  driver.play(answer('Use a queue.'), (turn) => {
    turn.accept();
    turn.fail('Invalid tool schema');
    turn.idle();
  });
  await send('How?', 'question');
  await expect.poll(status).toBe('completed');
  await send('Why?', 'why');
  await expect.poll(status).toBe('failed');
  await engine.units['threads-delete'].deleteMessages(...ids, 'why', 'down');
  expect([await status(), await engine.getSessionStatus(...ids)]).toEqual(['completed', null]);
  await send('When?', 'when');
  // The whole prompt is searched as JSON, so the words are found in whichever field they might
  // stand. The first answer was complete, and the agent must not be told otherwise because of a
  // failure that is gone.
  expect(JSON.stringify(driver.prompts.at(-1))).not.toContain('cut off');
  await expect.poll(status).toBe('completed');

  // So it is with a question that the app was closed over: the thread calls for it no more.
  const closed = { read: false, error: APP_CLOSED_QUESTION_MESSAGE };
  // The thread as returned here is kept for comparison: needOf has to give 'resume' for it first,
  // or the undefined after the deletion would prove nothing.
  const asking = await engine.threadManager.setStatus(...ids, 'interrupted', closed);
  await engine.units['threads-delete'].deleteMessages(...ids, 'when', 'down');
  const left = await engine.threadManager.getThread(...ids);
  expect([asking, left].map((each) => each && needOf(each))).toEqual(['resume', undefined]);
});

// The failed turn and its continuation both belong to the message 'first', although the
// continuation is a prompt of its own. Deleting the message has to take the work of both.
test('a question goes with all that its agent said to it, also once it went on after a failure', async () => {
  const driver = new ScriptedDriver();
  await using running = await testEngine([driver]);
  const { engine } = running;
  const { settings = {} } = await running.createThread('thread');
  const ids = [TEST_PROJECT, 'thread'] as const;
  const thread = () => engine.threadManager.getThread(...ids);
  const send = (text: string, userMessageId: string) => engine.sendPrompt(...ids, settings, text, { userMessageId });
  driver.play((turn) => {
    turn.accept();
    turn.fail('Invalid tool schema');
    turn.idle();
  });
  await send('The key is swordfish', 'first');
  await expect.poll(async () => (await thread())?.status).toBe('failed');
  // The thread is read afresh for this, as the continuation must start from the failed state and
  // not from the thread as it was created.
  await sendContinuation(engine, (await thread())!);
  await expect.poll(async () => (await thread())?.status).toBe('completed');
  // The continuation repeats the words of the question to the agent, which is why what came of it
  // may not outlive the question.
  expect(driver.prompts.at(-1)?.text).toContain('swordfish');
  await send('Why?', 'second');
  await expect.poll(async () => (await thread())?.status).toBe('completed');
  await engine.units['threads-delete'].deleteMessages(...ids, 'first', 'single');
  const left = await engine.threadManager.loadMessageRecords(...ids);
  // What remains is 'second' and its answer. A leftover of the continuation would make the count
  // three or more, or stand in front.
  expect([left[0]?.id, left.length]).toEqual(['second', 2]);
});

// The deletion is held open at the trimming of the agent's history, so that a prompt and a foreign
// write can be made while it is under way.
test('what is said while messages are deleted begins with what is left, and is not stopped with the old session', async () => {
  const driver = new ScriptedDriver();
  const giveUp = Promise.withResolvers<boolean>();
  await using running = await testEngine([driver]);
  const { engine } = running;
  // Lists the notes that are kept on disk while a deletion is running, one file for the thread
  // concerned.
  const notes = () => readdirSync(join(engine.storage.root, 'deletions'));
  let noted: string[] = [];
  // The override looks at the folder at the very moment the agent is asked to trim, then waits for
  // giveUp. So the note is seen while the deletion is half done, without guessing at times.
  Object.assign(driver, {
    trimSessionHistory() {
      noted = notes();
      return giveUp.promise;
    },
  });
  const { settings = {} } = await running.createThread('thread');
  const ids = [TEST_PROJECT, 'thread'] as const;
  const rests = () => expect.poll(async () => (await engine.threadManager.getThread(...ids))?.status).toBe('completed');
  for (const userMessageId of ['first', 'second']) {
    await engine.sendPrompt(...ids, settings, userMessageId, { userMessageId });
    await rests();
  }
  // Neither promise is awaited yet: the prompt has to be sent while the deletion is still waiting
  // for the driver.
  const deleted = engine.units['threads-delete'].deleteMessages(...ids, 'first', 'single');
  const sent = engine.sendPrompt(...ids, settings, 'third', { userMessageId: messageId() });
  // Gives both calls time to get as far as they can before the foreign note is written and the
  // trimming is let go.
  await setTimeout(50);
  // So does what others say there.
  await engine.threadManager.upsertMessages(...ids, [
    { id: 'note', role: 'assistant', parts: [], createdAt: Date.now() },
  ]);
  // False means that the agent could not trim its history. The next prompt therefore has to carry
  // a recap of what is left.
  giveUp.resolve(false);
  await Promise.all([deleted, sent]);
  expect((await engine.threadManager.loadMessageRecords(...ids)).map(({ id }) => id)).toContain('note');
  // Had the app ended between, the next start would find that the agent may know less than the thread shows.
  expect([noted, notes()]).toEqual([['session-thread.json'], []]);
  await rests();
  // The lookahead at the start rejects a recap with 'USER: first' anywhere in it, and the rest
  // demands 'USER: second'. The s flag lets the dots run across lines.
  expect(driver.prompts.at(-1)).toMatchObject({
    historyRecap: expect.stringMatching(/^(?!.*USER: first).*USER: second/s),
  });
});

// All three messages have the same text on purpose: a name may be forgotten only when no message
// with that text is left, which is the case after the last of the three deletions.
test('with a message goes what its turn was called by, and what an agent had learnt from it of undone files is told once more', async () => {
  await using running = await testEngine([new ScriptedDriver()]);
  const { engine } = running;
  const { settings = {} } = await running.createThread('thread');
  const ids = [TEST_PROJECT, 'thread'] as const;
  const news = vi.spyOn(engine.checkpointManager, 'undoNews');
  const again = vi.spyOn(engine.checkpointManager, 'tellUndoneAgain');
  const forgetNames = vi.spyOn(engine.checkpointManager, 'forgetNames');
  const passChanges = vi.spyOn(engine.checkpointManager, 'passChanges');
  const files = ['ledger.txt'];
  // The second entry is the news for the turn after it. So 'first' hears nothing, 'second' hears
  // that ledger.txt was undone, and 'third' hears that it was redone.
  for (const [userMessageId, next] of [
    ['first', { undone: files, redone: [] }],
    ['second', { undone: [], redone: files }],
    ['third', undefined],
  ] as const) {
    await engine.sendPrompt(...ids, settings, 'Go on.', { userMessageId });
    await expect.poll(async () => (await engine.threadManager.getThread(...ids))?.status).toBe('completed');
    // Queued once the turn has completed, so the next prompt picks it up and not the one just
    // answered. After 'third' nothing is queued, and the spy falls back to the real method.
    if (next)
      news.mockResolvedValueOnce({
        undone: [...next.undone],
        redone: [...next.redone],
        kept: [],
        heard: async () => {},
      });
  }
  // 'first' has no message before it that could take over its changes, and its agent heard no news
  // in it, so neither of the two methods may be called.
  await engine.units['threads-delete'].deleteMessages(...ids, 'first', 'single');
  expect(passChanges).not.toHaveBeenCalled();
  expect(again).not.toHaveBeenCalled();
  // The other message says the same.
  expect(forgetNames).not.toHaveBeenCalled();
  // Goes backwards from the last message. Both 'third' and 'second' had brought news of files, so
  // each deletion adds one call: one after the first round, two after the second.
  for (const [index, id] of ['third', 'second'].entries()) {
    await engine.units['threads-delete'].deleteMessages(...ids, id, 'single');
    expect(again.mock.calls).toHaveLength(index + 1);
  }
  // The one call belongs to the deletion of 'third', whose changes pass to 'second' before it.
  // When 'second' goes, no earlier message is left to pass anything to.
  expect(passChanges.mock.calls).toEqual([['thread', 'second', ['third'], expect.any(Number)]]);
  // Or what was changed for words that stay would be told as changed for words that went.
  expect(passChanges.mock.invocationCallOrder[0]).toBeLessThan(again.mock.invocationCallOrder[0] ?? 0);
  expect(forgetNames).toHaveBeenCalledWith('thread', ['Go on.']);
  // So is what was changed for it, which stays.
  await engine.sendPrompt(...ids, settings, 'Write it.', { userMessageId: 'fourth' });
  await expect.poll(async () => (await engine.threadManager.getThread(...ids))?.status).toBe('completed');
  // The change is added to the listed turn itself, so that the deletion finds a turn which changed
  // a file though its agent had heard no news. This must bring the third call.
  const [turn] = await engine.checkpointManager.list(...ids);
  turn?.changes.push({ kind: 'modified', path: 'ledger.txt' });
  await engine.units['threads-delete'].deleteMessages(...ids, 'fourth', 'single');
  expect(again.mock.calls).toHaveLength(3);
});

// A stopped answer is mentioned in the prompt that follows it. If that prompt is replaced or
// deleted, the mention goes with it, so the next prompt has to bring it again.
test('an agent is told of a stopped answer that stays, whatever followed it is written anew or deleted', async () => {
  const driver = new ScriptedDriver();
  // True means that the agent did trim its history. Its session lives on, and the reminder cannot
  // come from a recap for a new session.
  Object.assign(driver, { trimSessionHistory: async () => true });
  await using running = await testEngine([driver]);
  const { engine } = running;
  const { settings = {} } = await running.createThread('thread');
  const ids = [TEST_PROJECT, 'thread'] as const;
  const send = async (text: string, userMessageId: string, instead: PromptOptions = {}) => {
    const sent = await engine.sendPrompt(...ids, settings, text, { ...instead, userMessageId });
    await expect.poll(async () => (await engine.threadManager.getThread(...ids))?.status).toBe('completed');
    return sent;
  };
  // One answer for each of the four prompts, the first breaking off in the middle of a sentence.
  driver.play(answer('Ash, beech or'), answer('Elm.'), answer('Elm!'), answer('Elm?'));
  await send('Which tree?', 'first');
  // Marks the first turn as stopped by writing a checkpoint straight into the database. The two
  // ids fill the first two placeholders, the JSON the third.
  engine.database.run(
    "INSERT INTO turn_checkpoints (turn_id, project_id, thread_id, created_at, data) VALUES ('stopped', ?, ?, 1, ?)",
    ...ids,
    JSON.stringify({ status: 'interrupted' }),
  );
  await send('The third', 'second');
  const { 'threads-delete': deletion } = engine.units;
  await deletion.replaceFrom(...ids, 'second', 'third', (instead) => send('The last', 'third', instead));
  await deletion.deleteMessages(...ids, 'third', 'down');
  await send('The next', 'fourth');
  // The first prompt is left out, as there was no stopped answer yet. The other three, 'The
  // third', 'The last' and 'The next', must each quote what the user got to read.
  for (const { text } of driver.prompts.slice(1)) expect(text).toMatch(/read this much of it:\nAsh, beech or\n/);
});

test('an agent that is told the end of a long conversation finds the rest in a file, without what was deleted', async () => {
  const driver = new ScriptedDriver();
  await using running = await testEngine([driver]);
  const { engine } = running;
  // These settings are used for each prompt here. The second message alone has 40,000 characters,
  // too much for the recap to hold the whole conversation, so the rest goes to a file.
  const settings = { harnessId: 'pi', contextWindow: 32_000 };
  await running.createThread('thread');
  const ids = [TEST_PROJECT, 'thread'] as const;
  const send = async (text: string, userMessageId: string) => {
    await engine.sendPrompt(...ids, settings, text, { userMessageId });
    await expect.poll(async () => (await engine.threadManager.getThread(...ids))?.status).toBe('completed');
  };
  // The output of the tool is over 5,000 characters long and has its mark at the very end, which
  // shows whether the file keeps it uncut.
  driver.play((turn) => {
    turn.tool('bash', { command: 'make' })(`${'line '.repeat(1_000)}its end`);
    answer('Made.')(turn);
  });
  // The message carries a section with an authorization header, which must stay out of the file
  // while the words before it go in.
  await send(
    'My colour is blue\n\n## Assignment API\n\nAPI base URL: http://127.0.0.1:1\nAuthorization header: Bearer key',
    'first',
  );
  await send('word '.repeat(8_000), 'second');
  await send('The password is swordfish', 'third');
  await engine.units['threads-delete'].deleteMessages(...ids, 'third', 'down');
  await send('Which colour?', 'fourth');
  const { historyRecap = '' } = driver.prompts.at(-1) ?? {};
  // The path is taken from the recap, as an agent would find it. Without a match it is empty and
  // the reading below fails.
  const file = /conversation is in the file (\S+)\. /.exec(historyRecap)?.[1] ?? '';
  expect(readFileSync(file, 'utf8')).toMatch(/^USER: My colour is blue\n(?!.*Bearer).*its end/s);
  const said = await engine.threadManager.loadMessageRecords(...ids);
  expect(JSON.stringify(said)).toContain(
    '2 of your messages here, and all that was said to them. The agent can look it up',
  );
  // A message that still waits for its turn. The agent has not been told of it, so it may not show
  // up in the file when that is written anew.
  const parts = [{ id: 'text', messageID: 'next', type: 'text', text: 'Not yet said' } as const];
  const next = { id: 'next', role: 'user', createdAt: Date.now(), unread: 'turn', parts } as const;
  await engine.threadManager.saveMessages(...ids, [...said, next]);
  await engine.units['threads-delete'].deleteMessages(...ids, 'first', 'single');
  // The same path is read again: the file has been brought up to date with the deletion. It lacks
  // 'blue' from the message just deleted, 'swordfish' from the earlier one, and the waiting
  // message.
  expect(readFileSync(file, 'utf8')).not.toMatch(/blue|swordfish|Not yet said/);
});

test('what was deleted as the app ended does not come back from the log of its turn', async () => {
  await using running = await testEngine([new ScriptedDriver()]);
  const { engine } = running;
  const { settings = {} } = await running.createThread('thread');
  const ids = [TEST_PROJECT, 'thread'] as const;
  for (const userMessageId of ['first', 'second']) {
    await engine.sendPrompt(...ids, settings, 'Go on.', { userMessageId });
    await expect.poll(async () => (await engine.threadManager.getThread(...ids))?.status).toBe('completed');
  }
  const stored = async () => (await engine.threadManager.loadMessageRecords(...ids)).map(({ id }) => id);
  const [first, answered] = await stored();
  // Bound before the spy takes its place; otherwise the replacement would call itself.
  const remove = engine.threadManager.deleteMessages.bind(engine.threadManager);
  // The records do go, and the failure comes right after. This is the state in which an app that
  // ends at this point leaves the thread.
  vi.spyOn(engine.threadManager, 'deleteMessages').mockImplementationOnce(async (...args) => {
    await remove(...args);
    throw new Error('The app ends.');
  });
  await expect(engine.units['threads-delete'].deleteMessages(...ids, 'second', 'down')).rejects.toThrow('ends');
  // Takes up the logged work of the last turn, which could bring the deleted answer back.
  // Afterwards the first question and its answer have to be all there is.
  await persistStreamedTurnWork(engine, ...ids, null);
  expect(await stored()).toEqual([first, answered]);
});

test('a message takes the place of one that the agent is still at work on, and what waits for the next turn follows it', async () => {
  const driver = new ScriptedDriver({ holdsTurns: true });
  await using running = await testEngine([driver]);
  const { engine } = running;
  const { settings = {} } = await running.createThread('thread');
  const ids = [TEST_PROJECT, 'thread'] as const;
  // Accepted and left open, so the agent is still at work when the replacement comes and has to be
  // stopped for it.
  driver.play((turn) => turn.accept());
  await engine.sendPrompt(...ids, settings, 'How?', { userMessageId: 'question' });
  await engine.units['turns-steer'].sendNext(...ids, 'Then test it.', { userMessageId: 'next' });
  driver.play(answer('A queue.'));
  // Its id is older than the stop that makes room for it.
  const userMessageId = messageId();
  // Puts a few milliseconds between the making of the id and the stop, so that the two cannot fall
  // on the same moment.
  await setTimeout(5);
  await engine.units['threads-delete'].replaceFrom(...ids, 'question', userMessageId, (instead) =>
    engine.sendPrompt(...ids, settings, 'How, in short?', { ...instead, userMessageId }),
  );
  // The waiting message is sent on its own after the replacement, though the turn it was waiting
  // behind has been stopped.
  await expect.poll(() => driver.prompts.map(({ text }) => text)).toEqual(['How?', 'How, in short?', 'Then test it.']);
  const said = await engine.threadManager.loadMessageRecords(...ids);
  expect(said.flatMap(({ id, role }) => (role === 'user' ? [id] : []))).toEqual([userMessageId, 'next']);
});

// The difference to the case before is who stopped: here the user did so before the replacement,
// and what was waiting then stays in the thread without being sent.
test('what waited for the next turn as the user stopped does not follow a message that is written anew', async () => {
  const driver = new ScriptedDriver({ holdsTurns: true });
  await using running = await testEngine([driver]);
  const { engine } = running;
  const { settings = {} } = await running.createThread('thread');
  const ids = [TEST_PROJECT, 'thread'] as const;
  driver.play((turn) => turn.accept());
  await engine.sendPrompt(...ids, settings, 'How?', { userMessageId: 'question' });
  await engine.units['turns-steer'].sendNext(...ids, 'Then test it.', { userMessageId: 'next' });
  await engine.abort(...ids);
  driver.play(answer('A queue.'));
  await engine.units['threads-delete'].replaceFrom(...ids, 'question', 'again', (instead) =>
    engine.sendPrompt(...ids, settings, 'How, in short?', { ...instead, userMessageId: 'again' }),
  );
  await expect.poll(async () => (await engine.threadManager.getThread(...ids))?.status).toBe('completed');
  expect(driver.prompts.map(({ text }) => text)).toEqual(['How?', 'How, in short?']);
  const said = await engine.threadManager.loadMessageRecords(...ids);
  // The waiting message is marked as stopped, and the completed replacement does not set it going
  // again.
  expect(said.find(({ id }) => id === 'next')?.unread).toBe('stopped');
});

test('a stop while a message takes the place of another is meant for the new one, and loses nothing', async () => {
  const driver = new ScriptedDriver({ holdsTurns: true });
  await using running = await testEngine([driver]);
  const { engine } = running;
  const { settings = {} } = await running.createThread('thread');
  const ids = [TEST_PROJECT, 'thread'] as const;
  driver.play((turn) => turn.accept());
  await engine.sendPrompt(...ids, settings, 'How?', { userMessageId: 'question' });
  const abort = driver.abort.bind(driver);
  // Replacing a message that is being worked on aborts the driver, and this is where the user's
  // stop is slipped in. The real method is put back first, since engine.abort may come through
  // here again.
  driver.abort = async () => {
    driver.abort = abort;
    await setTimeout(5);
    await engine.abort(...ids);
  };
  // A message is queued from within the callback, too, so that the refusal has something to lose
  // besides the question.
  const replaced = engine.units['threads-delete'].replaceFrom(...ids, 'question', 'again', async (instead) => {
    await engine.units['turns-steer'].sendNext(...ids, 'Then test it.', { userMessageId: 'next' });
    return engine.sendPrompt(...ids, settings, 'How, in short?', { ...instead, userMessageId: 'again' });
  });
  // The stop hits the new message before it reaches the agent: the driver has seen one prompt, the
  // question is restored, and the queued message still waits for its turn.
  await expect(replaced).rejects.toThrow('stopped before it started');
  expect(driver.prompts).toHaveLength(1);
  const left = await engine.threadManager.loadMessageRecords(...ids);
  expect(left.map(({ id, unread }) => [id, unread])).toEqual([
    ['question', undefined],
    ['next', 'turn'],
  ]);
});

// Three agents take one turn each, and each keeps a session that knows the thread up to its own
// turn. A deletion must reach the sessions that were told of the message and leave the others
// alone.
test('an agent that the thread may come back to keeps nothing of what is deleted', async () => {
  const deleted: string[] = [];
  const agent = (id: string) =>
    Object.assign(new ScriptedDriver({ id }), {
      deleteSession: async (_path: string, sessionId: string) => void deleted.push(sessionId),
    });
  const [claude, codex, pi] = [agent('claude-code'), agent('codex'), agent('pi')] as const;
  await using running = await testEngine([claude, codex, pi]);
  const { engine } = running;
  await running.createThread('thread');
  const ids = [TEST_PROJECT, 'thread'] as const;
  const ask = async (driver: ScriptedDriver, userMessageId: string) => {
    await engine.sendPrompt(...ids, { harnessId: driver.id }, userMessageId, { userMessageId });
    await expect.poll(async () => (await engine.threadManager.getThread(...ids))?.status).toBe('completed');
    const lastMessageId = (await engine.threadManager.loadMessageRecords(...ids)).at(-1)?.id ?? '';
    // lastMessageId says how far the kept session knows the thread. It is read after the turn has
    // completed, so it names the answer and not the question.
    driver.parkedSessions.set('thread', { sessionId: `kept-by-${driver.id}`, lastMessageId, native: true });
  };
  await ask(claude, 'first');
  await ask(codex, 'second');
  await ask(pi, 'third');
  // Forgets what was deleted while the agents took turns, so that the list shows the deletions
  // below.
  deleted.length = 0;
  const looks = [claude, codex, pi].map((driver) => vi.spyOn(driver, 'findThreadSession'));
  await engine.units['threads-delete'].deleteMessages(...ids, 'second', 'single');
  // Each look reads the sessions of all threads.
  expect(looks.map(({ mock }) => mock.calls.length)).toEqual([1, 1, 0]);
  expect(deleted).toContain('kept-by-codex');
  // It has only been made ready for the next message, and was not told of the third.
  await ensureSession(engine, ...ids, 'claude-code');
  await engine.units['threads-delete'].deleteMessages(...ids, 'third', 'down');
  // Claude's session ends with the first answer and has not heard of 'third', so it stays with the
  // thread. Only tearing down the whole thread deletes it.
  expect(engine.threadManager.findThread('thread')?.sessionId).toBe('kept-by-claude-code');
  expect(deleted).not.toContain('kept-by-claude-code');
  await tearDownThread(engine, (await engine.threadManager.getThread(...ids))!);
  expect(deleted).toContain('kept-by-claude-code');
});

test.each([
  ['message', 'gone on since'],
  ['message', 'not gone on yet'],
  ['thread', 'gone on since'],
  ['thread', 'not gone on yet'],
])('a deleted %s is forgotten in each folder that a thread has worked in, also when it has %s', async (what, since) => {
  // Stands for what the agent keeps on disk, by session id. The folder is part of each entry, and
  // the methods below find or delete a session only when asked with the folder it was made in.
  const kept = new Map<string, ParkedSession & { folder: string }>();
  const driver = Object.assign(new ScriptedDriver(), {
    holdsSession: async (folder: string, sessionId: string) => kept.get(sessionId)?.folder === folder,
    // The latest entry of the folder is taken, as a Map keeps the order in which its entries were
    // added.
    findThreadSession: async (folder: string) => [...kept.values()].findLast((each) => each.folder === folder) ?? null,
    deleteSession: async (folder: string, sessionId: string) => {
      if (kept.get(sessionId)?.folder === folder) kept.delete(sessionId);
    },
  });
  await using running = await testEngine([driver]);
  const { engine } = running;
  await running.createThread('thread');
  const ids = [TEST_PROJECT, 'thread'] as const;
  // False when the thread has not gone on; spreading false into an object adds nothing, so the
  // loop then runs over two messages instead of three.
  const third = since === 'gone on since' && { third: '/here' };
  // The thread moves from '/here' to '/there' and, in two of the cases, back again. The folder is
  // set before the prompt, so each turn works in the folder of its message.
  for (const [userMessageId, folder] of Object.entries({ first: '/here', second: '/there', ...third })) {
    await engine.threadManager.updateThread(...ids, { workingDirectory: folder });
    await engine.sendPrompt(...ids, {}, userMessageId, { userMessageId });
    await expect.poll(() => engine.threadManager.findThread('thread')?.status).toBe('completed');
    const { sessionId = '' } = engine.threadManager.findThread('thread') ?? {};
    const lastMessageId = (await engine.threadManager.loadMessageRecords(...ids)).at(-1)?.id ?? '';
    kept.set(sessionId, { sessionId, lastMessageId, native: false, folder });
  }
  const forget = engine.units['threads-delete'];
  // Both ways end with the thread in '/here' and 'first' and 'second' stored, while a session that
  // knows 'first' lies in the other folder.
  if (third) await forget.deleteMessages(...ids, 'third', 'down');
  else await engine.threadManager.updateThread(...ids, { workingDirectory: '/here' });
  // The next start knows only what is stored.
  engine.sessionRegistry.clear();
  // Makes sure that there still is a session in the other folder, or the empty list at the end
  // would say nothing about it.
  expect([...kept.values()].map(({ folder }) => folder)).toContain('/there');
  // Each session was told of the first message.
  if (what === 'message') await forget.deleteMessages(...ids, 'first', 'single');
  else await tearDownThread(engine, (await engine.threadManager.getThread(...ids))!);
  expect([...kept.values()]).toEqual([]);
});

// The clearance is a record in the thread like others. Deleting a message from before it must not
// make the remaining ones count as known again.
test('what the user has had an agent forget is told to no other, also when some of it is deleted', async () => {
  const [claude, codex] = [new ScriptedDriver({ id: 'claude-code' }), new ScriptedDriver({ id: 'codex' })];
  await using running = await testEngine([claude, codex]);
  const { engine } = running;
  await running.createThread('thread');
  const ids = [TEST_PROJECT, 'thread'] as const;
  const ask = async (driver: ScriptedDriver, userMessageId: string) => {
    await engine.sendPrompt(...ids, { harnessId: driver.id }, userMessageId, { userMessageId });
    await expect.poll(() => engine.threadManager.findThread('thread')?.status).toBe('completed');
  };
  // The third turn shows a compaction part marked as cleared in place of an answer.
  claude.play(answer('Ten swans.'), answer('Two ducks.'), (turn) => {
    turn.accept();
    const message = turn.message();
    const part = { id: 'clearance', messageID: message.id, type: 'compaction', auto: false } as const;
    turn.show(message, { ...part, isCleared: true, summary: 'Cleared' });
    turn.complete(message);
    turn.idle();
  });
  for (const userMessageId of ['swans', 'ducks', 'clear']) await ask(claude, userMessageId);
  await engine.units['threads-delete'].deleteMessages(...ids, 'swans', 'single');
  // Codex is new to the thread and gets a recap. 'ducks' is still stored, but was said before the
  // clearance, so the recap has to leave it out.
  await ask(codex, 'geese');
  expect(codex.prompts[0]?.historyRecap).not.toContain('ducks');
});

test('what is deleted from a copy is forgotten by its agent, too, which was still learning it', async () => {
  const forgotten: string[] = [];
  // The copying takes 20 milliseconds and names the session after the number of messages it was
  // given, so the id shows what the agent of the copy knows.
  const driver = Object.assign(new ScriptedDriver(), {
    copySession: (_path: string, _sessionId: string, copied: ReadonlyMap<string, string>) =>
      setTimeout(20, `knows-${copied.size}`),
    deleteSession: async (_path: string, sessionId: string) => void forgotten.push(sessionId),
  });
  await using running = await testEngine([driver]);
  const { engine } = running;
  await running.createThread('thread');
  for (const userMessageId of ['first', 'second']) {
    await engine.sendPrompt(TEST_PROJECT, 'thread', {}, userMessageId, { userMessageId });
    await expect.poll(() => engine.threadManager.findThread('thread')?.status).toBe('completed');
  }
  const fork = await engine.threadManager.forkThread(TEST_PROJECT, 'thread', 'Copy');
  // The copy has ids of its own, so its second question is found by place: the last record is the
  // answer, the one before it the question.
  const second = (await engine.threadManager.loadMessageRecords(TEST_PROJECT, fork.id)).at(-2)?.id ?? '';
  await engine.units['threads-delete'].deleteMessages(TEST_PROJECT, fork.id, second, 'down');
  // Of four copied messages two are left, and the session has to be one that was made from these
  // two.
  expect(engine.threadManager.findThread(fork.id)?.sessionId).toBe('knows-2');
  const unwanted = await engine.threadManager.forkThread(TEST_PROJECT, 'thread', 'Another copy');
  // The copy is deleted right after it was made, while its session may still be in the making.
  // That session has to be deleted once it is there, which is why the list is polled.
  await engine.threadManager.deleteThread(TEST_PROJECT, unwanted.id);
  await expect.poll(() => forgotten).toContain('knows-4');
});

test('a copy that was made in the middle of a turn knows that it goes on elsewhere, and not how', async () => {
  const driver = Object.assign(new ScriptedDriver(), { copySession: vi.fn(async () => 'knows all') });
  await using running = await testEngine([driver]);
  const { engine } = running;
  await running.createThread('thread');
  await engine.sendPrompt(TEST_PROJECT, 'thread', {}, 'first', { userMessageId: 'first' });
  await expect.poll(() => engine.threadManager.findThread('thread')?.status).toBe('completed');
  // Makes a copy, readies its session and asks it something. The result pairs the session id with
  // whether the prompt said that the work goes on in the source.
  const copy = async () => {
    const { id } = await engine.threadManager.forkThread(TEST_PROJECT, 'thread', 'Copy');
    const session = await ensureSession(engine, TEST_PROJECT, id);
    await engine.sendPrompt(TEST_PROJECT, id, {}, 'What is left to do?');
    return [session, /goes on there/.test(JSON.stringify(driver.prompts.at(-1)))];
  };
  expect(await copy()).toEqual(['knows all', false]);
  // Only the status is set, without a turn behind it. The agent's own copy would know more than
  // the thread shows at this point, so the session must be another and the prompt must speak of
  // the source.
  await engine.threadManager.setStatus(TEST_PROJECT, 'thread', 'executing');
  expect(await copy()).toEqual([expect.not.stringContaining('knows all'), true]);
});

test('the agent of a copy hears where the attached files and the rest of a long conversation lie once the source is deleted', async () => {
  const driver = Object.assign(new ScriptedDriver(), { copySession: async () => 'knows all' });
  await using running = await testEngine([driver]);
  const { engine } = running;
  await running.createThread('thread');
  const { path = '' } = engine.database.get<{ path: string }>('SELECT path FROM projects') ?? {};
  // The attachment lies in the folder of the source thread, so it would be lost to the copy when
  // that thread is deleted.
  const own = join(path, '.tdl/tmp/threads/thread/attachments/1');
  mkdirSync(own, { recursive: true });
  writeFileSync(join(own, 'orders.tgz'), 'all orders');
  const attachments = [
    { mime: 'application/gzip', url: pathToFileURL(join(own, 'orders.tgz')).href, filename: 'orders.tgz' },
  ];
  await engine.sendPrompt(TEST_PROJECT, 'thread', {}, 'These are the orders', { attachments });
  await expect.poll(() => engine.threadManager.findThread('thread')?.status).toBe('completed');
  const source = { projectId: TEST_PROJECT, id: 'thread' };
  // Written for the source by hand, as this conversation is too short to need such a file.
  await writeConversationFile(engine, source, await engine.threadManager.loadMessageRecords(TEST_PROJECT, 'thread'));
  const { id } = await engine.threadManager.forkThread(TEST_PROJECT, 'thread', 'Copy');
  // The session is copied while the source still exists, so the agent knows the old paths. They
  // become wrong with the deletion that follows.
  await ensureSession(engine, TEST_PROJECT, id);
  await engine.threadManager.deleteThread(TEST_PROJECT, 'thread');
  await engine.sendPrompt(TEST_PROJECT, id, {}, 'Read them');
  await expect.poll(() => driver.prompts.length).toBe(2);
  // The path is taken out of the prompt and must contain the id of the copy, which shows that the
  // file has moved to where the deletion of the source does not reach it.
  const [, file = ''] = /copied is in the file (.*?) now/.exec(JSON.stringify(driver.prompts[1])) ?? [];
  expect(file).toContain(id);
  expect(readFileSync(file, 'utf8')).toContain('These are the orders');
  const [, folder = ''] = /copied lie below (.*?) now/.exec(JSON.stringify(driver.prompts[1])) ?? [];
  expect(folder).toContain(id);
  // Below the new folder the attachment keeps its old relative path, so an agent that knows
  // '1/orders.tgz' finds it there with its content unchanged.
  expect(readFileSync(join(folder, '1/orders.tgz'), 'utf8')).toBe('all orders');
});
