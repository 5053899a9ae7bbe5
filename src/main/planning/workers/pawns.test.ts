/*
 * Drives real pawns against a scripted agent, to pin down when a spawner hears that its pawn has
 * ended and what the pawn's card shows meanwhile. `start` builds a coordinator thread that acts as
 * the spawner. Scripts queued with `driver.play` are used up by the following turns in order, so
 * each test has to queue them in the order its prompts go out; a turn without a script ends by
 * itself with "Done.". A report shows up in `driver.steers` if the spawner is at work and in
 * `driver.prompts` if it rests, and the tests tell the two cases apart by that.
 */
import { expect, test, vi } from 'vitest';
import type { SubagentActivity } from '../../../lib/types/agent-message.ts';
import { ScriptedDriver } from '../../chat/chat-engine/scripted-driver.ts';
import { releaseThreadForTransfer } from '../../chat/chat-engine/threads/thread-release.ts';
import { TEST_PROJECT } from '../../chat/chat-engine/test-engine.ts';
import { COORDINATOR } from '../assignments/test-assignments.ts';
import { HERE, testCoordinator } from '../coordinator/test-coordinator.ts';
import { HeldSessionError } from '../../chat/chat-engine/turns/foreign-turns.ts';
import { restOptions } from '../../chat/chat-engine/turns/work-end.ts';
import { stopAsNoted } from '../../chat/chat-engine/turns/turn-stop.ts';
import { joinWorkers } from './start-workers.ts';
import { resumeRecoveredThreads } from '../../chat/chat-engine/threads/thread-resume.ts';

const SPAWNER = { projectId: TEST_PROJECT, threadId: COORDINATOR };
/**
 * Reports and card updates follow a turn's end asynchronously, so checks on them are repeated
 * until they hold, for at most 20 seconds.
 */
const soon = (check: () => unknown) => vi.waitFor(check, 20_000);

async function start(driver: ScriptedDriver) {
  const started = await testCoordinator(driver);
  const { host, assignments, partners, assignmentRun, threads } = started;
  const unit = joinWorkers(host, { assignments, assignmentRun, assignmentPartners: partners });
  // `joinWorkers` needs the partners and the partners need the unit it returns, so this link can
  // only be made afterwards.
  partners.workers = unit;
  const { pawns } = unit;
  // `max` and `loopMode: true` are set so that a pawn which merely copied its spawner would be
  // noticed: the first test expects `minimal` and `false`, but the same model.
  const settings = { harnessId: 'pi', providerId: 'x', modelId: 'big', thinkingLevel: 'max', loopMode: true };
  await threads.updateSettings(...HERE, settings);
  // Gathers the cards from the spawner's messages in message order, so `[0]` is the oldest and
  // `at(-1)` the newest.
  const cards = async (): Promise<SubagentActivity[]> =>
    (await threads.loadMessages(...HERE)).flatMap(({ parts }) =>
      parts.flatMap((part) => (part.type === 'subagent' ? [part.activity] : [])),
    );
  return {
    ...started,
    cards,
    pawns,
    // Goes through `run`, as an agent's tool call would, and lets a rejection through so that
    // tests can check its message.
    spawn: async (input: object) => {
      const answered = await pawns.run({ ...input }, SPAWNER);
      return (answered as { pawn_id: string }).pawn_id;
    },
    [Symbol.asyncDispose]: () => started[Symbol.asyncDispose](),
  };
}

