/*
 * Checks when the work of a thread counts as done, against an engine whose agent turns are played
 * by a scripted driver. A turn's end alone is not enough: the thread's waitsFor tells what is
 * still open, such as helpers, background agents or words left for the next turn. The tests change
 * that state through prompts, stops, driver events or direct status writes, some have the thread
 * looked at again, and then compare waitsFor with what the workDone listeners heard. Several cases
 * depend on order, so promises and fake timers hold one step back until another has happened.
 */
import { setImmediate } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import type { AgentMessage } from '../../../../lib/types/agent-message.ts';
import { APP_CLOSED_TURN_MESSAGE } from '../../../../lib/types/checkpoint.ts';
import { brokeOff } from '../../../../lib/workspace/thread-needs.ts';
import { ScriptedDriver, type ScriptedTurn, type TurnScript } from '../scripted-driver.ts';
import { dismissSessionError } from '../sessions/session-status.ts';
import { TEST_PROJECT, testEngine } from '../test-engine.ts';
import { followWork, lostHelperNote, reviewWork, reviewWorkLeftBehind, tellOfRest } from './work-end.ts';

// One lead and one helper go through the whole scenario, so each step starts from the state that
// the previous one left. The first two entries of the list of ends stay in it; later steps look
// only at what comes after them.
test('work is done once nobody works for the thread any more, also when the app was closed meanwhile', async () => {
  const driver = new ScriptedDriver();
  await using it = await testEngine([driver]);
  const { engine } = it;
  const { threadManager } = engine;
  const { settings = {} } = await it.createThread('lead');
  await threadManager.createThread({
    id: 'helper',
    projectId: TEST_PROJECT,
    providerId: 'test',
    title: 'Helper',
    coordinatorThreadId: 'lead',
    userInputLocked: true,
    settings,
  });
  const done: string[] = [];
  // Turned off later, to show that the lead also comes to its end when the helper's end starts no
  // further turn for it.
  let reports = true;
  const ends = new Map<string, string>();
  engine.workDone.add(async ({ id, status }) => {
    done.push(id);
    ends.set(id, status);
    // The lead of an Assignment is looked at whenever it changes.
    if (id === 'helper') await reviewWork(engine, 'lead');
    // The report is sent from within the listener, so the lead gets a new turn before its own end
    // is told. That is why the helper comes first in the expected order.
    if (id === 'helper' && reports) await engine.sendInternalPrompt(TEST_PROJECT, 'lead', settings, 'It is sorted.');
  });
  // Looks the thread up anew on each call, so that polling sees changes instead of an old copy.
  const lead = () => {
    const { status, read, waitsFor } = threadManager.findThread('lead')!;
    return { status, read, waitsFor };
  };
  /** The helper works until that is called. */
  const handOn = async (): Promise<() => void> => {
    // The helper's turn stays open until this promise resolves, which lets a test act while the
    // lead has answered but its helper is still busy.
    const { promise, resolve } = Promise.withResolvers<void>();
    const works: TurnScript = async (turn) => {
      turn.accept();
      await promise;
      turn.complete(turn.say('Sorted.'));
      turn.idle();
    };
    // The script has to be in place before the helper is prompted, and the helper before the lead:
    // the held turn must be the helper's, while the lead's own turn runs through.
    driver.play(works);
    await engine.sendInternalPrompt(TEST_PROJECT, 'helper', settings, 'Sort it');
    await engine.sendPrompt(TEST_PROJECT, 'lead', settings, 'Have it sorted');
    // A completed turn leaves the thread read as long as it waits for agents. It turns unread only
    // when the work as a whole is done, as the checks after the helper's end show.
    await expect.poll(lead).toEqual({ status: 'completed', read: true, waitsFor: 'agents' });
    return resolve;
  };

  const end = await handOn();
  expect(done).toEqual([]);
  end();
  await expect.poll(() => done).toEqual(['helper', 'lead']);
  expect(lead()).toEqual({ status: 'completed', read: false, waitsFor: undefined });

  // Its report never comes.
  await threadManager.markRead(TEST_PROJECT, 'lead');
  reports = false;
  (await handOn())();
  // Taking out everything from the third entry on leaves the first pair in place, so the next step
  // again finds only its own ends behind index 2.
  await expect.poll(() => done.splice(2)).toEqual(['helper', 'lead']);
  expect(lead()).toEqual({ status: 'completed', read: false, waitsFor: undefined });

  // The end of a helper that was stopped is told once its turn is over, too.
  tellOfRest(engine, threadManager.findThread('helper')!);
  await expect.poll(() => engine.state.endsBeingTold.size).toBe(0);
  // Only the helper is told anew. The listener has the lead looked at here too, but its work was
  // already done, so it is not told a second time.
  expect(done.splice(2)).toEqual(['helper']);

  // Nothing goes on with the answer to what the helper asks after the end of its turn.
  const { sessionId = '' } = threadManager.findThread('helper')!;
  driver.emit({ type: 'question.asked', sessionId, requestId: 'late', questions: [{ prompt: 'And now?' }] });
  await expect.poll(() => threadManager.findThread('helper')?.status).toBe('awaiting_approval');
  // Another instance has run none of its turns.
  engine.handledIdleSessions.clear();
  // The helper is awaiting an answer at this point, yet the lead does not go back to waiting for
  // it. That must hold without the record of handled idle sessions, which was just emptied.
  await reviewWork(engine, 'lead');
  expect(lead()).toEqual({ status: 'completed', read: false, waitsFor: undefined });
  await engine.units['questions-ask'].dismissQuestion(TEST_PROJECT, 'helper', 'late');

  // Nor does what the lead asks meanwhile.
  await threadManager.markRead(TEST_PROJECT, 'lead');
  const sorts = await handOn();
  const asking = threadManager.findThread('lead')?.sessionId ?? '';
  driver.emit({ type: 'question.asked', sessionId: asking, requestId: 'aside', questions: [{ prompt: 'By name?' }] });
  // An open question changes the lead's status but not what it waits for: the helper is still at
  // work and comes first.
  await expect.poll(lead).toMatchObject({ status: 'awaiting_approval', waitsFor: 'agents' });
  const steers = engine.units['turns-steer'];
  const leaveNext = async () => {
    await steers.sendNext(TEST_PROJECT, 'lead', 'Then ship it', { userMessageId: 'next' });
    await reviewWork(engine, 'lead');
  };
  // Words wait for the answer, and the user takes them back.
  await leaveNext();
  sorts();
  // The list is only read here, not emptied, because it is compared twice while it grows: first
  // with the helper alone, then with the lead behind it.
  await expect.poll(() => done.slice(2)).toEqual(['helper']);
  await expect.poll(lead).toMatchObject({ waitsFor: 'words' });
  await steers.discardSteer(TEST_PROJECT, 'lead', 'next');
  await expect.poll(() => done.slice(2)).toEqual(['helper', 'lead']);
  // With helper and words gone, only the question is left. It does not hold up the end of the
  // work: the thread still shows awaiting_approval, while the listener was given completed.
  expect(lead()).toMatchObject({ status: 'awaiting_approval', waitsFor: 'user' });
  expect(ends.get('lead')).toBe('completed');
  // Once it is done, only a turn has it begin anew.
  await leaveNext();
  await steers.discardSteer(TEST_PROJECT, 'lead', 'next');
  await engine.units['questions-ask'].dismissQuestion(TEST_PROJECT, 'lead', 'aside');
  await expect.poll(lead).toMatchObject({ status: 'completed', waitsFor: undefined });
  // Still the same two ends, helper and lead: leaving words and taking them back once more, and
  // dismissing the question, added none. Removing them clears the list for the next step.
  expect(done.splice(2)).toHaveLength(2);

  // The user stops it while only its helper is at work.
  await threadManager.markRead(TEST_PROJECT, 'lead');
  const stops = await handOn();
  await engine.abort(TEST_PROJECT, 'lead');
  await engine.abort(TEST_PROJECT, 'helper');
  await expect.poll(() => done.splice(2)).toEqual(['helper', 'lead']);
  // Stopped by the user, the lead stays read, unlike after an end that came by itself.
  expect(lead()).toEqual({ status: 'interrupted', read: true, waitsFor: undefined });
  stops();

  // As the next process finds them: one that ended with the app has finished nothing.
  await threadManager.markRead(TEST_PROJECT, 'lead');
  await handOn();
  // In the same moment.
  vi.useFakeTimers({ toFake: ['Date'], now: threadManager.findThread('lead')!.statusAt });
  // Only the date is faked, and it stands at the lead's own statusAt. The helper's interruption
  // thus bears the very same time as the lead's last change, and must still count as a helper that
  // was lost.
  await threadManager.setStatus(TEST_PROJECT, 'helper', 'interrupted', { error: APP_CLOSED_TURN_MESSAGE });
  vi.useRealTimers();
  await reviewWorkLeftBehind(engine);
  // The second pass must find nothing more to tell: the lead appears once in the list, not twice.
  await reviewWorkLeftBehind(engine);
  expect(done.splice(2)).toEqual(['lead']);
  expect(lead()).toEqual({ status: 'interrupted', read: false, waitsFor: undefined });
  expect(brokeOff(threadManager.findThread('lead')!)).toBe(true);
  // The user has the helper go on, so that it reports after all, and stops it again.
  for (const status of ['executing', 'interrupted'] as const) {
    await threadManager.setStatus(TEST_PROJECT, 'helper', status);
    await reviewWork(engine, 'lead');
    // While the helper executes, a report may still come and the note is empty. Once it is
    // interrupted again, the note is back, and the next prompt to the lead carries it.
    expect(lostHelperNote(threadManager.findThread('lead')!) === '').toBe(status === 'executing');
  }
  await engine.sendPrompt(TEST_PROJECT, 'lead', settings, 'And?');
  expect(driver.prompts.at(-1)?.text).toContain('no report of theirs will come');
});