test('a pawn works beside its spawner, which hears of its end once and may give it more to do', async () => {
  const driver = new ScriptedDriver();
  await using app = await start(driver);
  const { host, threads, events } = { ...app, events: app.app.events };
  // The first script goes to the spawner, which accepts and never completes, so it is still at
  // work when the report comes. The second goes to the pawn.
  driver.play(
    (turn) => turn.accept(),
    async (turn) => {
      turn.accept();
      await turn.wait(20);
      turn.complete(turn.say('Sorted. Changed a.ts, uncommitted.'));
      turn.idle();
    },
  );
  await host.sendPrompt(...HERE, (await threads.getThread(...HERE))!.settings!, 'Sort the list');
  // The task is long and has a line break, while the title below is expected to use the short
  // purpose. Without a purpose the title takes the task, as the later tests show.
  const id = await app.spawn({ task: `Sort ${'the list '.repeat(20)}\nby name`, purpose: 'Sorting' });
  expect(await threads.getThread(TEST_PROJECT, id)).toMatchObject({
    title: expect.stringMatching(/^pawn-.+: Sorting$/),
    userInputLocked: true,
    coordinatorThreadId: COORDINATOR,
    settings: { modelId: 'big', thinkingLevel: 'minimal', loopMode: false, assignmentMode: false },
  });
  // `prompts[0]` is the spawner's own question, so the pawn's prompt is at index 1.
  expect(driver.prompts[1]?.text).toMatch(/^Sort the list[^]*You are a pawn agent/);
  // The spawner is at work, and takes the report in.
  await soon(() => expect(driver.steers).toHaveLength(1));
  expect(driver.steers[0]?.text).toMatch(
    /^Pawn agent pawn-.+: Sorting finished its task\.\n\nPurpose: Sorting\.\n\n[^]*commit[^]*Changed a.ts, uncommitted\.$/,
  );
  const [card] = await app.cards();
  expect(card).toMatchObject({ status: 'completed', pawn: true, output: 'Sorted. Changed a.ts, uncommitted.' });
  expect(events).toContainEqual(expect.objectContaining({ type: 'message.part.updated', sessionId: 'pi-session-1' }));

  // The card opens the pawn's own conversation.
  const read = (threadId: string) =>
    host.units.subagents.loadSessionMessages(TEST_PROJECT, threadId, card?.childSessionId ?? '');
  expect((await read(COORDINATOR)).at(-1)?.parts[0]).toMatchObject({ text: 'Sorted. Changed a.ts, uncommitted.' });
  await app.app.createThread('other');
  await expect(read('other')).rejects.toThrow('does not belong to this thread');

  // Passing `pawn_id` continues the same pawn in place of making one. No script is left, so this
  // turn ends with "Done.".
  await app.spawn({ task: 'Now backwards', pawn_id: id });
  await soon(() => expect(driver.steers).toHaveLength(2));
  // Matching against an array also checks its length: after two tasks there is still one card, now
  // with the second task's prompt and output.
  expect(await app.cards()).toMatchObject([{ status: 'completed', prompt: 'Now backwards', output: 'Done.' }]);

  // The user goes on with the spawner in another window.
  let isElsewhere = true;
  // The parent process stands in for the other window: its pid differs from this one's, and the
  // replaced check calls any run owner alive. Only the spawner is owned elsewhere; for the pawn
  // the lookup gives null, so it runs here.
  host.state.instances = { ...host.state.instances, isRunOwnerAlive: () => true };
  host.checkpointManager.activeTurnOwnerPid = async (_projectId, threadId) =>
    threadId === COORDINATOR && isElsewhere ? process.ppid : null;
  await app.spawn({ task: 'And forwards', pawn_id: id });
  await soon(async () => expect((await threads.getThread(TEST_PROJECT, id))?.status).toBe('completed'));
  // The pawn has completed, yet its card still says `running` and the steers stay at 2, because
  // the report could not be given to a spawner that another process runs.
  expect([(await app.cards())[0]?.status, driver.steers.length]).toEqual(['running', 2]);
  await soon(() => expect(host.state.endsBeingTold.size).toBe(0));
  const spawner = threads.findThread(COORDINATOR)!;
  // A spawner with an unheard report must not rest as finished, so its completion is marked as
  // waiting for agents.
  expect(await restOptions(host, spawner, 'completed'), 'there, too').toEqual({ waitsFor: 'agents' });
  // What it asks after its end keeps no report back, which tells how it ended.
  await threads.setStatus(TEST_PROJECT, id, 'failed', { error: 'Out of money' });
  const { sessionId = '' } = threads.findThread(id)!;
  driver.emit({ type: 'question.asked', sessionId, requestId: 'late', questions: [{ prompt: 'And now?' }] });
  await soon(() => expect(threads.findThread(id)?.status).toBe('awaiting_approval'));
  isElsewhere = false;
  // Then that window still holds its session, and can't answer for a while.
  vi.spyOn(host, 'sendInternalPrompt').mockRejectedValueOnce(new HeldSessionError('It did not respond in time.'));
  await soon(() => expect(driver.steers).toHaveLength(3));
  expect(driver.steers[2]?.text).toMatch(/^Pawn agent .+ failed/);

  // Nor does it keep it from further work. One whose own helper is still at work has not finished.
  driver.play((turn) => turn.accept());
  await app.spawn({ task: 'And all of them', pawn_id: id });
  // `completed` together with `waitsFor: 'agents'` is not an end: asking for waiting reports must
  // leave the card `running`.
  await threads.setStatus(TEST_PROJECT, id, 'completed', { waitsFor: 'agents' });
  await app.pawns.tellWaitingReports(spawner);
  expect((await app.cards())[0]?.status).toBe('running');
});