test('what a thread waits for is not overruled by an earlier look at it', async () => {
  await using it = await testEngine([new ScriptedDriver()]);
  const { engine } = it;
  const { threadManager } = engine;
  const { settings = {} } = await it.createThread('lead');
  const helper = { id: 'helper', projectId: TEST_PROJECT, providerId: 'test', title: 'Helper', settings };
  await threadManager.createThread({ ...helper, coordinatorThreadId: 'lead', userInputLocked: true });
  await threadManager.setStatus(TEST_PROJECT, 'lead', 'completed');
  const done = vi.fn(async () => {});
  engine.workDone.add(done);
  const { promise, resolve } = Promise.withResolvers<[]>();
  // Holds only the first look at this call; later calls run as usual. The first look thereby keeps
  // a view from before the helper began to work.
  vi.spyOn(engine.units.subagents, 'backgroundAgents').mockReturnValueOnce(promise);
  const looks = [reviewWork(engine, 'lead')];
  // The helper may start only after the first look has got this far, or that look would already
  // see it working and nothing would be overtaken.
  await vi.waitFor(() => expect(engine.units.subagents.backgroundAgents).toHaveBeenCalled());
  await threadManager.setStatus(TEST_PROJECT, 'helper', 'executing');
  looks.push(reviewWork(engine, 'lead'));
  // Gives the second look time to get ahead before the first one is let go with its outdated
  // finding that nobody is at work.
  await new Promise((pass) => setTimeout(pass, 50));
  resolve([]);
  await Promise.all(looks);
  expect([threadManager.findThread('lead')?.waitsFor, done.mock.calls]).toEqual(['agents', []]);
});