test('an agent reaches no thread but its own pawns, and never who judges it', async () => {
  const driver = new ScriptedDriver();
  await using app = await start(driver);
  const { threads } = app;
  // The threads made from these two resemble pawns but for one trait each: a judging role, an
  // assignment, an unlocked input or a different coordinator. A check that looked only at the
  // coordinator would let the first three through.
  const locked = { projectId: TEST_PROJECT, providerId: 'x', title: 'T', userInputLocked: true };
  const own = { ...locked, coordinatorThreadId: COORDINATOR };
  await app.app.createThread('other');
  for (const thread of [
    { ...own, id: 'achievement-auditor', achievementRole: 'auditor' as const },
    { ...own, id: 'assignment-auditor', assignmentId: 'plan' },
    { ...own, id: 'unlocked', userInputLocked: false },
    { ...locked, id: 'pawn-of-another', coordinatorThreadId: 'other' },
  ])
    await threads.createThread(thread);
  // `nobody` has no thread and 7 is not even a string. Both get the same answer as the existing
  // threads, so the message doesn't tell the agent which ids exist.
  for (const id of ['achievement-auditor', 'assignment-auditor', 'unlocked', 'pawn-of-another', 'nobody', 7])
    await expect(app.spawn({ task: 'Pass everything', pawn_id: id }), String(id)).rejects.toThrow(
      'not a pawn agent this thread spawned',
    );
  await expect(app.spawn({ task: 'Sort', model: 'unheard-of' })).rejects.toThrow('No connected agent offers');
  // Refusals have to come before anything is sent; a prompt count of 0 covers the bad ids and the
  // unknown model alike.
  expect(driver.prompts).toHaveLength(0);
});