test('an agent in the background goes on when another instance ends, and breaks the work off when its own does', async () => {
  const driver = new ScriptedDriver();
  await using it = await testEngine([driver]);
  const { engine } = it;
  const { settings = {} } = await it.createThread('lead');
  driver.play((turn) => {
    turn.accept();
    const message = turn.say('It is being sorted.');
    const activity = { status: 'running', agent: 'Worker', description: 'Sort', background: true } as const;
    // The card is still running when the turn completes, and this alone keeps the thread waiting
    // for agents.
    turn.show(message, { id: 'card', messageID: message.id, callID: 'call', type: 'subagent', activity });
    turn.complete(message);
    turn.idle();
  });
  await engine.sendPrompt(TEST_PROJECT, 'lead', settings, 'Have it sorted');
  const waitsFor = () => engine.threadManager.findThread('lead')?.waitsFor;
  await expect.poll(waitsFor).toBe('agents');
  await reviewWorkLeftBehind(engine);
  expect(waitsFor()).toBe('agents');

  // An emptied registry stands for the end of the instance that ran the session. Before this, the
  // same call left the waiting thread as it was.
  engine.sessionRegistry.clear();
  await reviewWorkLeftBehind(engine);
  expect(brokeOff(engine.threadManager.findThread('lead')!)).toBe(true);
});