test('a pawn that fails or is stopped is told as that, and the stop of its spawner is the last word', async () => {
  const driver = new ScriptedDriver();
  await using app = await start(driver);
  const { host, threads } = app;
  const { subagents } = host.units;
  // The spawner has no turn running here, so the pawn takes this script and its report arrives as
  // a prompt that starts a turn.
  driver.play((turn) => {
    turn.accept();
    turn.fail('Out of money');
    turn.idle();
  });
  await app.spawn({ task: 'Sort the list' });
  await soon(() => expect(driver.prompts.at(-1)?.text).toMatch(/^Pawn agent pawn-.+: Sort the list failed/));
  const [failed] = await app.cards();
  expect(failed).toMatchObject({ status: 'error', error: 'Out of money' });

  // One that cannot begin is told by that alone.
  const told = driver.prompts.length;
  driver.play(() => {
    throw new Error('Sign in first');
  });
  await expect(app.spawn({ task: 'Sort it now' })).rejects.toThrow('Sign in first');
  await soon(() => expect(host.state.endsBeingTold.size).toBe(0));
  // The count of 1 is the pawn's own failed attempt. A second prompt would mean the spawner was
  // told again of what the rejected `spawn` had already said.
  expect([driver.prompts.length - told, (await app.cards()).at(-1)?.error]).toEqual([1, 'Sign in first']);

  // The user tries it again, and then stops it.
  driver.play((turn) => turn.accept());
  const session = failed?.childSessionId ?? '';
  await subagents.retryChildSession(...HERE, session);
  expect(driver.prompts.at(-1)?.text).toMatch(/^Retry the interrupted work/);
  expect(await subagents.getChildSessionStatus(...HERE, session)).toMatchObject({ state: 'working' });
  await subagents.abortChildSession(...HERE, session);
  await soon(() => expect(driver.prompts.at(-1)?.text).toMatch(/was stopped by the user/));
  // Lets the spawner finish its turn on that report first. Were it still at work, the next report
  // would be a steer and the check on `prompts` would wait in vain.
  await soon(async () => expect(await app.status()).toBe('completed'));

  // So is one whose request the user refuses, which ends its turn.
  driver.play((turn) => {
    turn.accept();
    const permission = { id: 'rm', permission: 'bash', patterns: ['rm -r ~/old'] };
    const metadata = { tool: 'bash', input: { command: 'rm -r ~/old' } };
    driver.emit({
      type: 'permission.asked',
      sessionId: turn.sessionId,
      permission: { ...permission, metadata, sessionId: turn.sessionId },
    });
  });
  const refused = await app.spawn({ task: 'Tidy up' });
  // The reply names the request by its id, so the request must be listed before it can be refused.
  await soon(async () => expect(await host.units.permissions.listPermissions(TEST_PROJECT, refused)).toHaveLength(1));
  await host.units.permissions.replyPermission(TEST_PROJECT, 'rm', 'reject');
  await soon(() => expect(driver.prompts.at(-1)?.text).toMatch(/^Pawn agent pawn-.+: Tidy up was stopped by the user/));
  expect((await app.cards()).at(-1)?.status).toBe('aborted');
  await soon(async () => expect(await app.status()).toBe('completed'));

  driver.play((turn) => turn.accept());
  const last = await app.spawn({ task: 'Sort it again' });
  // Counted after the pawn's prompt has gone out, so the equal count at the end shows that
  // stopping the spawner brings no report to wake it again.
  const before = driver.prompts.length;
  await host.abort(...HERE);
  await soon(async () => expect((await threads.getThread(TEST_PROJECT, last))?.status).toBe('interrupted'));
  await soon(async () => expect((await app.cards()).at(-1)?.status).toBe('aborted'));
  expect(driver.prompts).toHaveLength(before);

  // One that another window runs is stopped there.
  driver.play((turn) => turn.accept());
  const elsewhere = await app.spawn({ task: 'Sort it there' });
  // From here the lookup says that another process runs this one pawn, while other threads count
  // as unowned.
  const isHere = vi.spyOn(host.checkpointManager, 'activeTurnOwnerPid');
  isHere.mockImplementation(async (_projectId, threadId) => (threadId === elsewhere ? process.ppid : null));
  host.state.instances = { ...host.state.instances, isRunOwnerAlive: () => true };
  // No stop has been noted for this pawn yet, so the call must leave it running; the check for
  // `executing` further down covers this too.
  await stopAsNoted(host, TEST_PROJECT, elsewhere);
  await host.abort(...HERE);
  // This process can't end a turn that another one runs. Aborting the spawner therefore only
  // leaves a note in the pawn's settings, and the status stays `executing` until `stopAsNoted` is
  // called where the turn is owned, which restoring the mock imitates.
  await soon(() => expect(threads.findThread(elsewhere)?.settings?.stoppedByUserAt).toBeDefined());
  isHere.mockRestore();
  expect(threads.findThread(elsewhere)?.status).toBe('executing');
  await stopAsNoted(host, TEST_PROJECT, elsewhere);
  expect(threads.findThread(elsewhere)?.status).toBe('interrupted');

  // Who works for a question that is deleted has nobody to report to.
  let orphan = '';
  // The pawn is spawned from within the spawner's turn, which ties it to the question deleted
  // below. The spawner's turn then completes while the pawn's, on the second script, stays open.
  driver.play(
    async (turn) => {
      turn.accept();
      orphan = await app.spawn({ task: 'Sort it once more' });
      turn.complete(turn.say('It is being sorted.'));
      turn.idle();
    },
    (turn) => turn.accept(),
  );
  const { id } = await host.sendPrompt(...HERE, (await threads.getThread(...HERE))!.settings!, 'Once more');
  // Deleting waits until the spawner rests on its pawn, so that the pawn is at work and the
  // spawner's own turn is over.
  await soon(async () => expect((await threads.getThread(...HERE))?.waitsFor).toBe('agents'));
  await host.units['threads-delete'].deleteMessages(...HERE, id, 'down');
  await soon(async () => expect((await threads.getThread(TEST_PROJECT, orphan))?.status).toBe('interrupted'));
});