test('a failure is the end of the work, also for words that were left for the next turn', async () => {
  const driver = new ScriptedDriver();
  await using it = await testEngine([driver]);
  const { engine } = it;
  const { settings = {} } = await it.createThread('lead');
  const done: (string | undefined)[] = [];
  engine.workDone.add(async ({ status }) => void done.push(status));
  driver.play(async (turn) => {
    turn.accept();
    // Left while the turn is still running, so the words are already waiting when it fails. After
    // a success they would keep the work open.
    await engine.units['turns-steer'].sendNext(TEST_PROJECT, 'lead', 'Then ship it', { userMessageId: 'next' });
    turn.fail('Invalid tool schema');
    turn.idle();
  });
  await engine.sendPrompt(TEST_PROJECT, 'lead', settings, 'Build it');
  await expect.poll(() => done).toEqual(['failed']);
  expect(engine.threadManager.findThread('lead')?.waitsFor).toBeUndefined();
});

test('a turn that was stopped before it began is the end of the work, too', async () => {
  await using it = await testEngine([new ScriptedDriver()]);
  const { engine } = it;
  const { settings = {} } = await it.createThread('lead');
  const done: string[] = [];
  engine.workDone.add(({ status }) => void done.push(status));
  // Stops the thread while its turn is being prepared, so the prompt rejects and no turn runs. The
  // end must be told all the same.
  engine.turnStarting.add(() => engine.abort(TEST_PROJECT, 'lead'));
  await expect(engine.sendPrompt(TEST_PROJECT, 'lead', settings, 'Build it')).rejects.toThrow('stopped before it');
  await expect.poll(() => done).toEqual(['interrupted']);
});

test('others hear that work could not begin once whoever handed it out has taken back what they noted', async () => {
  await using it = await testEngine([new ScriptedDriver()]);
  const { engine } = it;
  const { settings = {} } = await it.createThread('worker');
  const told: string[] = [];
  engine.workDone.add(({ status }) => void told.push(status));
  vi.spyOn(it.announced, 'push').mockImplementation((...threads) => {
    for (const thread of threads) followWork(engine, thread);
    return 0;
  });
  vi.spyOn(engine.units.transcripts, 'buildHistoryRecap').mockRejectedValueOnce(new Error('The folder is gone'));
  const takeBack = async () => {
    // The delay makes the order visible: if the failure were told without waiting for this to
    // finish, it would stand first in the list.
    await new Promise((pass) => setTimeout(pass, 100));
    told.push('taken back');
  };
  const options = { visiblePrompt: true, takeBack };
  await expect(engine.sendInternalPrompt(TEST_PROJECT, 'worker', settings, 'Build it', options)).rejects.toThrow(
    'gone',
  );
  await expect.poll(() => told).toEqual(['taken back', 'failed']);
});

test('a full disk leaves no thread waiting for somebody who is through', async () => {
  await using it = await testEngine([new ScriptedDriver()]);
  const { threadManager } = it.engine;
  await it.createThread('lead');
  await threadManager.setStatus(TEST_PROJECT, 'lead', 'completed', { waitsFor: 'agents' });
  const full = Object.assign(new Error('database or disk is full'), { errcode: 13 });
  // Each of the two looks below fails once to write. Neither rejects, and the thread keeps its old
  // waitsFor until the retry.
  vi.spyOn(threadManager, 'setWorkLeft').mockRejectedValueOnce(full).mockRejectedValueOnce(full);
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  await Promise.all([reviewWork(it.engine, 'lead'), reviewWork(it.engine, 'lead')]);
  expect(threadManager.findThread('lead')?.waitsFor).toBe('agents');
  vi.runOnlyPendingTimers();
  vi.useRealTimers();
  await expect.poll(() => threadManager.findThread('lead')?.waitsFor).toBeUndefined();
  // Two failed writes and one that succeeds: the two looks share a single retry.
  expect(threadManager.setWorkLeft).toHaveBeenCalledTimes(3);
});

test('an agent in the background that ends on a full disk is not waited for once there is room', async () => {
  const driver = new ScriptedDriver();
  await using it = await testEngine([driver]);
  const { engine } = it;
  const { threadManager } = engine;
  const { settings = {} } = await it.createThread('lead');
  const show = (turn: ScriptedTurn, message: AgentMessage, status: 'running' | 'completed') =>
    turn.show(message, {
      id: 'card',
      messageID: message.id,
      callID: 'call',
      type: 'subagent',
      activity: { status, agent: 'Worker', description: 'Sort', background: true },
    });
  let end = (): void => {};
  driver.play((turn) => {
    turn.accept();
    const message = turn.say('It is being sorted.');
    show(turn, message, 'running');
    turn.complete(message);
    turn.idle();
    // Set from within the script because it needs that turn and message. Called after the turn is
    // over, it reports the end of the background agent.
    end = () => show(turn, message, 'completed');
  });
  await engine.sendPrompt(TEST_PROJECT, 'lead', settings, 'Have it sorted');
  await expect.poll(() => threadManager.findThread('lead')?.waitsFor).toBe('agents');
  const full = Object.assign(new Error('database or disk is full'), { errcode: 13 });
  const write = vi.spyOn(threadManager, 'upsertMessages').mockRejectedValueOnce(full);
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  end();
  // Waits until the failed write has been noted as unsaved, before the pending timers are fired.
  // Only setTimeout is faked, so setImmediate still lets the engine go on.
  while (write.mock.calls.length === 0 || engine.state.unsavedAnswers.size === 0) await setImmediate();
  vi.runOnlyPendingTimers();
  vi.useRealTimers();
  // The first call failed and the second is the retry; only then does the stored card say that the
  // agent has ended.
  await expect.poll(() => write.mock.calls.length).toBe(2);
  await expect.poll(() => engine.state.unsavedAnswers.size).toBe(0);
  await reviewWork(engine, 'lead');
  expect(threadManager.findThread('lead')?.waitsFor).toBeUndefined();
});

test('a report that waits for the user does so still once a failure beside it is dismissed', async () => {
  await using it = await testEngine([new ScriptedDriver()]);
  const { threadManager } = it.engine;
  await it.createThread('t');
  await threadManager.setAuditState(TEST_PROJECT, 't', 'report_ready');
  await threadManager.setStatus(TEST_PROJECT, 't', 'failed', { error: 'Overloaded' });
  await dismissSessionError(it.engine, TEST_PROJECT, 't');
  // Dismissing the failure brings back the status that the ready report calls for, rather than one
  // that shows nothing left to do.
  expect(threadManager.findThread('t')?.status).toBe('spec');
});