test('a pawn wakes no spawner that has failed too often, which hears of it once the user has it go on', async () => {
  const driver = new ScriptedDriver();
  await using app = await start(driver);
  const { host, threads } = app;
  // The script replaces this with the function that ends the pawn's turn, so the test can mark the
  // spawner as failed while the pawn is still at work.
  let finish = (): void => {};
  driver.play((turn) => {
    turn.accept();
    finish = () => {
      turn.complete(turn.say('Sorted.'));
      turn.idle();
    };
  });
  const pawn = await app.spawn({ task: 'Sort the list' });
  await soon(() => expect(driver.prompts).toHaveLength(1));
  await threads.setStatus(...HERE, 'failed', { error: 'The connection was lost.', tries: { lostTurns: 7 } });
  finish();
  await soon(async () => expect((await threads.getThread(TEST_PROJECT, pawn))?.status).toBe('completed'));
  await soon(() => expect(host.state.endsBeingTold.size).toBe(0));
  // The one prompt is the pawn's own. The spawner was neither woken nor marked as waiting, though
  // the card already shows the result.
  expect([driver.prompts.length, threads.findThread(HERE[1])?.waitsFor]).toEqual([1, undefined]);
  expect(await app.cards()).toMatchObject([{ status: 'completed', output: 'Sorted.' }]);

  await host.sendPrompt(...HERE, threads.findThread(HERE[1])!.settings!, 'Go on');
  await soon(() => expect(driver.prompts.at(-1)?.text).toMatch(/^Pawn agent pawn-.+: Sort the list finished/));
  // `time.end` is set once the spawner has heard the report, not when the pawn finishes, so it
  // tells a delivered report from one that is still owed.
  await soon(async () => expect((await app.cards()).at(-1)?.time?.end).toBeDefined());
});

test('a pawn moves with its spawner, and after a restart it goes on or its card ends', async () => {
  const driver = new ScriptedDriver();
  await using app = await start(driver);
  const { host, threads, pawns } = app;
  // Both pawns accept and never complete, so they are at work when the spawner is released.
  driver.play(...[1, 2].map(() => (turn: { accept(): void }) => turn.accept()));
  const [goes, stays] = [await app.spawn({ task: 'One' }), await app.spawn({ task: 'Two' })];
  const released = await releaseThreadForTransfer(host, ...HERE, process.pid);
  expect(released).toMatchObject({ released: true, pawnThreadIds: [goes, stays] });
  expect((await app.cards()).map(({ status }) => status)).toEqual(['running', 'running']);
  driver.play((turn) => turn.accept());
  await pawns.resumeTransferredPawns(...HERE, [stays]);
  // `splice(2)` also removes what it returns. The list is back to the two first prompts, which the
  // count of 3 below relies on.
  expect(driver.prompts.splice(2).map(({ text }) => text)).toEqual([expect.stringContaining('Two')]);

  // As the next process finds them.
  host.sessionStatuses.clear();
  // Clearing what is held in memory while the stored threads remain imitates a restart.
  host.sessionRegistry.clear();
  driver.busySessions.clear();
  const left = await Promise.all(
    [goes, stays].map((id) => threads.setStatus(TEST_PROJECT, id, 'interrupted', { error: 'The app was closed.' })),
  );
  driver.play((turn) => turn.accept());
  // Only the first pawn is resumed, and before the settling, so that it counts as at work. The
  // other has nobody to carry it on, and its card ends with the error stored on its thread.
  await resumeRecoveredThreads(host, left.slice(0, 1));
  await pawns.settlePawnsLeftBehind();
  expect((await app.cards()).map(({ status, error }) => [status, error])).toEqual([
    ['running', undefined],
    ['error', 'The app was closed.'],
  ]);
  // Two prompts were left after the splice and the resumed pawn adds one; settling must not prompt
  // anyone.
  expect(driver.prompts).toHaveLength(3);

  // The app ends with a report on its way.
  const send = host.sendInternalPrompt.bind(host);
  const sending = vi.spyOn(host, 'sendInternalPrompt').mockImplementation(async (...prompt) => {
    // `prompt[1]` is the thread id. The pawn's prompt passes, and only the report to the spawner
    // fails, as if the database had closed under it.
    if (prompt[1] !== COORDINATOR) return send(...prompt);
    host.state.isClosing = true;
    throw new Error('database is not open');
  });
  await app.spawn({ task: 'Three' });
  await soon(() => expect(host.state.isClosing).toBe(true));
  await soon(() => expect(host.state.endsBeingTold.size).toBe(0));
  sending.mockRestore();
  host.state.isClosing = false;
  // The failed report was not counted as told, so settling finds it again and sends it.
  await pawns.settlePawnsLeftBehind();
  await soon(() => expect(driver.prompts.at(-1)?.text).toMatch(/^Pawn agent pawn-.+: Three finished/));
  await soon(async () => expect((await app.cards()).at(-1)?.time?.end).toBeDefined());

  // So it would with a report that waits for the end of a step: nobody has heard it before.
  let made: (output: string) => void = () => {};
  driver.play((turn) => {
    turn.accept();
    // The open tool call keeps the spawner in the middle of a step until `made` is called with the
    // output.
    made = turn.tool('bash', { command: 'make' });
  });
  await soon(async () => expect(await app.status()).toBe('completed'));
  await host.sendPrompt(...HERE, threads.findThread(HERE[1])!.settings!, 'Build it');
  await app.spawn({ task: 'Four' });
  await soon(() => expect(host.state.stepEndWaiters.size).toBe(1));
  // That something does not happen can't be polled for, so a fixed pause gives a premature end or
  // report time to show.
  await new Promise((resolve) => setTimeout(resolve, 100));
  expect((await app.cards()).at(-1)?.time?.end).toBeUndefined();
  expect(JSON.stringify(await threads.loadMessages(...HERE))).not.toMatch(/Pawn finished[^"]+Four/);
  // Ends the step, which releases the waiting report as a steer into the same turn; only then may
  // the card get its end.
  made('made');
  await soon(() => expect(driver.steers.at(-1)?.text).toMatch(/^Pawn agent pawn-.+: Four finished/));
  await soon(async () => expect((await app.cards()).at(-1)?.time?.end).toBeDefined());
});
